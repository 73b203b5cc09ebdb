import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { watchDownloads } from './downloads.ts'
import type { Session } from './protocol.ts'

test('a download of the same name as one that is still coming replaces no file', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const listeners = new Map<string, (event: object) => Promise<void>>()
  const browser = { on: listeners.set.bind(listeners), send: async () => ({}) }
  const loading = join(folder, 'loading')
  const running: number[] = []
  await watchDownloads(browser as unknown as Session, loading, {
    chooseDownloadPath: async (name) => join(folder, name),
    onDownloadFailed: (_, error) => assert.fail(error),
    onDownloadsRunning: (count) => running.push(count),
  })
  const tell = (event: string, content: object) => listeners.get(`Browser.${event}`)!(content)

  writeFileSync(join(folder, 'a (2).pdf'), 'older')
  const guids = ['first', 'second']
  const saved = guids.map((guid) => tell('downloadWillBegin', { guid, suggestedFilename: 'a.pdf' }))
  for (const guid of guids) {
    writeFileSync(join(loading, guid), guid)
    tell('downloadProgress', { guid, state: 'completed' })
  }
  await Promise.all(saved)
  const contents = ['a.pdf', 'a (2).pdf', 'a (3).pdf'].map((name) =>
    readFileSync(join(folder, name), 'utf8'),
  )
  assert.deepEqual(contents, ['first', 'older', 'second'])
  assert.deepEqual(running, [1, 2, 1, 0])
})
