/*
 * Plays the page's requests for folders and files through a real bridge, with dialogs that give a
 * prepared answer. The tests look at two sides: what the dialogs were asked, which shows the
 * remembered folders, and what came back to the page or onto the disk.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { PICK_FOLDER_CHANNEL, SAVE_FILE_CHANNEL } from '../../bridge/channels.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { installFileDialogs } from './fileDialogs.ts'

/** Dialogs in which the person always answers the same. */
function openDialogs(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const bridge = new BridgeHost()
  const asked: unknown[] = []
  // An object, so that a test can change the answer between two requests; null means that the
  // person cancels.
  const person = { answer: null as string | null }
  const answer = async (request: unknown) => {
    asked.push(request)
    return person.answer
  }
  const dialogs = { chooseFolder: answer, chooseSavePath: answer }
  // The remembered folders belong to this one installation, so each test starts without any.
  installFileDialogs({ bridge, dialogs, getMainWindow: () => null })
  const ask = (channel: string, request: unknown) => bridge.answer(channel, [request])
  return { folder, asked, person, ask }
}

test('dialogs start beside what was chosen last', async (t) => {
  const { folder, asked, person, ask } = openDialogs(t)
  person.answer = join(folder, 'a')
  assert.equal(await ask(PICK_FOLDER_CHANNEL, {}), person.answer)
  // Cancelling must not forget the last folder: both later requests still start in it.
  person.answer = null
  assert.equal(await ask(PICK_FOLDER_CHANNEL, { title: 'Where?' }), null)
  assert.equal(await ask(SAVE_FILE_CHANNEL, { contents: '', fileType: 'markdown' }), null)
  // The first request has no start folder because nothing was chosen before. The last has no name,
  // so it becomes `file` with the extension of its type.
  assert.deepEqual(asked, [
    { title: 'Choose a folder', startFolder: undefined },
    { title: 'Where?', startFolder: folder },
    {
      title: 'Save',
      startPath: join(folder, 'file.md'),
      fileType: { name: 'Markdown document', extension: 'md' },
    },
  ])
})

test('the next library goes where the last one went, not where its kit was saved', async (t) => {
  const { folder, asked, person, ask } = openDialogs(t)
  // With `makes`, the chosen folder itself is remembered and not its parent, as the new folder
  // will lie inside it.
  person.answer = folder
  await ask(PICK_FOLDER_CHANNEL, { makes: 'Personal' })
  person.answer = join(folder, 'Kits', 'kit.json')
  mkdirSync(join(folder, 'Kits'))
  // Saving moves the start of the next save dialog to `Kits`, but leaves the one for folders
  // alone.
  await ask(SAVE_FILE_CHANNEL, { contents: '' })
  await ask(PICK_FOLDER_CHANNEL, { title: 'Where?', makes: 'Team' })
  assert.deepEqual(asked.at(-1), { title: 'Where?', startFolder: folder })
})

test('a folder to be made gets a name that is free', async (t) => {
  const { folder, person, ask } = openDialogs(t)
  person.answer = folder
  const pick = (makes: string) => ask(PICK_FOLDER_CHANNEL, { makes })
  // Signs that don't suit a folder name are dropped, and a name of which nothing is left becomes
  // `Brindlewick`.
  assert.equal(await pick('Team: / A. '), join(folder, 'Team A'))
  assert.equal(await pick('...'), join(folder, 'Brindlewick'))
  // With `Team` and `Team (2)` taken, the next is `Team (3)`. The folder for backups is the
  // exception: it is given back under its own name although it exists.
  for (const name of ['Team', 'Team (2)', 'Brindlewick backups']) mkdirSync(join(folder, name))
  assert.equal(await pick('Team'), join(folder, 'Team (3)'))
  assert.equal(await pick('Brindlewick backups'), join(folder, 'Brindlewick backups'))
})

test('a saved file holds its text, or the person hears why not', async (t) => {
  const { folder, person, ask } = openDialogs(t)
  const path = join(folder, 'x.json')
  person.answer = path
  assert.deepEqual(await ask(SAVE_FILE_CHANNEL, { contents: '{"é":1}' }), { path })
  assert.equal(readFileSync(path, 'utf8'), '{"é":1}')
  // The folder `gone` doesn't exist, so writing fails, and the request is rejected with words
  // meant for the person.
  person.answer = join(folder, 'gone', 'x.json')
  await assert.rejects(ask(SAVE_FILE_CHANNEL, { contents: '' }), /Choose another place/)
})
