import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Prompt } from '../../../shared/items.ts'
import { testBlock, testPrompt } from '../../library/entries/testItems.ts'
import {
  type Build,
  type BuildChange,
  buildOf,
  canSave,
  categoryOf,
  isBegun,
  newBuild,
  titleToSave,
} from './build.ts'
import { skillEntries } from './canvasBlocks.ts'
import * as does from './changes.ts'
import { compositionChanged, hasNews } from './compositionChanged.ts'

const PLAIN = { includeName: false, includeType: false }
const STEP = { includeStep: false, includeName: false }
const CATEGORIES = ['User Prompt']

const letter = testPrompt('Letter', {
  saveMode: 'dynamic',
  category: 'User Prompt',
  description: 'To write',
  tags: ['a', 'b'],
  blockRefs: [
    { blockId: 'tone', ...PLAIN },
    { blockId: 'own', includeName: true, includeType: true },
  ],
})
const set = testPrompt('Complaint', {
  saveMode: 'dynamic',
  format: 'set',
  kind: 'set',
  promptType: 'Prompt Set',
  promptSteps: [{ promptId: 'read' }, { promptId: 'reply', includeName: false }],
})
const skill = testPrompt('Fitting', {
  saveMode: 'dynamic',
  kind: 'skill',
  promptType: 'Skill',
  skill: { name: 'fitting' },
})

const type =
  (fields: Partial<Build>): BuildChange =>
  (build) => ({ ...build, ...fields })
const after = (start: Build, ...changes: BuildChange[]) =>
  changes.reduce((build, change) => change(build), start)
/** Acts on the card that stands at a place. */
const onCard =
  (index: number, act: (instanceId: string) => BuildChange): BuildChange =>
  (build) =>
    act(build.composition.state.entries[index]!.instanceId)(build)
const cards = (build: Build) =>
  build.composition.state.entries.map((entry) => {
    if (entry.kind === 'reference') return entry.blockId
    if (entry.kind === 'step') return entry.promptId
    return build.newBlockDrafts.get(entry.instanceId)?.content ?? '?'
  })

const newPrompt = () => newBuild()
const newSet = () => newBuild({ kind: 'set' })
const addTone = does.addReference('tone', PLAIN)
const addDraft = does.addEmbeddedBlock('Role', PLAIN)
const edit = { name: 'Own', type: 'Task', content: 'New words', tags: [] }
const addWritten: BuildChange = (build) =>
  after(
    build,
    addDraft,
    onCard(0, (id) => does.changeNewBlock(id, edit)),
  )

