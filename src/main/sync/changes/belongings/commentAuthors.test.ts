import assert from 'node:assert/strict'
import { test } from 'node:test'
import { idOfReturned } from '../../../library/becomeAnother.ts'
import { createBlock, getBlocks } from '../../../library/blocks/blocks.ts'
import { moveBlock, movePrompt } from '../../../library/moves.ts'
import { createNote, getNotes, updateNote } from '../../../library/notes.ts'
import {
  createPrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import { getPromptVersions } from '../../../library/prompts/promptVersions.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { restoreDeletedItem } from '../../../library/recentlyDeleted.ts'
import { getDb } from '../../../storage/database.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { type Line, openTestPc, takeLine, writeLines } from '../testPcs.ts'

/** By which computer each comment in the team was written. */
const authorsOf = (blockId: string) =>
  Object.fromEntries(
    getNotes('block', blockId, 'team').map(({ content, updatedBy }) => [content, updatedBy]),
  )

test('a comment stays its author’s when somebody else takes its item away and back, but for what they change', async (t) => {
  const ana = await openTestPc(t)
  const anasPc = thisDeviceId(getDb())
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'Dear' }, 'team')
  for (const content of ['Too short', 'Too long']) createNote('block', id, { content }, 'team')
  const first = writeLines('team', 'ana')
  const bob = await openTestPc(t)
  const bobsPc = thisDeviceId(getDb())
  for (const line of first) takeLine('team', line, 'bob')

  for (const [round, authors] of [
    [1, { 'Too short': anasPc, 'Too long': anasPc }],
    [2, { 'Too short': anasPc, Fine: bobsPc }],
  ] as const) {
    bob()
    moveBlock(id, 'local')
    const away = writeLines('team', 'bob')
    const long = getNotes('block', id).find(({ content }) => content === 'Too long')!
    if (round === 2) updateNote(long.id, { content: 'Fine' })
    moveBlock(id, 'team')
    const back = writeLines('team', 'bob')
    ana()
    for (const line of [...away, ...back]) takeLine('team', line, 'ana')
    assert.deepEqual(authorsOf(id), authors)
  }
})

test('a comment stays its author’s for those who know it when its item goes to another team', async (t) => {
  const pcs = new Map<string, string>()
  const turns: Record<string, () => void> = {}
  for (const name of ['ana', 'dan']) {
    turns[name] = await openTestPc(t, ['team', 'blue'])
    pcs.set(name, thisDeviceId(getDb()))
  }
  const tell = (from: string, to: string, library: string) => {
    turns[from]()
    const lines = writeLines(library, from)
    turns[to]()
    for (const line of lines) takeLine(library, line, to)
  }
  turns.ana()
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'Dear' }, 'team')
  createNote('block', id, { content: 'ana' }, 'team')
  tell('ana', 'dan', 'team')
  createNote('block', id, { content: 'dan' }, 'team')
  tell('dan', 'ana', 'team')

  for (const [mover, other, from, to] of [
    ['ana', 'dan', 'team', 'blue'],
    ['dan', 'ana', 'blue', 'team'],
  ]) {
    turns[mover]()
    moveBlock(id, to)
    for (const library of [from, to]) tell(mover, other, library)
    for (const turn of Object.values(turns)) {
      turn()
      const notes = getNotes('block', id, to)
      assert.deepEqual(
        notes.map(({ updatedBy }) => updatedBy),
        notes.map(({ content }) => pcs.get(content)),
      )
      assert.equal(notes.length, 2)
    }
  }
})

