/*
 * Checks the operations behind the settings: writing a text or suggestion, giving a provider its
 * own texts or removing them, resetting a scope, and exporting to a file. The cases start from two
 * shared sets, the built-in one and a changed copy of it, and compare whole results, so a side
 * effect on another scope or number also fails. That works only while the operations return new
 * sets and leave these two alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AiInstructionsFileSchema } from '../../schemas/aiInstructions.ts'
import {
  addProviderOverride,
  removeProviderOverride,
  resetAiInstructionScope,
  serializeAiInstructionsFile,
  withAiInstruction,
  withAiSuggestion,
} from './editing.ts'
import {
  type AiInstructionSet,
  aiInstructionScopes,
  defaultAiInstructionSet,
  prepareAiInstructionSetForSave,
} from './instructionSet.ts'
import { aiInstructionDefaultFor, fromDefault } from './shippedSets.ts'

const builtIn = defaultAiInstructionSet()
/**
 * The spread keeps the unedited mark of the built-in entry, so an entry with a new text arrives
 * here still marked as unchanged. The mark in the result must therefore come from
 * withAiInstruction itself.
 */
const entry = (scope: 'default' | 'local' | 'xai', text?: string) => {
  const unedited = fromDefault(aiInstructionDefaultFor('base', scope), scope)
  return text === undefined ? unedited : { ...unedited, text }
}
const textOf = (set: AiInstructionSet, scope: string) =>
  set.entries.find((each) => each.id === 'base' && each.scope === scope)?.text

/** Everything that a reset can take back, changed. */
const changed = {
  ...[entry('default', 'Mine'), entry('local', 'Mine too')].reduce(withAiInstruction, builtIn),
  briefThreshold: 10,
  ownExamples: { enabled: true, count: 1, maxChars: 100 },
  localAnswerTokens: 100,
  localTemperature: 1,
  chatLimits: {
    localReplyTokens: 100,
    localSummaryTokens: 100,
    cloudReplyTokens: 300,
    cloudContextTokens: 30_000,
  },
}

test('a text that the person writes is marked until it is the built-in one again', () => {
  const [first] = withAiInstruction(builtIn, entry('default', 'Mine')).entries
  assert.deepEqual([first.text, first.userModified, first.defaultVersion], ['Mine', true, 10])
  assert.deepEqual(withAiInstruction(changed, entry('default')).entries[0], builtIn.entries[0])
  // The built-in set has no xai entries, so nothing matches and the edit is dropped rather than
  // added. A provider needs addProviderOverride first.
  assert.deepEqual(withAiInstruction(builtIn, entry('xai', 'Mine')), builtIn)

  const [suggestion] = builtIn.suggestions
  // Padding and a line break alone are no edit: once cleaned, the label equals the built-in one
  // and stays unmarked.
  const label = ` ${suggestion.label}\n `
  assert.deepEqual(withAiSuggestion(builtIn, { ...suggestion, label }), builtIn)
  const edited = withAiSuggestion(builtIn, { ...suggestion, label: ' Cut \n it ' }).suggestions[0]
  assert.deepEqual(edited, { ...suggestion, label: 'Cut it', userModified: true })
})

test('a provider’s own texts begin as those that it got before', () => {
  const set = addProviderOverride(changed, 'xai')
  assert.deepEqual(aiInstructionScopes(set), ['default', 'xai', 'local'])
  // There are 34 instructions in each scope, and three scopes make 102 entries.
  assert.equal(set.entries.length, 102)
  assert.equal(textOf(set, 'xai'), 'Mine')
  // Strict equality here means the very same object: a scope that already has entries is returned
  // untouched, not copied.
  assert.equal(addProviderOverride(set, 'xai'), set)
  assert.equal(addProviderOverride(set, 'local'), set)
  assert.deepEqual(removeProviderOverride(set, 'xai'), changed)
  // The local scope ships with its own texts, so it cannot be removed.
  assert.equal(removeProviderOverride(set, 'local'), set)
})

test('a reset takes back the texts of one scope and its own numbers', () => {
  const { chatLimits } = builtIn
  const all = resetAiInstructionScope(changed, 'default')
  assert.deepEqual(all, {
    ...changed,
    entries: [builtIn.entries[0], ...changed.entries.slice(1)],
    briefThreshold: 200,
    ownExamples: builtIn.ownExamples,
    chatLimits: { ...changed.chatLimits, cloudReplyTokens: 16_000, cloudContextTokens: 64_000 },
  })
  const local = resetAiInstructionScope(changed, 'local')
  assert.equal(textOf(local, 'default'), 'Mine')
  // The two resets together undo everything in the changed set, since each takes back its own half
  // of the chat limits.
  assert.deepEqual(resetAiInstructionScope(local, 'default'), { ...builtIn, chatLimits })

  const own = addProviderOverride(changed, 'xai')
  const reset = resetAiInstructionScope(own, 'xai')
  // The copied text was "Mine", but a reset goes to the built-in text, not to the person's text
  // for every provider.
  assert.equal(textOf(reset, 'xai'), textOf(builtIn, 'default'))
  // Entries are emptied on both sides to compare only the rest: a cloud provider's scope has no
  // numbers of its own to reset.
  assert.deepEqual({ ...reset, entries: [] }, { ...own, entries: [] })
})

test('a file holds the whole set, and gives it back', () => {
  const text = serializeAiInstructionsFile(changed)
  assert.match(
    text,
    /^\{\n {2}"format": "brindlewick\/ai-instructions\/v1",\n {2}"briefThreshold": 10,/,
  )
  assert.match(text, /\n\}\n$/)
  // The tag belongs to the file and not to the set, so it is taken off before the comparison.
  const { format: _, ...read } = AiInstructionsFileSchema.parse(JSON.parse(text))
  assert.deepEqual(prepareAiInstructionSetForSave(read), changed)
})

// Each row spoils one member of a valid file. Reading stored settings is more lenient: there a
// threshold of 5001 becomes 200 and a long text is cut, while a file with either is refused.
for (const [what, change] of [
  ['another format', { format: 'brindlewick/ai-instructions/v2' }],
  ['an unknown member', { more: 1 }],
  ['a number out of range', { briefThreshold: 5001 }],
  ['too many entries', { entries: Array(239).fill(builtIn.entries[0]) }],
  ['a text that is too long', { entries: [{ ...builtIn.entries[0], text: 'x'.repeat(20_001) }] }],
  [
    'a suggestion of two lines',
    { suggestions: [{ ...builtIn.suggestions[0], instruction: 'a\nb' }] },
  ],
  ['half of the chat limits', { chatLimits: { localReplyTokens: 100 } }],
] as const) {
  test(`a file with ${what} is refused whole`, () => {
    const file = { format: 'brindlewick/ai-instructions/v1', briefThreshold: 0, entries: [] }
    // The plain file must pass first, or the refusal below could have another cause than the
    // change.
    assert.equal(AiInstructionsFileSchema.safeParse(file).success, true)
    assert.equal(AiInstructionsFileSchema.safeParse({ ...file, ...change }).success, false)
  })
}