for (const [what, start, changes, expected] of [
  ['a new prompt', newPrompt(), [], false],
  ['a new prompt with a description alone', newPrompt(), [type({ description: 'x' })], false],
  [
    'a new Skill with a description alone',
    newPrompt(),
    [type({ description: 'x', buildKind: 'skill' })],
    true,
  ],
  ['a new prompt with a blank name', newPrompt(), [type({ promptName: '  ' })], false],
  ['a new prompt with a tag', newPrompt(), [does.setTags(['a'])], true],
  ['a new prompt whose cards were cleared', newPrompt(), [addTone, does.clearCanvas()], false],
  ['a new prompt whose text was cleared', newPrompt(), [addWritten, does.clearCanvas()], true],
  ['a new prompt whose text was undone', newPrompt(), [addWritten, does.undoCanvas], true],
  [
    'a new set in place of a written text',
    newPrompt(),
    [addWritten, does.switchAcrossPromptSet('set')],
    true,
  ],
  [
    'a prompt whose new text was taken out',
    buildOf(letter),
    [addDraft, onCard(2, (id) => does.changeNewBlock(id, edit)), onCard(2, does.removeEntry)],
    false,
  ],
  ['a new set with a step', newSet(), [does.addStep('read', STEP)], true],
  ['blocks code from elsewhere', newBuild({ code: '{}' }), [], true],
  ['a prompt just opened', buildOf(letter), [], false],
  ['a Skill just opened', buildOf(skill), [], false],
  ['a set just opened', buildOf(set), [], false],
  [
    'an older set without step options',
    buildOf({ ...set, promptSteps: undefined, promptIds: ['read'] } as unknown as Prompt),
    [],
    false,
  ],
  [
    'a card moved away and back',
    buildOf(letter),
    [onCard(0, (id) => does.moveEntry(id, 1)), onCard(1, (id) => does.moveEntry(id, -1))],
    false,
  ],
  [
    'two cards in another order',
    buildOf(letter),
    [onCard(0, (id) => does.moveEntryTo(id, 1))],
    true,
  ],
  [
    'a header choice',
    buildOf(letter),
    [onCard(0, (id) => does.setBlockIncludes(id, { includeName: true }))],
    true,
  ],
  [
    'a step’s heading',
    buildOf(set),
    [onCard(1, (id) => does.setStepIncludes(id, { includeName: true }))],
    true,
  ],
  ['tags in another order', buildOf(letter), [does.setTags(['b', 'a'])], false],
  ['a space behind the name', buildOf(letter), [type({ promptName: 'Letter ' })], true],
  ['"No category" in place of one', buildOf(letter), [type({ categoryPicked: '' })], true],
  ['another category of a set', buildOf(set), [type({ categoryPicked: 'User Prompt' })], true],
  [
    'a prompt made a Skill and back',
    buildOf(letter),
    [does.changeKind('skill'), does.changeKind('prompt')],
    false,
  ],
  ['a prompt made a Skill', buildOf(letter), [does.changeKind('skill')], true],
  [
    'an edit of a block of its own',
    buildOf(letter),
    [does.editEmbeddedBlock('own', edit, testBlock('own'))],
    true,
  ],
  [
    'code that is open, but as it was',
    buildOf(letter),
    [does.showView('code'), does.startCodeEdit('{}')],
    false,
  ],
  ['emptied code', buildOf(letter), [does.startCodeEdit('{}'), type({ codeEditText: '' })], true],
  [
    'a block converted, and that undone',
    buildOf(letter),
    [onCard(0, (id) => does.convertToEmbedded(id, testBlock('tone'))), does.undoCanvas],
    false,
  ],
] satisfies [string, Build, BuildChange[], boolean][]) {
  test(`${what}: ${expected ? 'changed' : 'not changed'}`, () => {
    assert.equal(compositionChanged(after(start, ...changes), CATEGORIES), expected)
  })
}

test('code from a chat begins as cards, with a copy of what only another prompt has', () => {
  const code = (...entries: object[]) =>
    JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: entries })
  const words = { name: 'Style', type: 'Role', content: 'Be brief' }
  const own = testBlock('own', { content: 'Its words', scopedToPromptId: 'Letter' })
  const written = code(
    { id: 'tone', content: 'Other' },
    { id: 'own', name: 'Renamed', includeName: true },
    { id: 'gone', ...words },
    { id: 'lost' },
    { ...words, content: 'New', saveToBlocksLibrary: true },
  )
  const build = newBuild({ code: written, blocks: [testBlock('tone'), own] })
  assert.deepEqual(cards(build), ['tone', 'Its words', 'Be brief', 'lost', 'New'])
  assert.deepEqual([build.canvasView, build.codeEditText], ['visual', null])
  const [copy, , last] = build.newBlockDrafts.values()
  assert.deepEqual([copy?.name, copy?.includeName, last?.saveToLibrary], ['Renamed', true, true])

  // What was written there isn't lost with a click on "Clear", and comes back.
  const cleared = does.clearCanvas()(build)
  assert.ok(compositionChanged(build, CATEGORIES) && compositionChanged(cleared, CATEGORIES))
  assert.deepEqual(cards(does.undoCanvas(cleared)), cards(build))
  assert.equal(does.undoCanvas(build).composition, build.composition)

  const broken = newBuild({ code: code({ id: 1 }) })
  assert.deepEqual([broken.canvasView, broken.codeEditText], ['code', code({ id: 1 })])
})

