import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocks,
  getBlockVersions,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { deleteFolder } from '../../../library/deleteFolder.ts'
import { createFolder, getFolders, updateFolder } from '../../../library/folders.ts'
import { moveBlock } from '../../../library/moves.ts'
import { createNote, deleteNote, getNotes, updateNote } from '../../../library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { getDb } from '../../../storage/database.ts'
import { withoutSyncCapture } from '../../../storage/transactions.ts'
import { readPayload } from '../arriving/readPayload.ts'
import { splitMovedEdits } from '../moved/splitting.ts'
import { type Line, openTestPc, takeLine, writeLines } from '../testPcs.ts'
import { putBackFrom } from './putBack.ts'

const TEAM = 'team'
const PEOPLE = ['ana', 'dan', 'eva'] as const
type Person = (typeof PEOPLE)[number]

type Ids = Record<'block' | 'note' | 'skill' | 'folder', string>
type Work = (ids: Ids) => unknown

const edit = (content: string) => (ids: Ids) => updateBlock(ids.block, { content }, TEAM)
const tag: Work = ({ block }) => updateBlock(block, { tags: ['Eva'] }, TEAM)

function passOver(libraryId: string, lines: readonly Line[]) {
  for (const line of lines) {
    const payload = readPayload(JSON.parse(line.payload), line.ts)!
    withoutSyncCapture(getDb(), () => putBackFrom(getDb(), libraryId, payload, line))
  }
}

/** Everything of the team that can be seen here. */
function present() {
  return {
    blocks: getBlocks(TEAM).map(({ id, content, tags, folderId }) => ({
      ...{ id, content, tags, folderId },
      notes: getNotes('block', id, TEAM).map((note) => note.content),
    })),
    prompts: getPrompts(TEAM).map(({ id, staticText }) => [
      staticText,
      getPromptFilesWithText(id, TEAM)?.map(({ path, text }) => [path, text]),
    ]),
    folders: getFolders(TEAM).map(({ name }) => name),
  }
}

/**
 * Ana owns the team, and puts Dan out. Eva has read what he wrote last, and Ana hasn't. `evas` are her changes before
 * she reads that, and on top of it.
 */
