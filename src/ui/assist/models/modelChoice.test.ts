import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AiProviderChoice } from '../../../shared/ai/providers.ts'
import { effectiveModel, evaluationStart } from './modelChoice.ts'

const offered = [
  { id: 'openai', models: ['large', 'small'] },
  { id: 'local', models: ['qwen'] },
] as unknown as AiProviderChoice[]

test('a choice that is gone gives way to the nearest that is offered', () => {
  const cases = [
    {
      chosen: { provider: 'openai', model: 'small' },
      used: { provider: 'openai', model: 'small' },
    },
    { chosen: { provider: 'openai', model: 'gone' }, used: { provider: 'openai', model: 'large' } },
    { chosen: { provider: 'xai', model: 'small' }, used: { provider: 'local', model: 'qwen' } },
  ] as const
  for (const { chosen, used } of cases) {
    assert.deepEqual(effectiveModel(chosen, offered, 'local'), used)
  }
})

test('a privacy check starts on this computer, wherever a local model is ready', () => {
  assert.equal(evaluationStart('privacy', offered, 'openai'), 'local')
  assert.equal(evaluationStart('grade', offered, 'openai'), 'openai')
  assert.equal(evaluationStart('privacy', offered.slice(0, 1), 'openai'), 'openai')
})