test('undo brings back what was written on a card', () => {
  const written = after(
    buildOf(letter),
    does.editEmbeddedBlock('own', edit, testBlock('own')),
    addDraft,
    onCard(2, (id) => does.changeNewBlock(id, { name: 'Draft', content: 'Draft' })),
  )
  const removed = after(written, onCard(2, does.removeEntry), does.clearCanvas())
  assert.deepEqual(cards(removed), [])
  assert.ok(!canSave(removed))

  const back = after(removed, does.undoCanvas, does.undoCanvas)
  assert.deepEqual(cards(back), ['tone', 'own', 'Draft'])
  assert.equal(back.embeddedEdits.get('own')?.content, 'New words')
  assert.ok(canSave(back))
  assert.deepEqual(cards(after(back, does.redoCanvas)), ['tone', 'own'])
  assert.deepEqual(cards(after(back, does.undoCanvas, addTone, does.redoCanvas)), [
    'tone',
    'own',
    'tone',
  ])
})

test('what others save leaves the cards alone that it still has', () => {
  const [tone, own] = letter.blockRefs!
  const opened = buildOf({ ...letter, blockRefs: [tone!, own!, tone!] })
  const ids = (build: Build) => build.composition.state.entries.map((entry) => entry.instanceId)
  const [firstTone, , secondTone] = ids(opened)
  const blockRefs = [{ blockId: 'new', ...PLAIN }, tone!, { ...tone!, includeName: true }]
  const now = does.seedFromPrompt({ ...letter, blockRefs })(opened)
  assert.deepEqual(ids(now).slice(1), [firstTone, secondTone])
  assert.ok(!ids(opened).includes(ids(now)[0]!))
  assert.ok(!compositionChanged(now, CATEGORIES))
})

test('what others make of an item is news, also when an older change comes in late', () => {
  const opened = buildOf(letter)
  const written = after(opened, does.setTags(['mine']))
  const [before, later] = ['2000-01-01T00:00:00.000Z', '2100-01-01T00:00:00.000Z']
  for (const [what, build, stored, expected] of [
    ['read again', opened, {}, false],
    ['an older change', opened, { tags: ['theirs'] }, true],
    ['an older change beside edits', written, { tags: ['theirs'] }, false],
    ['a newer change', written, { updatedAt: later }, true],
    ['a list from before the save', opened, { tags: ['theirs'], updatedAt: before }, false],
  ] as const) {
    const now: Prompt = { ...letter, ...stored } as Prompt
    assert.equal(hasNews(build, now, CATEGORIES), expected, what)
    assert.ok(!hasNews(does.seedFromPrompt(now)(build), now, CATEGORIES), what)
  }
})

test('typing on a new card is no step of the history', () => {
  const typed = after(
    newPrompt(),
    addDraft,
    onCard(0, (id) => does.changeNewBlock(id, { content: 'a' })),
    onCard(0, (id) => does.changeNewBlock(id, { content: 'ab' })),
  )
  assert.equal(typed.composition.past.length, 1)
})

test('blocks land where they are dropped, the same one twice', () => {
  const build = after(
    newPrompt(),
    does.addReference('a', PLAIN, 0),
    does.addReference('b', PLAIN),
    does.addReference('a', PLAIN, 1),
  )
  assert.deepEqual(cards(build), ['a', 'a', 'b'])
  const down = after(
    build,
    onCard(0, (id) => does.moveEntryTo(id, 2)),
  )
  assert.deepEqual(cards(down), ['a', 'b', 'a'])
  const putBack = onCard(2, (id) => does.moveEntryTo(id, 2))
  assert.equal(after(down, putBack), down, 'there is nothing to undo')
  assert.deepEqual(
    cards(
      after(
        down,
        onCard(0, (id) => does.moveEntry(id, -1)),
      ),
    ),
    ['a', 'b', 'a'],
  )
})

test('a converted block stands where its reference stood, with its header', () => {
  const block = testBlock('own', { content: 'Its words', tags: ['x'] })
  const build = after(
    buildOf(letter),
    onCard(1, (id) => does.convertToEmbedded(id, block)),
  )
  const [draft] = build.newBlockDrafts.values()
  assert.deepEqual(cards(build), ['tone', 'Its words'])
  assert.deepEqual(
    [draft?.includeName, draft?.includeType, draft?.saveToLibrary, draft?.tags],
    [true, true, false, ['x']],
  )
})

test('a set takes 50 steps, and says so of the next', () => {
  const steps = Array.from({ length: 50 }, () => does.addStep('read', STEP))
  const full = after(newSet(), ...steps)
  assert.equal(cards(full).length, 50)
  assert.equal(full.notice, '')
  const refused = after(full, does.addStep('read', STEP, 0))
  assert.equal(refused.composition, full.composition)
  assert.equal(refused.notice, 'A prompt set holds up to 50 steps.')
})

