/*
 * Checks how prompts of each format become finished text, and what is reported along with it: open
 * questions, unknown variables, and blocks or steps that can't be used. Each test opens its own
 * library with the same three variables, builds prompts through the functions that the app uses,
 * changes the state of what they refer to, and resolves them again. Where a row must hold what a
 * save would not normally produce, it is written with SQL. Several tests also compare the text for
 * evaluation, in which variables stay unfilled.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { plainText } from '../../../shared/markdown/plainText.ts'
import type { PromptInput } from '../../../shared/schemas/prompts.ts'
import { getDb } from '../../storage/database.ts'
import {
  createLibrary,
  getLibrary,
  setLibraryConnected,
  setLibraryLocation,
  updateLibrary,
} from '../../storage/libraries.ts'
import { runAsClient } from '../../storage/requestContext.ts'
import { updateSettings } from '../../storage/settings.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, deleteBlock, deleteBlockCascade, setBlockArchived } from '../blocks/blocks.ts'
import { blockForEvaluation, promptForEvaluation } from '../evaluation.ts'
import { createVariable } from '../variables/variables.ts'
import {
  createPrompt,
  deletePrompt,
  getPrompt,
  setPromptArchived,
  updatePrompt,
} from './prompts.ts'
import { getPromptSetSteps, resolvePromptText } from './resolve.ts'

const base = { name: 'Ask', description: '', tags: [] }
/**
 * The name is included, so each block brings a heading into the text unless a test passes
 * references of its own.
 */
const refTo = (blockId: string) => ({ blockId, includeName: true, includeType: false })

function createStatic(staticText: string, more: Partial<PromptInput> = {}) {
  return createPrompt({ ...base, saveMode: 'static', staticText, ...more })
}
/**
 * `more` is spread last, so a test can replace the references made from `blockIds`.
 */
function createDynamic(blockIds: string[], more: Partial<PromptInput> = {}, libraryId = 'local') {
  const blockRefs = blockIds.map(refTo)
  return createPrompt({ ...base, saveMode: 'dynamic', blockRefs, ...more }, libraryId)
}
function createSet(promptIds: string[]) {
  return createPrompt({ ...base, name: 'Set', saveMode: 'dynamic', format: 'set', promptIds })
}

/**
 * `who` leads to `{{prénom}}`, which is stored as `PRÉNOM`, so one `{{who}}` tests both a value
 * that names another variable and matching without regard to case beyond ASCII. `tone` is asked
 * for at run time, has a default and allows just two answers.
 */
function openLibrary(t: TestContext) {
  openTestLibrary(t)
  createVariable({ name: 'who', value: '{{prénom}}' })
  createVariable({ name: 'PRÉNOM', value: 'Ada' })
  const choices = { hasChoices: true, choices: ['kind', 'curt'], choicesOnly: true }
  createVariable({ name: 'tone', value: 'kind', runtime: true, hasDefault: true, ...choices })
}

test('a text is filled, and tells what it asks for and what is unknown', (t) => {
  openLibrary(t)
  // `{{Tone}}` is spelled otherwise than the variable, `{{x}}` doesn't exist, and the comment at
  // the end must vanish.
  const { id } = createStatic('{{who}}: be {{Tone}}. {{x}}{{! Mine }}', { maxCharCount: 10 })
  const resolved = resolvePromptText(id)!
  // Without an answer the default "kind" fills the text, yet `tone` is still reported as missing.
  // An unknown variable stays in the text as it was written.
  assert.deepEqual(
    [resolved.text, resolved.unresolved, resolved.runtime[0]?.name, resolved.missing],
    ['Ada: be kind. {{x}}', ['x'], 'tone', ['tone']],
  )
  // The finished text counts, not the stored one: "Ada: be kind. {{x}}" has 19 characters, 9 more
  // than the limit of 10. The comment adds none.
  assert.deepEqual(resolved.charLimit, { limit: 10, characters: 19, over: 9 })
  assert.equal(promptForEvaluation(id, 'local')?.text, '{{who}}: be {{Tone}}. {{x}}')

  // Spaces and case around an answer's name don't matter, and an answer that nothing asks for is
  // ignored.
  const answered = resolvePromptText(id, 'local', { values: { ' TONE ': 'curt', other: 'b' } })!
  assert.deepEqual([answered.text, answered.missing], ['Ada: be curt. {{x}}', []])
  // An empty answer is an answer, too: it is refused like "rude", even with `useDefaults`, and not
  // replaced by the default.
  for (const tone of ['rude', '']) {
    const values = { tone }
    assert.throws(() => resolvePromptText(id, 'local', { values, useDefaults: true }), {
      status: 400,
      message: `"${tone}" isn't allowed for "tone": it must be one of "kind", "curt".`,
    })
  }
  deletePrompt(id)
  assert.equal(resolvePromptText(id), null)
})