for (const kind of ['block', 'prompt'] as const) {
  test(`comments stay their authors’ on every computer when an owner restores a ${kind} that somebody moved away`, async (t) => {
    const pcs = new Map([['ana', await openTestPc(t)]])
    const names = new Map([[thisDeviceId(getDb()), 'ana']])
    const { id, commented } = kind === 'block' ? newBlock() : newPromptWithBlock()
    for (const [type, itemId] of commented) {
      createNote(type, itemId, { content: `ana on the ${type}` }, 'team')
    }
    const lines = writeLines('team', 'ana')
    const tell = (lines: readonly Line[], from: string) => {
      for (const [name, turn] of pcs) {
        turn()
        if (name !== from) for (const line of lines) takeLine('team', line, name)
      }
    }
    for (const name of ['bob', 'dan', 'eve']) {
      pcs.set(name, await openTestPc(t))
      names.set(thisDeviceId(getDb()), name)
      for (const line of lines) takeLine('team', line, name)
    }
    pcs.get('bob')!()
    for (const [type, itemId] of commented) {
      createNote(type, itemId, { content: `bob on the ${type}` }, 'team')
    }
    tell(writeLines('team', 'bob'), 'bob')
    pcs.get('bob')!()
    if (kind === 'block') moveBlock(id, 'local')
    else movePrompt(id, 'local')
    tell(writeLines('team', 'bob'), 'bob')
    pcs.get('bob')!()
    for (const note of getNotes(kind, id)) updateNote(note.id, { content: 'private' })
    pcs.get('dan')!()
    restoreDeletedItem(kind, id)
    tell(writeLines('team', 'dan'), 'dan')

    for (const [name, turn] of pcs) {
      turn()
      const items = kind === 'block' ? getBlocks('team') : getPrompts('team')
      const restored = items.find((item) => item.id !== id)!
      const blocks = 'blockRefs' in restored ? (restored.blockRefs ?? []) : []
      const notes = [
        ...getNotes(kind, restored.id, 'team'),
        ...blocks.flatMap(({ blockId }) => getNotes('block', blockId, 'team')),
      ]
      assert.equal(notes.length, 2 * commented.length)
      for (const { content, updatedBy } of notes) {
        assert.equal(`${names.get(updatedBy!)} on`, content.slice(0, 6), `${content}, for ${name}`)
      }
    }
  })
}

test('nobody can put a colleague’s words beside another item in their name', async (t) => {
  await openTestPc(t)
  const { id: praised } = createBlock({ type: 'Task', name: 'Praised', content: '' }, 'team')
  const { id: noteId } = createNote('block', praised, { content: 'Approved' }, 'team')!
  const lines = writeLines('team', 'ana')
  const bob = await openTestPc(t)
  for (const line of lines) takeLine('team', line, 'bob')
  await openTestPc(t)
  const dansPc = thisDeviceId(getDb())
  for (const line of lines) takeLine('team', line, 'dan')
  const { id: own } = createBlock({ type: 'Task', name: 'Own', content: '' }, 'team')
  getDb()
    .prepare(`
      INSERT INTO notes (id, entity_id, entity_type, content, author, created_at, updated_at, workspace_id)
      SELECT ?, ?, entity_type, content, author, created_at, updated_at, workspace_id FROM notes WHERE id = ?`)
    .run(idOfReturned(noteId, own), own, noteId)
  const forged = writeLines('team', 'dan')
  bob()
  for (const line of forged) takeLine('team', line, 'bob')
  assert.deepEqual(authorsOf(own), { Approved: dansPc })
})

test('a Skill that somebody takes away and back has a new version only for what they changed', async (t) => {
  const ana = await openTestPc(t)
  const labels = { name: 'Letters', description: '', tags: [], staticText: 'Write.' }
  const files = [
    { path: 'a.md', text: 'A' },
    { path: 'b.md', text: 'B' },
  ]
  const { id } = createPrompt({ ...labels, saveMode: 'static', kind: 'skill', files }, 'team')
  const first = writeLines('team', 'ana')
  const bob = await openTestPc(t)
  for (const line of first) takeLine('team', line, 'bob')
  for (const [text, versions] of [
    ['A', 1],
    ['A', 1],
    ['Changed', 2],
  ] as const) {
    bob()
    movePrompt(id, 'local')
    const away = writeLines('team', 'bob')
    updatePrompt(id, { files: files.with(0, { path: 'a.md', text }) })
    movePrompt(id, 'team')
    const back = writeLines('team', 'bob')
    ana()
    for (const line of [...away, ...back]) takeLine('team', line, 'ana')
    const texts = getPromptFilesWithText(id, 'team')?.map((file) => file.text)
    assert.deepEqual(texts, [text, 'B'])
    assert.equal(getPromptVersions(id, 'team').length, versions)
  }
})

type Commented = { id: string; commented: ['block' | 'prompt', id: string][] }

function newBlock(): Commented {
  const { id } = createBlock({ type: 'Task', name: 'Letter', content: 'Dear' }, 'team')
  return { id, commented: [['block', id]] }
}

function newPromptWithBlock(): Commented {
  const own = { type: 'Task', name: 'Own', content: 'Do it.' }
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [own] })
  const labels = { name: 'Ask', description: '', tags: [] }
  const { id, blockRefs } = createPromptFromCode({ ...labels, saveMode: 'dynamic', code }, 'team')
  const commented: Commented['commented'] = [['prompt', id]]
  return { id, commented: [...commented, ['block', blockRefs![0]!.blockId]] }
}
