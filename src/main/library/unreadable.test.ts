import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { PromptInput, PromptPatch } from '../../shared/schemas/prompts.ts'
import { getDb } from '../storage/database.ts'
import { createLibrary } from '../storage/libraries.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  copyBlock,
  createBlock,
  deleteBlock,
  getBlock,
  getBlockVersions,
  updateBlock,
} from './blocks/blocks.ts'
import { blockForEvaluation, promptForEvaluation } from './evaluation.ts'
import { listBlocks } from './lists/listReads.ts'
import { moveBlock, movePrompt } from './moves.ts'
import { createNote, getNotes, updateNote } from './notes.ts'
import {
  copyPrompt,
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from './prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from './prompts/promptVersions.ts'
import { resolvePromptText } from './prompts/resolve.ts'
import { createPromptFromCode, updatePromptFromCode } from './prompts/saveFromCode.ts'
import { getSkill, getSkillZip, updateSkill } from './prompts/skills.ts'
import { getRecentlyDeleted } from './recentlyDeleted.ts'
import { searchLibrary } from './search/search.ts'
import { getUnresolvedVariables, getVariablesWithUsedBy } from './variables/variableReports.ts'
import {
  copyVariables,
  createVariable,
  deleteVariable,
  updateVariable,
} from './variables/variables.ts'

const base = { description: '', tags: ['t'] }
const text: PromptInput = { ...base, name: 'Text', saveMode: 'static', staticText: 'Hello' }
const refTo = (blockId: string) => ({ blockId, includeName: false, includeType: false })
const REFUSED = { status: 409, code: 'UNREADABLE' }

/** Puts into each stored text what none has by itself, as a damaged disk might. */
function damage(table: string, column: string, id?: string) {
  const { changes } = getDb()
    .prepare(`
      UPDATE ${table} SET ${column} = substr(${column}, 1, 30) || '!!' || substr(${column}, 33)
      WHERE ${column} IS NOT NULL AND id = coalesce(?, id)`)
    .run(id ?? null)
  assert.ok(changes > 0)
}

function openWithBlock(t: TestContext) {
  openTestLibrary(t)
  const { id } = createBlock({ type: 'Role', name: 'Reader', content: 'You read.', tags: ['a'] })
  return id
}

test('a damaged row takes no list with it', (t) => {
  const id = openWithBlock(t)
  const other = createBlock({ type: 'Role', name: 'Other', content: 'For {{who}}.' }).id
  const blockRefs = [refTo(id), refTo(other)]
  const composed = createPrompt({ ...base, name: 'Both', saveMode: 'dynamic', blockRefs })
  const listless = createPrompt({ ...base, name: 'Lost', saveMode: 'dynamic', blockRefs })
  createPrompt(text)
  const variable = createVariable({ name: 'who', value: 'you' })
  createNote('block', id, { content: 'Mine' })
  damage('blocks', 'content', id)
  damage('variables', 'value')
  damage('notes', 'content')
  damage('prompts', 'static_text')
  getDb().exec("UPDATE blocks SET tags = 'a, b'; UPDATE prompts SET tags = 'null'")
  getDb().prepare("UPDATE prompts SET block_ids = '[{' WHERE id = ?").run(listless.id)
  deleteBlock(createBlock({ type: 'Role', name: 'Gone', content: '' }).id)
  getDb().exec("UPDATE blocks SET deleted_at = '2026-0' WHERE name = 'Gone'")

  const marks = (items: readonly { name: string; unreadable?: true }[]) =>
    items.map(({ name, unreadable }) => (unreadable ? `${name}!` : name)).join(' ')
  assert.equal(marks([...listBlocks(['local'], false)].flat()), 'Reader! Other')
  assert.equal(marks(getPrompts()), 'Both Lost! Text!')
  assert.equal(marks(getVariablesWithUsedBy(['local'])), 'who!')
  const team = createLibrary({ name: 'Team' }).id
  copyVariables([variable.id], team)
  assert.equal(marks(getVariablesWithUsedBy([team])), '')
  assert.equal(marks(getRecentlyDeleted()), 'Gone')
  assert.deepEqual(
    getNotes('block', id).map((note) => [note.content, note.unreadable]),
    [['', true]],
  )
  assert.deepEqual([getBlock(id)?.content, getBlock(id)?.tags], ['', []])
  assert.equal(searchLibrary({ query: 'o' }).total, 4)
  assert.deepEqual(getUnresolvedVariables().blocks[other], ['who'])

  const resolved = resolvePromptText(composed.id)
  assert.equal(resolved?.text, '[Block unavailable]\nFor {{who}}.')
  assert.deepEqual(resolved?.unavailable, [{ id, libraryId: 'local' }])
  assert.deepEqual(resolved?.unresolved, ['who'])
})

test('a damaged block keeps its text until one of its versions replaces it', (t) => {
  const id = openWithBlock(t)
  updateBlock(id, { content: 'You read well.' })
  damage('blocks', 'content')
  const stored = () => getDb().prepare('SELECT content FROM blocks').get()?.content
  const before = stored()
  assert.throws(() => updateBlock(id, { content: 'New' }), REFUSED)
  assert.throws(() => copyBlock(id, { folderId: null }), REFUSED)
  assert.throws(() => blockForEvaluation(id, 'local'), REFUSED)

  // The empty text is what every reader is given, and a form sends it back.
  assert.equal(updateBlock(id, { name: 'Renamed', content: '', tags: [] })?.unreadable, true)
  const red = createLibrary({ name: 'Red' }).id
  assert.equal(moveBlock(id, red)?.name, 'Renamed')
  assert.equal(stored(), before)
  assert.equal(getBlockVersions(id, red).length, 2)

  const { unreadable, content } = updateBlock(id, { content: 'You read well.' }, red)!
  assert.deepEqual([unreadable, content], [undefined, 'You read well.'])
  assert.equal(getBlock(id, red)?.content, 'You read well.')
  damage('blocks', 'content')
  deleteBlock(id, red)
  assert.equal(getBlock(id, red), null)
})

for (const [what, input, broken, repair] of [
  ['text', text, { staticText: 'New' }, { staticText: 'Hello' }],
  [
    'list of blocks',
    { ...base, name: 'Text', saveMode: 'dynamic', blockRefs: [refTo('a')] },
    { blockRefs: [refTo('b')] },
    { blockRefs: [refTo('a')] },
  ],
] as [string, PromptInput, PromptPatch, PromptPatch][]) {
  test(`a prompt with a damaged ${what} can be moved, and mended from its versions`, (t) => {
    openTestLibrary(t)
    const { id } = createPrompt(input)
    const [version] = getPromptVersions(id)
    const blocks = [{ type: 'Task', name: 'New', content: 'New' }]
    const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
    const spoil = () => {
      if (input.saveMode === 'static') damage('prompts', 'static_text')
      else getDb().exec("UPDATE prompts SET block_ids = 'x'")
    }
    spoil()
    for (const act of [
      () => resolvePromptText(id),
      () => promptForEvaluation(id, 'local'),
      () => copyPrompt(id, { folderId: null }),
      () => updatePrompt(id, broken),
      () => updatePromptFromCode(id, { ...base, name: 'Text', saveMode: input.saveMode, code }),
      () => updatePrompt(id, { saveMode: input.saveMode === 'static' ? 'dynamic' : 'static' }),
    ]) {
      assert.throws(act, REFUSED, String(act))
    }
    const renamed = updatePrompt(id, { name: 'Renamed', staticText: '', blockRefs: [] })
    assert.deepEqual([renamed?.name, renamed?.unreadable], ['Renamed', true])
    assert.deepEqual(getPromptVersions(id), [version], 'a version without its text helps nobody')
    assert.equal(updatePrompt(id, repair)?.unreadable, undefined)

    spoil()
    const red = createLibrary({ name: 'Red' }).id
    assert.equal(movePrompt(id, red)?.prompt.unreadable, true)
    assert.equal(restorePromptVersion(id, version!.id, red)?.prompt.unreadable, undefined)
    assert.deepEqual(getPrompt(id, red)?.staticText, input.staticText)

    damage('prompt_versions', 'files')
    assert.ok(getPromptVersions(id, red).every((listed) => listed.unreadable))
    assert.throws(() => restorePromptVersion(id, version!.id, red), REFUSED)
  })
}

test('what a prompt is made of may be damaged', (t) => {
  openTestLibrary(t)
  const code = (blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const own = { type: 'Task', name: 'Own', content: 'Write.' }
  const letter = { ...base, name: 'Letter', saveMode: 'dynamic', code: code([own]) } as const
  const prompt = createPromptFromCode(letter)
  const blockId = prompt.blockRefs![0]!.blockId
  const step = createPrompt(text)
  const promptIds = [step.id, prompt.id]
  const set = createPrompt({ ...base, name: 'Set', saveMode: 'dynamic', format: 'set', promptIds })
  damage('blocks', 'content')
  damage('prompts', 'static_text')

  const { text: joined, steps } = resolvePromptText(set.id)!
  assert.match(joined, /Text\n\n\[Prompt unavailable\]\n[\s\S]*Letter\n\n\[Block unavailable\]$/)
  assert.deepEqual(
    steps?.map((info) => info.status),
    ['unavailable', undefined],
  )
  const update = (entry: object, saveMode: 'static' | 'dynamic' = 'dynamic') =>
    updatePromptFromCode(prompt.id, { ...letter, saveMode, code: code([entry]) })
  assert.throws(() => copyPrompt(prompt.id, { folderId: null }), REFUSED)
  assert.throws(() => update({ id: blockId }, 'static'), REFUSED)
  assert.throws(() => update({ id: blockId, content: 'New' }), REFUSED)
  update({ id: blockId, name: 'Renamed', content: '' })
  assert.equal(getBlock(blockId)?.unreadable, true)
  const versions = getPromptVersions(prompt.id)
  assert.deepEqual(versions[0]?.embeddedBlocks, [])
  restorePromptVersion(prompt.id, versions.at(-1)!.id)
  assert.equal(resolvePromptText(prompt.id)?.text, 'Write.')
})

test('a damaged file of a Skill stays until it is taken out or restored', (t) => {
  openTestLibrary(t)
  const files = [{ path: 'a.md', text: 'A' }]
  const skill = { ...text, description: 'Sorts', skill: { name: 'sorting' }, files }
  const { id } = createPrompt({ ...skill, kind: 'skill' })
  damage('prompt_files', 'content')
  const asRead = () => getPromptFilesWithText(id)!.map(({ path, text }) => ({ path, text }))
  assert.throws(() => getSkillZip(id), /‘a.md’ is damaged/)
  assert.match(getSkill(id)!.warnings.join(), /‘a.md’ is damaged/)
  assert.throws(() => updatePrompt(id, { files: [{ path: 'a.md', text: 'B' }] }), /is damaged/)
  const skillMd = '---\nname: sorting\ndescription: Sorts\n---\n\nSort it.\n'
  updateSkill(id, { skillMd, files: asRead() })
  updatePrompt(id, { files: [{ path: 'b.md', text: '' }] })
  assert.equal(getPrompt(id)?.skillFileCount, 1)

  updatePrompt(id, { files })
  restorePromptVersion(id, getPromptVersions(id).at(-1)!.id)
  assert.deepEqual(asRead(), files)

  // Another file has taken the path meanwhile, and that one is damaged.
  updatePrompt(id, { files: [] })
  updatePrompt(id, { files: [{ path: 'a.md', text: 'Other' }] })
  damage('prompt_files', 'content')
  restorePromptVersion(id, getPromptVersions(id).at(-1)!.id)
  assert.deepEqual(asRead(), files)
})

test('a damaged variable or comment can only be deleted', (t) => {
  const id = openWithBlock(t)
  const variable = createVariable({ name: 'who', value: 'you' })
  const note = createNote('block', id, { content: 'Mine' })!
  damage('variables', 'value')
  damage('notes', 'content')
  assert.throws(() => updateVariable(variable.id, { value: 'me' }), REFUSED)
  assert.throws(() => updateNote(note.id, { content: 'Yours' }), REFUSED)
  deleteVariable(variable.id)
  assert.deepEqual(getVariablesWithUsedBy(['local']), [])
})