test('a document is never filled, and refuses no answer', (t) => {
  openLibrary(t)
  const { id } = createStatic('{{tone}}{{! Mine }}', { format: 'markdown' })
  // The answer "rude" would be refused elsewhere, but a document asks for nothing, so there is
  // nothing to check it against. Even its comment stays.
  const { text, runtime } = resolvePromptText(id, 'local', { values: { tone: 'rude' } })!
  assert.deepEqual([text, runtime], ['{{tone}}{{! Mine }}', []])
})

test('a block that only another computer has was never deleted', (t) => {
  openLibrary(t)
  const { id } = createDynamic([])
  // The reference is written straight into the row, past the checks that `createPrompt` makes.
  const refs = JSON.stringify([refTo('elsewhere')])
  getDb().prepare('UPDATE prompts SET block_ids = ? WHERE id = ?').run(refs, id)
  // A block without any trace here is reported as unavailable, with no library known, and not as
  // removed.
  const { text, removed, unavailable } = resolvePromptText(id)!
  assert.deepEqual(
    [text, removed, unavailable],
    ['[Block unavailable]', [], [{ id: 'elsewhere', libraryId: null }]],
  )
})

test('a block that can’t be used leaves a note in its place', (t) => {
  openLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const newBlock = (name: string, libraryId = 'local') =>
    createBlock({ type: 'Role', name, content: `{{who}} ${name}{{! Mine }}` }, libraryId).id
  const [live, old, deleted, purged] = ['live', 'old', 'deleted', 'purged'].map((n) => newBlock(n))
  const shared = newBlock('shared', team)
  // `old` and `deleted` come twice, to show what is repeated for every use and what is reported
  // once. All seven can still be used when the prompt is created; their states change afterwards.
  const ids = [live, old, old, deleted, deleted, purged, shared]
  const { id } = createDynamic(ids)
  // The three calls differ in what is left: an archived block keeps its text, a deleted one only
  // lends its name to the note, and a purged one has no row to take a name from.
  setBlockArchived(old, true)
  deleteBlock(deleted)
  deleteBlockCascade(getDb(), [purged])
  updateSettings({ blockHeaderMarker: '==' })

  const resolved = resolvePromptText(id, 'local', {}, { preview: true })!
  // Blocks are parted by an empty line, while a note follows what stands before it after a single
  // line break.
  const own = `== live ==\nAda live\n\n== old ==\nAda old\n\n== old ==\nAda old
[Block removed: deleted]\n[Block removed: deleted]\n[Block removed]`
  assert.equal(resolved.text, `${own}\n\n== shared ==\nAda shared`)
  assert.equal(resolved.preview?.text.replaceAll('\uFDD0', ''), resolved.text)
  // Seven pieces mean six marks, one between each two neighbours of the seven references. Taking
  // the marks out must give the plain text again.
  assert.equal(resolved.preview?.text.split('\uFDD0').length, 7)
  // Archived blocks are listed once for each use, removed ones once for each id.
  assert.deepEqual(resolved.archived, [old, old])
  assert.deepEqual(resolved.removed, [
    { id: deleted, name: 'deleted' },
    { id: purged, name: null },
  ])
  assert.deepEqual(resolved.unavailable, [])

  const evaluated = promptForEvaluation(id, 'local')!
  assert.equal(evaluated.kind, 'dynamicPrompt')
  assert.match(evaluated.text, /^== live ==\n{{who}} live\n/)
  // Index 5 is the purged block: the list for evaluation keeps a place for each reference, and the
  // note stands there without type or name.
  assert.deepEqual(
    [evaluated.blocks[0], evaluated.blocks[5]],
    [
      { type: 'Role', name: 'live', text: '{{who}} live' },
      { type: '', name: '', text: '[Block removed]' },
    ],
  )
  assert.equal(blockForEvaluation(deleted, 'local'), null)

  // Another computer may have stored what a prompt of a team can't use.
  const ofTeam = createDynamic([], {}, team).id
  // The block is live, but in the personal library, so for a prompt of the team it counts as
  // unavailable.
  const refs = JSON.stringify([refTo(live)])
  getDb().prepare('UPDATE prompts SET block_ids = ? WHERE id = ?').run(refs, ofTeam)
  assert.equal(resolvePromptText(ofTeam, team)?.text, '[Block unavailable]')

  // Its library is closed to AI apps; whoever may see it has its texts also without its folder.
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  const withNote = `${own}\n[Block unavailable]`
  // Only the reader differs here: for the AI app the shared block turns into a note, while the
  // person's own read below still has its text.
  assert.equal(runAsClient('mcp', () => resolvePromptText(id))?.text, withNote)
  const { text } = resolvePromptText(id)!
  assert.notEqual(text, withNote)
  setLibraryLocation(team, '/gone')
  setLibraryConnected(team, false)
  // Losing the folder changes neither the text nor the list of unavailable blocks.
  assert.deepEqual([resolvePromptText(id)?.text, resolvePromptText(id)?.unavailable], [text, []])
})

