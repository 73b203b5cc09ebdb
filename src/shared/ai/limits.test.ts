/*
 * Pins down the size limits and token estimates that requests to the models rely on. The expected
 * numbers are worked out from the cost table in limits.ts, so a change there shows up here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultAiInstructionSet } from './instructions/instructionSet.ts'
import { aiAssistTextLimit, estimateTokens, localAnswerTokens } from './limits.ts'

test('only a Markdown document may be long, also when it is evaluated', () => {
  assert.equal(aiAssistTextLimit('markdownDoc'), 100_000)
  assert.equal(aiAssistTextLimit('grade', 'markdownDoc'), 100_000)
  assert.equal(aiAssistTextLimit('privacy', 'dynamicPrompt'), 20_000)
  assert.equal(aiAssistTextLimit('staticPrompt'), 20_000)
})

test('a started token counts whole', () => {
  assert.deepEqual(['', 'a', 'abcd', 'abcde'].map(estimateTokens), [0, 1, 1, 2])
})

// The Russian row has 24 characters, 20 of them Cyrillic at two fourths each: 40 + 4 = 44 fourths,
// or 11 tokens.
for (const [language, text, tokens] of [
  ['English', 'Please keep it “short” – and naïve…', 9],
  ['Japanese', 'はい、わかりました。', 10],
  ['Chinese', '请写得简短一些。', 8],
  ['Korean', '짧게 써 주세요.', 7],
  ['Russian', 'Пиши короче, пожалуйста.', 11],
  ['Arabic', 'اكتب باختصار', 6],
  ['Hindi', 'संक्षेप में', 11],
] as const) {
  test(`what letters cost: ${language}`, () => assert.equal(estimateTokens(text), tokens))
}

test('the answer room grows with a text that is given back whole', () => {
  const text = 'x'.repeat(4000)
  const room = (target: 'block' | 'markdownDoc' | 'grade') =>
    localAnswerTokens(defaultAiInstructionSet(), target, text)
  // 4000 Latin letters make 1000 tokens, added only for the document. Below, 400 Chinese
  // characters make 400 tokens, 300 beyond Latin, hence 700.
  assert.deepEqual([room('block'), room('markdownDoc'), room('grade')], [400, 1400, 400])
  // A block in Chinese costs more to write than one in English.
  assert.equal(localAnswerTokens(defaultAiInstructionSet(), 'block', '短'.repeat(400)), 700)
})
