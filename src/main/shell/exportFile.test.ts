/*
 * Runs exports over a real bridge, a test library and real files, and looks at what the folder
 * holds after each. Cancelling, an unknown library, a cut-off export, a full disk and a missing
 * folder follow one another in the same folder, so each step builds on the files of those before
 * it.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { EXPORT_LIBRARY_CHANNEL } from '../../bridge/channels.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { fillLibrary } from '../bundles/testBundles.ts'
import { getDb } from '../storage/database.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { installExports, removeExportDrafts } from './exportFile.ts'

test('the window’s export is a whole file, or leaves what was there', async (t) => {
  const folder = join(openTestLibrary(t), 'exports')
  mkdirSync(folder)
  fillLibrary()
  const bridge = new BridgeHost()
  let path: string | null = null
  // While `path` is null, this answers as a person who cancels.
  installExports(bridge, async (name) => path && join(path, name))
  const exportAs = (name: string, libraryId?: string) =>
    bridge.answer(EXPORT_LIBRARY_CHANNEL, [name, libraryId])

  assert.equal(await exportAs('a.json'), null, 'the person cancelled')
  path = folder
  writeFileSync(join(folder, 'a.json'), 'older')
  // The error comes before the draft is renamed, so the older file stays, and the draft is
  // removed.
  await assert.rejects(exportAs('a.json', 'x'), /not found/)
  assert.deepEqual(readdirSync(folder), ['a.json'])
  assert.equal(readFileSync(join(folder, 'a.json'), 'utf8'), 'older')

  assert.deepEqual(await exportAs('a.json'), { fileName: 'a.json' })
  const { blocks } = JSON.parse(readFileSync(join(folder, 'a.json'), 'utf8'))
  assert.equal(blocks.length, 3)
  assert.deepEqual(readdirSync(folder), ['a.json'])

  // One that the program's end cut off goes with the next start.
  const exporting = exportAs('b.json')
  const stored = getDb().prepare("SELECT value FROM settings WHERE key = 'internal:exportDrafts'")
  // The drafts are noted before the file is opened, so once it shows up, the setting is there to
  // be read.
  while (!readdirSync(folder).includes('.b.json.part')) await setImmediate()
  // Read before the export ends, since its end stores the list without this draft.
  const noted = stored.get()?.value
  await exporting
  // File and setting are put back as they were in the middle, which is what a killed program
  // leaves behind.
  writeFileSync(join(folder, '.b.json.part'), 'half')
  getDb().prepare("UPDATE settings SET value = ? WHERE key = 'internal:exportDrafts'").run(noted!)
  await removeExportDrafts()
  assert.deepEqual(readdirSync(folder), ['a.json', 'b.json'])

  // Noting the drafts now fails, but that must not stop the export itself.
  getDb().exec(`CREATE TEMP TRIGGER disk_full BEFORE INSERT ON settings
    BEGIN SELECT RAISE(FAIL, 'The disk is full'); END`)
  assert.deepEqual(await exportAs('c.json'), { fileName: 'c.json' }, 'to another disk')

  path = join(folder, 'gone')
  await assert.rejects(exportAs('a.json'), /Choose another place/)
})