test('a set joins its steps and asks each question once', (t) => {
  openLibrary(t)
  const first = createStatic('{{tone}} {{x}}', { name: 'First' })
  const gone = createStatic('', { name: 'Gone' })
  const second = createStatic('{{TONE}} {{X}}', { name: 'Second' })
  // The second step is deleted only after the set has been made with it, and the third archived,
  // so the set meets both states as stored steps.
  const { id } = createSet([first.id, gone.id, second.id])
  deletePrompt(gone.id)
  setPromptArchived(second.id, true)

  const resolved = resolvePromptText(id, 'local', { values: { tone: 'curt' } })!
  // Builds the expected text for two given bodies. The removed step keeps its number and its name,
  // so the third is still "Step 3".
  const text = (tokens: string[]) =>
    `## Step 1: First\n\n${tokens[0]}\n\n## Step 2: Gone\n\n[Prompt removed: Gone]\n\n## Step 3: Second\n\n${tokens[1]}`
  assert.equal(resolved.text, text(['curt {{x}}', 'curt {{X}}']))
  // `x` and `X` are one unknown variable, reported in its first spelling, and both spellings of
  // `tone` make one question.
  assert.deepEqual([resolved.unresolved, resolved.runtime.length, resolved.missing], [['x'], 1, []])
  // The question is asked once, but the template has a place for it in each of the two steps.
  assert.equal(resolved.template?.filter((part) => typeof part === 'object').length, 2)
  assert.deepEqual(
    getPromptSetSteps(id)?.map(({ step, name, kind, status }) => [step, name, kind, status]),
    [
      [1, 'First', 'static', undefined],
      [2, 'Gone', undefined, 'removed'],
      [3, 'Second', 'static', 'archived'],
    ],
  )
  assert.equal(getPromptSetSteps(first.id), null)
  const evaluated = promptForEvaluation(id, 'local')!
  // For evaluation a set counts as one static text, without blocks.
  assert.deepEqual([evaluated.kind, evaluated.blocks], ['staticPrompt', []])
  assert.equal(evaluated.text, text(['{{tone}} {{x}}', '{{TONE}} {{X}}']))

  setLibraryLocation('local', '/gone')
  setLibraryConnected('local', false)
  assert.equal(getPromptSetSteps(id)![0].name, 'First')
  setLibraryLocation('local', null)
  assert.equal(getLibrary('local')?.connected, true, 'a library without a folder misses none')
})