for (const [what, dans, evas, expected] of [
  ['a text', edit('Dan’s'), {}, {}],
  ['a deletion', ({ block }) => deleteBlock(block, TEAM), {}, {}],
  [
    'a text and its deletion in one line',
    ({ block }) => updateBlock(block, { content: 'Dan’s' }, TEAM) && deleteBlock(block, TEAM),
    {},
    {},
  ],
  ['a comment', ({ note }) => updateNote(note, { content: 'Dan’s' }, TEAM), {}, {}],
  ['a deleted comment', ({ note }) => deleteNote(note, TEAM), {}, {}],
  [
    'a file of a Skill',
    ({ skill }) => updatePrompt(skill, { files: [{ path: 'a.md', text: 'Dan’s' }] }, TEAM),
    {},
    {},
  ],
  ['a deleted file', ({ skill }) => updatePrompt(skill, { files: [] }, TEAM), {}, {}],
  ['a deleted Skill', ({ skill }) => deletePrompt(skill, TEAM), {}, {}],
  ['a folder’s name', ({ folder }) => updateFolder(folder, { name: 'Dan’s' }, TEAM), {}, {}],
  ['a deleted folder', ({ folder }) => deleteFolder(folder, { recursive: true }, TEAM), {}, {}],
  ['what he took home', ({ block }) => moveBlock(block, 'local'), {}, {}],
  [
    'and what Eva wrote on top stays',
    edit('Dan’s'),
    { after: edit('Eva’s') },
    { content: 'Eva’s' },
  ],
  ['and so do her tags, on the old text', edit('Dan’s'), { after: tag }, { tags: ['Eva'] }],
  [
    'and her text that he had replaced',
    edit('Dan’s'),
    { before: edit('Eva’s') },
    { content: 'Eva’s' },
  ],
] as [string, Work, { before?: Work; after?: Work }, object | null][]) {
  test(`what somebody wrote last before they were put out counts only for them: ${what}`, async (t) => {
    const pcs = new Map<Person, () => void>()
    for (const name of PEOPLE) pcs.set(name, await openTestPc(t))
    const at = (name: Person) => pcs.get(name)!()
    const write = (name: Person) => {
      at(name)
      return writeLines(TEAM, name)
    }
    const read = (name: Person, lines: readonly Line[]) => {
      at(name)
      for (const line of lines) takeLine(TEAM, line, name)
    }

    at('ana')
    const folder = createFolder({ name: 'f', parentId: null }, TEAM).id
    const labels = { name: 'b', folderId: folder }
    const block = createBlock({ ...labels, type: 'Role', content: 'first' }, TEAM).id
    const note = createNote('block', block, { content: 'note' }, TEAM)!.id
    const files = [{ path: 'a.md', text: 'file' }]
    const text = { saveMode: 'static', staticText: 'x', kind: 'skill' } as const
    const skill = createPrompt({ ...text, name: 's', description: '', tags: [], files }, TEAM).id
    const ids = { block, note, skill, folder }
    const before = present()
    const made = write('ana')
    read('dan', made)
    read('eva', made)
    await evas.before?.(ids)
    const crossing = write('eva')

    at('dan')
    await dans(ids)
    const dansState = present()
    const last = write('dan')
    read('eva', last)
    await evas.after?.(ids)

    at('ana')
    passOver(TEAM, last)
    at('dan')
    getDb().prepare("UPDATE libraries SET role = 'reader' WHERE id = ?").run(TEAM)
    for (let lines = crossing; ; ) {
      read('ana', lines)
      const anas = write('ana')
      read('eva', anas)
      read('dan', [...lines, ...anas])
      lines = write('eva')
      if (lines.length + anas.length === 0) break
    }
    at('eva')
    const evasState = present()
    at('ana')
    assert.deepEqual(evasState, present())
    const [changed] = before.blocks
    assert.deepEqual(present(), {
      ...before,
      blocks: expected ? [{ ...changed, ...expected }] : [],
    })
    if (evas.before || evas.after) return
    at('dan')
    assert.deepEqual(present(), dansState)
  })
}

