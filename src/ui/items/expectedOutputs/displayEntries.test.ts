import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  formatAttachmentSize,
  formatHeldSaveFailureMessage,
  holdExpectedOutput,
  saveHeldExpectedOutputs,
} from './displayEntries.ts'

for (const [bytes, text] of [
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1280, '1.3 KB'],
  [1_048_575, '1024.0 KB'],
  [26_214_400, '25.0 MB'],
] as const) {
  test(`${bytes} bytes read ${text}`, () => assert.equal(formatAttachmentSize(bytes), text))
}

test('held results are saved oldest first, also past one that fails', async () => {
  const [a, b, c] = ['A', 'B', 'C'].map((content) =>
    holdExpectedOutput({ content, aiTool: 'Tool', aiModel: 'Model', file: null }),
  )
  const tried: string[] = []
  const failed = await saveHeldExpectedOutputs([c!, b!, a!], async ({ content }) => {
    tried.push(content)
    if (content === 'B') throw new Error('refused')
  })
  assert.deepEqual(tried, ['A', 'B', 'C'])
  assert.equal(
    formatHeldSaveFailureMessage(failed, 'block'),
    "Saved. 1 expected output couldn't be saved — add it again from the saved block.",
  )
})