test('between prompt and set only the tags stay, between prompt and Skill all but the limit', () => {
  const started = after(newPrompt(), addTone, does.setTags(['a']), type({ maxCharCount: 100 }))
  const asSkill = after(started, does.changeKind('skill'))
  assert.deepEqual([cards(asSkill), asSkill.maxCharCount], [['tone'], null])

  const asSet = after(started, does.switchAcrossPromptSet('set'))
  assert.deepEqual([cards(asSet), asSet.composition.state.tags], [[], ['a']])
  assert.equal(asSet.maxCharCount, null)
})

test('to look at the kinds begins nothing, while undo may bring back cards', () => {
  const across = [does.switchAcrossPromptSet('set'), does.switchAcrossPromptSet('prompt')]
  assert.equal(isBegun(after(newPrompt(), ...across)), false)
  assert.equal(isBegun(after(newPrompt(), addTone, ...across)), true)
})

test('undo and redo lead across a switch to a prompt set, with what was written', () => {
  const skill = after(newPrompt(), does.changeKind('skill'), type({ maxCharCount: 100 }), addDraft)
  const asSet = after(skill, does.switchAcrossPromptSet('set'), does.addStep('read', STEP))
  const shown = (build: Build) => [build.buildKind, cards(build), build.maxCharCount]
  const back = after(asSet, does.undoCanvas, does.undoCanvas)
  assert.deepEqual(shown(back), shown(skill))
  assert.deepEqual(shown(after(back, does.redoCanvas, does.redoCanvas)), shown(asSet))
  // A switch between prompt and Skill is no step of its own, and stays.
  const asPrompt = after(back, does.changeKind('prompt'), addTone, does.undoCanvas)
  assert.equal(asPrompt.buildKind, 'prompt')
})

test('a new block makes way for typed code, which would be saved without it', () => {
  const typed = after(newPrompt(), does.showView('code'), does.startCodeEdit('{}'))
  const build = after(typed, addDraft)
  assert.deepEqual([build.codeEditText, build.canvasView], [null, 'visual'])
})

for (const [what, build, expected] of [
  ['an empty canvas', newPrompt(), false],
  ['emptied code', after(newPrompt(), type({ codeEditText: '' })), true],
  ['a block', after(newPrompt(), addTone), true],
  ['a new block without words', after(newPrompt(), addTone, addDraft), false],
  ['an empty set', newSet(), false],
  ['a set that is saved, without steps', after(buildOf(set), does.clearCanvas()), false],
] as const) {
  test(`${what} ${expected ? 'can' : 'can’t'} be saved`, () => {
    assert.equal(canSave(build), expected)
  })
}

test('names and categories that nobody typed', () => {
  const named = after(newPrompt(), type({ promptName: ' Letter ' }))
  assert.equal(titleToSave(named), 'Letter')
  assert.equal(titleToSave(after(buildOf(skill), type({ promptName: ' ' }))), 'fitting')
  assert.equal(categoryOf(named, CATEGORIES), 'User Prompt')
  assert.equal(categoryOf(after(named, does.changeKind('skill')), CATEGORIES), '')
  assert.equal(categoryOf(after(named, type({ categoryPicked: '' })), CATEGORIES), '')
})

test('a Skill names its archived and deleted blocks, and waits for those that aren’t read yet', () => {
  const build = after(
    newPrompt(),
    addTone,
    ...['old', 'gone', 'unread'].map((id) => does.addReference(id, PLAIN)),
  )
  const block = (name: string, archived: boolean) => ({ block: testBlock(name), archived })
  const lookup = new Map([
    ['tone', block('tone', false)],
    ['old', block('old', true)],
    ['gone', null],
  ])
  assert.deepEqual(skillEntries(build, { lookup, removedNames: new Map([['gone', 'Greeting']]) }), [
    { kind: 'block', name: 'tone', content: '', includeName: false },
    { kind: 'block', name: 'old', content: '', includeName: false, archivedName: 'old' },
    { kind: 'missing', id: 'gone', name: 'Greeting' },
  ])
})
