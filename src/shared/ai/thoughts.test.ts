import assert from 'node:assert/strict'
import { test } from 'node:test'
import { afterThoughts } from './thoughts.ts'

for (const [what, said, answer, expected] of [
  ['that begins with some', 'Shorten it', 'They want less.\n</think>\n\nDo it.', 'Do it.'],
  [
    'that begins twice with some',
    'Shorten it',
    'Less.</think>\n<think>So.</think>Do it.',
    'Do it.',
  ],
  ['to whoever asks about their end', 'What is </think>?', 'With </think>, it ends.', null],
  ['that names both tags', 'What is it?', 'It thinks within <think> and </think>.', null],
] as const) {
  test(`thoughts in an answer ${what}`, () => {
    const found = afterThoughts(answer, { provider: 'openai-compatible', said })
    assert.equal(found, expected ?? answer)
  })
}
