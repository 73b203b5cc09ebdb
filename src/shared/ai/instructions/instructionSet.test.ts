/*
 * Checks how stored settings of any shape become a whole, usable set, and what saving and newer
 * built-in texts do to it. Most cases pass a partial or broken object to normalizeAiInstructionSet
 * and look at what was kept, replaced or filled in. Saving goes through
 * prepareAiInstructionSetForSave, which first works out the change marks from the texts and then
 * normalizes in the same way. The expected numbers follow the shipped texts and limits, so a
 * change to those changes them too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AI_INSTRUCTION_IDS } from './ids.ts'
import {
  type AiInstructionSet,
  aiInstructionScopes,
  defaultAiInstructionSet,
  hasNewerDefault,
  normalizeAiInstructionSet,
  prepareAiInstructionSetForSave,
  resetAiInstruction,
  visibleAiSuggestions,
} from './instructionSet.ts'
import { aiInstructionDefaultFor, clampVersion } from './shippedSets.ts'
import { aiSuggestionDefault, hasNewerSuggestionDefault } from './suggestions.ts'

/**
 * Version 7 is older than the current 10, so a kept entry can be told from a rebuilt one by its
 * version. The loose parameter type lets a case put in values that a real entry could not have.
 */
const edited = (fields: object) => ({
  id: 'base',
  scope: 'default',
  text: 'My rules',
  defaultVersion: 7,
  userModified: true,
  ...fields,
})

const entryOf = (set: AiInstructionSet, id: string, scope = 'default') => {
  const found = set.entries.find((entry) => entry.id === id && entry.scope === scope)
  // Fails at once when the entry is missing, and narrows the type for the callers.
  assert.ok(found)
  return found
}

test('whatever is no set reads as the built-in one', () => {
  const builtIn = defaultAiInstructionSet()
  // 34 instructions, once for every provider and once for the local scope.
  assert.equal(builtIn.entries.length, 68)
  assert.ok(builtIn.entries.every((entry) => entry.defaultVersion === 10 && !entry.userModified))
  for (const stored of [null, undefined, 'text', [], {}, { entries: {}, suggestions: [null, 3] }]) {
    assert.deepEqual(normalizeAiInstructionSet(stored), builtIn)
  }
  assert.deepEqual(prepareAiInstructionSetForSave(null), builtIn)
})

test('one edited entry of a provider brings its whole scope, in the order of the providers', () => {
  const set = normalizeAiInstructionSet({
    entries: [edited({ scope: 'xai' }), edited({ scope: 'openai' }), edited({ scope: 'nobody' })],
  })
  // Stored as xai, then openai, but read in the order of the provider list. The unknown scope is
  // dropped, and local is present without being stored.
  assert.deepEqual(aiInstructionScopes(set), ['default', 'openai', 'xai', 'local'])
  assert.deepEqual(
    set.entries.map((entry) => entry.id),
    Array(4).fill(AI_INSTRUCTION_IDS).flat(),
  )
  assert.equal(set.entries.filter((entry) => entry.userModified).length, 2)
  // Only the base text was stored for openai; its other instructions are filled in from the
  // built-in texts for every provider.
  assert.equal(
    entryOf(set, 'grade', 'openai').text,
    aiInstructionDefaultFor('grade', 'default').text,
  )
})

for (const [what, fields, expected] of [
  ['is kept with its version', {}, { text: 'My rules', defaultVersion: 7, userModified: true }],
  ['never has a version from the future', { defaultVersion: 99 }, { defaultVersion: 10 }],
  ['with a broken version is based on none', { defaultVersion: 2.5 }, { defaultVersion: 0 }],
  ['is cut to its limit', { text: 'x'.repeat(25_000) }, { text: 'x'.repeat(20_000) }],
  ['counts only when marked', { userModified: 1 }, { defaultVersion: 10, userModified: false }],
  ['without a text is the built-in one', { text: 5 }, { userModified: false }],
  ['keeps its built-in group', { target: 'chat', blockType: 'Role' }, { target: 'base' }],
] as const) {
  test(`a stored text that the person changed ${what}`, () => {
    // The second entry has the same id and scope, and the first one wins even when it is unusable:
    // with a mark of 1 or a text of 5 the result is the built-in text, not "second".
    const set = normalizeAiInstructionSet({ entries: [edited(fields), edited({ text: 'second' })] })
    assert.partialDeepStrictEqual(entryOf(set, 'base'), expected)
    // A partial comparison ignores extra members, so the absence of the stored block type needs
    // its own check.
    assert.equal('blockType' in entryOf(set, 'base'), false)
  })
}

for (const [name, stored, expected] of [
  ['briefThreshold', [0, 5000, 5001, 12.5, '300'], [0, 5000, 200, 200, 200]],
  ['localAnswerTokens', [64, 4000, 63, 4001], [64, 4000, 400, 400]],
  ['localTemperature', [0.456, 0, 1, 1.2, Number.NaN, null], [0.46, 0, 1, 0.2, 0.2, 0.2]],
] as const) {
  test(`${name} is in its range or the default`, () => {
    const read = stored.map((value) => normalizeAiInstructionSet({ [name]: value })[name])
    assert.deepEqual(read, expected)
  })
}