test('what is new of somebody who was put out goes along with what the others write to it', async (t) => {
  const eva = await openTestPc(t)
  const ana = await openTestPc(t)
  await openTestPc(t)
  const folderId = createFolder({ name: 'only Eva has it', parentId: null }, TEAM).id
  const blocks = [{ type: 'Role', name: 'own', content: 'Dan’s' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const labels = { name: 'p', description: '', tags: [] }
  const { id } = createPromptFromCode({ ...labels, saveMode: 'dynamic', code }, TEAM)
  createNote('prompt', id, { content: 'note' }, TEAM)
  const last = writeLines(TEAM, 'dan')

  eva()
  for (const line of last) takeLine(TEAM, line, 'eva')
  updatePrompt(id, { name: 'edited' }, TEAM)
  createBlock({ type: 'Role', name: 'hers', content: '', folderId }, TEAM)
  const dans = new Set(last.map(({ deviceId }) => deviceId))
  const lines = [1, 2].flatMap(() => writeLines(TEAM, 'eva', undefined, 1, dans))
  ana()
  for (const line of lines) takeLine(TEAM, line, 'ana')
  const [{ blockRefs }] = getPrompts(TEAM)
  assert.equal(getBlock(blockRefs![0].blockId, TEAM)?.content, 'Dan’s')
  assert.equal(getNotes('prompt', id, TEAM).length, 1)
  assert.equal(getBlocks(TEAM).find(({ name }) => name === 'hers')?.folderId, folderId)
})

test('what gives way is in the history, also where its version never came', async (t) => {
  const desk = await openTestPc(t)
  const laptop = await openTestPc(t)
  const lost = await openTestPc(t)
  desk()
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' })
  const made = writeLines('local', 'ana')
  lost()
  for (const line of made) takeLine('local', line, 'ana')
  updateBlock(id, { content: 'second' })
  const [last] = writeLines('local', 'ana')
  laptop()
  for (const line of [...made, last]) takeLine('local', line, 'ana')
  desk()
  passOver('local', [last])
  const back = writeLines('local', 'ana')
  laptop()
  for (const line of back) takeLine('local', line, 'ana')
  assert.equal(getBlock(id)?.content, 'first')
  assert.deepEqual(
    getBlockVersions(id).map(({ content }) => content),
    ['first', 'second'],
  )
})

test('it is undone also where somebody who hadn’t read it changes something else meanwhile', async (t) => {
  const [ana, dan, eva, fay] = [
    await openTestPc(t),
    await openTestPc(t),
    await openTestPc(t),
    await openTestPc(t),
  ]
  const read = (pc: () => void, lines: readonly Line[]) => {
    pc()
    for (const line of lines) takeLine(TEAM, line, 'me')
  }
  ana()
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  const made = writeLines(TEAM, 'ana')
  for (const pc of [eva, fay, dan]) read(pc, made)
  updateBlock(id, { content: 'Dan’s' }, TEAM)
  const last = writeLines(TEAM, 'dan')
  fay()
  updateBlock(id, { tags: ['Fay'] }, TEAM)
  const tagged = writeLines(TEAM, 'fay')
  read(eva, [...last, ...tagged])
  ana()
  passOver(TEAM, last)
  read(ana, tagged)
  read(eva, writeLines(TEAM, 'ana'))
  const { content, tags } = getBlock(id, TEAM)!
  assert.deepEqual([content, tags], ['first', ['Fay']])
})

test('what was put back after somebody had taken it home stays where it is', async (t) => {
  const [ana, dan, eva] = [await openTestPc(t), await openTestPc(t), await openTestPc(t)]
  const read = (pc: () => void, lines: readonly Line[]) => {
    pc()
    for (const line of lines) takeLine(TEAM, line, 'me')
  }
  ana()
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'first' }, TEAM)
  const made = writeLines(TEAM, 'ana')
  read(eva, made)
  read(dan, made)
  moveBlock(id, 'local')
  const last = writeLines(TEAM, 'dan')
  read(eva, last)
  ana()
  passOver(TEAM, last)
  read(eva, writeLines(TEAM, 'ana'))
  updateBlock(id, { tags: ['Eva'] }, TEAM)
  writeLines(TEAM, 'eva')
  splitMovedEdits(getDb(), TEAM)
  assert.deepEqual(
    getBlocks(TEAM).map((block) => [block.id, block.name]),
    [[id, 'b']],
  )
})

test('a prompt that is put back has its own blocks, also one that somebody was just changing', async (t) => {
  const [ana, dan, eva] = [await openTestPc(t), await openTestPc(t), await openTestPc(t)]
  const read = (pc: () => void, lines: readonly Line[]) => {
    pc()
    for (const line of lines) takeLine(TEAM, line, 'me')
    return writeLines(TEAM, 'me')
  }
  ana()
  const blocks = [{ type: 'Role', name: 'own', content: 'first' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const labels = { name: 'p', description: '', tags: [] }
  const { id, blockRefs } = createPromptFromCode({ ...labels, saveMode: 'dynamic', code }, TEAM)
  const own = blockRefs![0].blockId
  const made = writeLines(TEAM, 'ana')
  read(eva, made)
  updateBlock(own, { content: 'Eva’s' }, TEAM)
  read(dan, made)
  deletePrompt(id, TEAM)
  const last = writeLines(TEAM, 'dan')
  const changed = read(eva, last)
  ana()
  passOver(TEAM, last)
  read(ana, read(eva, read(ana, changed)))
  assert.equal(getBlock(own, TEAM)?.content, 'Eva’s')
})
