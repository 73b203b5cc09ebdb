/*
 * Checks how a provider and its models are chosen, listed and acknowledged. The functions under
 * test take what is set up as a callback, so each case states its own usable providers and needs
 * no keys, server or installed model. Expected lists are compared in order, because the first
 * model or provider is the one preselected.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DEFAULT_SETTINGS } from '../settings/defaults.ts'
import {
  type AiProviderId,
  configuredAiProviderChoices,
  defaultAiModels,
  defaultExtraAiModels,
  defaultProviderChoices,
  isValidAiBaseUrl,
  modelToTest,
  needsFirstUseNotice,
  registeredModels,
  resolveDefaultAiProvider,
  startingAiProvider,
  withAcknowledgedProvider,
  withFirstModel,
} from './providers.ts'

const openAiModels = (first: string, ...extras: string[]) => ({
  models: { ...defaultAiModels(), openai: first },
  extraModels: { ...defaultExtraAiModels(), openai: extras },
})

// In the third row the order of AI_PROVIDER_IDS decides, not that of the usable list, so google
// wins over xai.
for (const [saved, usable, expected] of [
  ['anthropic', ['openai', 'anthropic', 'local'], 'anthropic'],
  ['anthropic', ['openai', 'local'], 'local'],
  ['openai', ['xai', 'google'], 'google'],
  ['openai', [], undefined],
] as [AiProviderId, AiProviderId[], AiProviderId | undefined][]) {
  test(`default provider: ${saved} saved, ${usable.join(' and ') || 'none'} usable`, () => {
    assert.equal(
      resolveDefaultAiProvider(saved, (id) => usable.includes(id)),
      expected,
    )
  })
}

test('a control starts with the saved default when no provider is offered', () => {
  assert.equal(startingAiProvider([], 'xai'), 'xai')
  assert.equal(startingAiProvider([{ id: 'google', label: '', models: [] }], 'xai'), 'google')
})

test('the local model comes first among the offered providers, last among the defaults', () => {
  const offered = configuredAiProviderChoices(
    () => true,
    (id) => [`${id}-model`],
    (id) => (id === 'local' ? { 'local-model': 'Small one' } : undefined),
  )
  assert.deepEqual(
    offered.map((choice) => choice.id),
    ['local', 'openai', 'anthropic', 'google', 'xai', 'openai-compatible'],
  )
  assert.deepEqual(offered[0]?.modelLabels, { 'local-model': 'Small one' })
  // The strict comparison also proves that modelLabels is left out when there are no labels; a key
  // holding undefined would fail.
  assert.deepEqual(offered[1], { id: 'openai', label: 'OpenAI', models: ['openai-model'] })

  const keyed = ['openai', 'anthropic', 'google', 'xai', 'openai-compatible']
  assert.deepEqual(defaultProviderChoices(false, 'openai'), keyed)
  assert.deepEqual(defaultProviderChoices(false, 'local'), [...keyed, 'local'])
})

test('the registered models are trimmed and named once, the chosen one first', () => {
  // Trimming comes before the duplicates are removed, so " a " and "a" count as one. Case is kept,
  // so "A" is another model.
  assert.deepEqual(registeredModels(openAiModels(' a ', 'b', 'a', ' ', 'A'), 'openai'), [
    'a',
    'b',
    'A',
  ])
  const ai = openAiModels('')
  ai.models.local = 'installed'
  assert.deepEqual(registeredModels(ai, 'local'), [])
})

// A listed model swaps places with the first: choosing c puts a where c was. An unknown one, d,
// pushes a to the front of the extras.
for (const [model, extras] of [
  ['a', ['b', 'c']],
  ['b', ['a', 'c']],
  ['c', ['b', 'a']],
  ['d', ['a', 'b', 'c']],
] as const) {
  test(`making ${model} the first of the models a, b, c`, () => {
    const lists = withFirstModel(openAiModels('a', 'b', 'c'), 'openai', model)
    assert.deepEqual(lists, openAiModels(model, ...extras))
  })
}

test('the first model of an empty list leaves no extra one behind', () => {
  assert.deepEqual(withFirstModel(openAiModels(''), 'openai', 'a'), openAiModels('a'))
})

// "localhost:11434" does parse, but with "localhost:" as its protocol, so the protocol check turns
// it down.
for (const [address, valid] of [
  ['http://192.168.1.5:11434/v1', true],
  ['https://models.example', true],
  ['localhost:11434', false],
  ['ftp://models.example', false],
  ['http://', false],
  ['', false],
] as const) {
  test(`server address ${JSON.stringify(address)}`, () => {
    assert.equal(isValidAiBaseUrl(address), valid)
  })
}

test('a connection test names the selected row when there is something in it', () => {
  const drafts = [' a ', ' ']
  // A blank row trims to an empty string, and rows 2 and -1 don't exist; all of them end as
  // undefined.
  assert.deepEqual(
    [0, 1, 2, -1, undefined].map((selected) => modelToTest(drafts, selected)),
    ['a', undefined, undefined, undefined, undefined],
  )
})

test('a question counts for the provider that it named, and anew where the local model is missing', () => {
  const usable = (...ids: AiProviderId[]) => {
    return (id: AiProviderId) => ids.includes(id)
  }
  const own = { ...DEFAULT_SETTINGS.ai, defaultProvider: 'openai-compatible' as const }
  // The default is usable here, so the answer is stored under chosen alone.
  const asked = withAcknowledgedProvider(own, 'openai-compatible', usable('openai-compatible'))
  assert.equal(needsFirstUseNotice('openai-compatible', asked, usable('openai-compatible')), false)
  assert.equal(needsFirstUseNotice('openai', asked, usable('openai')), true)

  const local = { ...asked, defaultProvider: 'local' as const }
  assert.equal(needsFirstUseNotice('local', local, usable('local')), false)
  // While the local model is usable, the chosen list counts, and that one already holds this
  // provider.
  assert.equal(needsFirstUseNotice('openai-compatible', local, usable('local')), false)
  const without = usable('openai-compatible')
  // Now the chosen local model is missing, so insteadOfLocal is consulted, which the earlier
  // answer didn't fill. Answering again adds the provider there.
  assert.equal(needsFirstUseNotice('openai-compatible', local, without), true)
  const again = withAcknowledgedProvider(local, 'openai-compatible', without)
  assert.equal(needsFirstUseNotice('openai-compatible', again, without), false)
})