test('chat limits that were never changed take the new defaults', () => {
  const read = (chatLimits: object) => normalizeAiInstructionSet({ chatLimits }).chatLimits
  const untouched = { cloudReplyTokens: 16_000, cloudContextTokens: 64_000 }
  // Cloud limits of exactly 4000 and 32,000 are read as never changed and move to 16,000 and
  // 64,000.
  assert.deepEqual(read({ cloudReplyTokens: 4000, cloudContextTokens: 32_000 }), {
    localReplyTokens: 1024,
    ...untouched,
    localSummaryTokens: 512,
  })
  // One token more counts as the person's choice and stays. The local reply limit keeps its 4000,
  // as that number has the special meaning only for the cloud.
  const changed = { cloudReplyTokens: 4001, cloudContextTokens: 32_001, localReplyTokens: 4000 }
  assert.deepEqual(read(changed), { ...changed, localSummaryTokens: 512 })
})

test('own examples are read field by field', () => {
  const { ownExamples } = normalizeAiInstructionSet({
    ownExamples: { enabled: true, count: 6, maxChars: 100 },
  })
  // Only the count of 6 is replaced, by 3; the valid fields beside it survive.
  assert.deepEqual(ownExamples, { enabled: true, count: 3, maxChars: 100 })
})

test('saving decides from the text whether the person changed it', () => {
  const builtIn = aiInstructionDefaultFor('base', 'local').text
  const saved = prepareAiInstructionSetForSave({
    entries: [
      edited({ userModified: false }),
      edited({ scope: 'local', text: builtIn, defaultVersion: 3 }),
      edited({ scope: 'google', text: builtIn, userModified: false }),
      { id: 'unknown', scope: 'default' },
      null,
    ],
  })
  assert.partialDeepStrictEqual(entryOf(saved, 'base'), {
    text: 'My rules',
    defaultVersion: 7,
    userModified: true,
  })
  // The text equals the built-in one, so the given mark is overruled and the entry is rebuilt,
  // which lifts its version from 3 to 10.
  assert.partialDeepStrictEqual(entryOf(saved, 'base', 'local'), {
    defaultVersion: 10,
    userModified: false,
  })
  // This is the built-in text of the local scope, but google is compared with the texts for every
  // provider, so here it counts as a change.
  assert.equal(entryOf(saved, 'base', 'google').userModified, true)
})

test('a suggestion is cleaned, compared and kept even when blank', () => {
  const builtIn = aiSuggestionDefault('suggestion.1')
  const saved = prepareAiInstructionSetForSave({
    suggestions: [
      {
        id: 'suggestion.2',
        label: ' ',
        instruction: `Say\n  why ${'x'.repeat(300)}`,
        defaultVersion: 0,
      },
      { ...builtIn, label: '  Tighten \n this ', userModified: true },
    ],
  })
  // The result follows the built-in order, not the stored one, and suggestion 3 is filled in. The
  // first loses its mark because its cleaned label is the built-in one.
  assert.deepEqual(
    saved.suggestions.map(({ id, userModified, defaultVersion }) => [
      id,
      userModified,
      defaultVersion,
    ]),
    [
      ['suggestion.1', false, 10],
      ['suggestion.2', true, 0],
      ['suggestion.3', false, 10],
    ],
  )
  // The line break and spaces become one space before the cut: "Say why " takes 8 of the 300
  // characters and leaves 292.
  assert.equal(saved.suggestions[1]?.instruction, `Say why ${'x'.repeat(292)}`)
  assert.deepEqual(
    visibleAiSuggestions(saved).map(({ id }) => id),
    ['suggestion.1', 'suggestion.3'],
  )
  assert.deepEqual(saved.suggestions.map(hasNewerSuggestionDefault), [false, true, false])
})

test('a newer built-in text is offered for a changed one only, until it is taken', () => {
  const document = { id: 'markdownDoc', defaultVersion: 9 }
  const set = normalizeAiInstructionSet({ entries: [edited(document), edited({})] })
  const changed = entryOf(set, 'markdownDoc')
  assert.equal(hasNewerDefault(changed), true)
  assert.equal(hasNewerDefault({ ...changed, defaultVersion: 10 }), false)
  assert.equal(hasNewerDefault(resetAiInstruction(changed)), false)
  // This entry is based on version 7, yet nothing is offered: the comparison uses the version in
  // which that one text last changed, not the newest version of the whole set.
  assert.equal(hasNewerDefault(entryOf(set, 'base')), false)
})

test('unusable versions count as 0', () => {
  // The arrow function passes the value alone; handing clampVersion straight to map would give it
  // the index as its scope.
  assert.deepEqual(
    [3, 12, 7.5, -1, '3', undefined].map((value) => clampVersion(value)),
    [3, 10, 0, 0, 0, 0],
  )
  assert.equal(clampVersion(12, 'local'), 10)
})

// Unknown ids in stored data are dropped quietly, but a direct lookup throws, so a misspelt id in
// code shows up at once.
test('an unknown id is a fault of the calling code', () => {
  assert.throws(
    () => aiInstructionDefaultFor('nope', 'default'),
    new Error('Unknown AI instruction: nope'),
  )
  assert.throws(() => aiSuggestionDefault('nope'), new Error('Unknown AI suggestion: nope'))
})