test('a set has the text of a prompt that has become a Skill, with its values', (t) => {
  openLibrary(t)
  // In the stored characters the path has two backslashes and each underscore has one before it.
  // Read as Markdown that is C:\*.log and __all__, which the finished text must show.
  const stored = 'Dear {{tone}}, take C:\\\\*.log, \\_\\_all\\_\\_'
  const block = createBlock({ type: 'Task', name: 'Text', content: stored })
  const blockRefs = [{ ...refTo(block.id), includeName: false }]
  // One prompt holds the text itself, the other has it in a block without a heading, so both ways
  // through `resolveStep` must give the same section.
  const prompts = [createStatic(stored), createDynamic([], { blockRefs })]
  const { id } = createSet(prompts.map((prompt) => prompt.id))
  for (const prompt of prompts) {
    updatePrompt(prompt.id, { kind: 'skill', description: 'Writes', skill: { name: 'writing' } })
  }
  const values = { tone: 'curt' }
  const section = (step: number, tone: string) =>
    `## Step ${step}: Ask\n\nDear ${tone}, take C:\\*.log, __all__`
  const whole = (tone: string) => `${section(1, tone)}\n\n${section(2, tone)}`
  assert.equal(resolvePromptText(id, 'local', { values })?.text, whole('curt'))
  assert.equal(promptForEvaluation(id, 'local')?.text, whole('{{tone}}'))
  for (const prompt of prompts) {
    const step = resolvePromptText(prompt.id, 'local', {}, { preview: true, asStep: true })!
    // Three parts: the text before `tone`, the variable, and the text after it.
    assert.equal(step.template?.length, 3)
    assert.equal(plainText(step.preview!.text), 'Dear kind, take C:\\*.log, __all__')
  }
  // As a Skill the prompt holds its text without the escapes; turned back into a prompt below, it
  // must still resolve to the same words.
  assert.equal(getPrompt(prompts[0].id)?.staticText, 'Dear {{tone}}, take C:\\*.log, __all__')
  updatePrompt(prompts[0].id, { kind: 'prompt' })
  assert.equal(resolvePromptText(prompts[0].id)?.text, 'Dear kind, take C:\\*.log, __all__')
})

test('a Skill becomes its SKILL.md, with what is wrong with it', (t) => {
  openLibrary(t)
  const steps = createBlock({ type: 'Task', name: 'Steps', content: 'Be {{tone}}, {{who}}.' })
  // The variables stand both in the description and in the block, and `maxCharCount` is lower than
  // the length of the description.
  const { id } = createDynamic([steps.id], {
    name: 'Writing',
    description: 'Writes for {{who}}',
    kind: 'skill',
    skill: { name: 'writing' },
    files: [{ path: 'a.md', text: 'A' }],
    maxCharCount: 5,
  })
  setBlockArchived(steps.id, true)
  const { text, missing, archived, skill, charLimit, template } = resolvePromptText(id)!
  assert.match(text, /^---\nname: writing\ndescription: Writes for Ada\n---\n/)
  // Unlike in a prompt, `{{tone}}` stays in the text although it has a default, while `{{who}}` is
  // filled.
  assert.match(text, /\n# Writing\n\n## Steps\n\nBe {{tone}}, Ada\.\n$/)
  // A Skill has no `charLimit`. The limit of 5 shows among its problems below instead, as "Writes
  // for Ada" has 14 characters.
  assert.deepEqual(
    [missing, archived, charLimit, template],
    [['tone'], [steps.id], undefined, undefined],
  )
  assert.deepEqual(skill?.files, [{ path: 'a.md', kind: 'text', bytes: 1, linked: false }])
  assert.deepEqual(
    [skill.problems.map(({ code }) => code), skill.warnings.map(({ code }) => code)],
    [['description-over-limit'], ['block-note']],
  )
  const evaluated = promptForEvaluation(id, 'local')!
  // The `s` flag lets `.+` run across the lines between the description and the instructions.
  assert.match(evaluated.text, /Writes for {{who}}.+Be {{tone}}, {{who}}\./s)
  assert.equal(evaluated.blocks.length, 1)
})
