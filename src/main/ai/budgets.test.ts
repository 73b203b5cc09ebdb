/*
 * Compares the budgets for ordinary and extreme sizes with figures worked out by hand. The table
 * calls the budget functions while the module loads; the tests only compare the results.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultAiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import {
  type AiBudget,
  assistBudgetFor,
  chatBudget,
  chatSummaryBudget,
  localAssistBudget,
} from './budgets.ts'

const set = defaultAiInstructionSet()
/**
 * Sets both limits alike, so a row's figure holds whichever provider it asks for.
 */
const withReply = (tokens: number) => ({
  ...set,
  chatLimits: { ...set.chatLimits, localReplyTokens: tokens, cloudReplyTokens: tokens },
})

// A document of 10,000 characters gets 5000 + 2000 tokens and 60 + 50 seconds. At 100,000 the time
// would be 560 seconds, so the cap of 300 applies. A local reply of 6000 tokens would take 660 and
// is capped at 600.
for (const [what, budget, expected] of [
  ['a cloud rewrite', assistBudgetFor('block', 15_000), { maxTokens: 4000 }],
  ['an empty document', assistBudgetFor('markdownDoc', 0), { maxTokens: 4000, timeoutMs: 60_000 }],
  [
    'a document of one character',
    assistBudgetFor('markdownDoc', 1),
    { maxTokens: 4000, timeoutMs: 61_000 },
  ],
  ['a document', assistBudgetFor('markdownDoc', 10_000), { maxTokens: 7000, timeoutMs: 110_000 }],
  [
    'the longest document',
    assistBudgetFor('markdownDoc', 100_000),
    { maxTokens: 52_000, timeoutMs: 300_000 },
  ],
  ['a grade', assistBudgetFor('grade', 20_000), { maxTokens: 4000 }],
  [
    'a grade of a long text',
    assistBudgetFor('grade', 20_001),
    { maxTokens: 4000, timeoutMs: 161_000 },
  ],
  [
    'a local rewrite of a block',
    localAssistBudget(set, 'block', 'x'.repeat(4000)),
    { maxTokens: 400, temperature: 0.2, timeoutMs: 100_000 },
  ],
  [
    'a local rewrite of a prompt',
    localAssistBudget(set, 'staticPrompt', 'x'.repeat(4000)),
    { maxTokens: 1400, temperature: 0.2, timeoutMs: 200_000 },
  ],
  [
    'a local chat reply',
    chatBudget(withReply(4000), 'local'),
    { maxTokens: 4000, temperature: 0.2, timeoutMs: 460_000 },
  ],
  ['a long local chat reply', chatBudget(withReply(6000), 'local'), { timeoutMs: 600_000 }],
  [
    'a cloud chat reply',
    chatBudget(withReply(4000), 'openai'),
    { maxTokens: 4000, timeoutMs: 300_000 },
  ],
  [
    'a chat summary',
    chatSummaryBudget(set),
    { maxTokens: 512, temperature: 0.2, timeoutMs: 112_000 },
  ],
] as [string, AiBudget, Partial<AiBudget>][]) {
  test(`the budget of ${what}`, () => {
    // Only the keys that a row lists are compared.
    assert.partialDeepStrictEqual(budget, expected)
    // What isn't set is left out, and the request's own defaults hold.
    assert.ok(Object.values(budget).every((value) => value !== undefined))
    // The row's name decides whether a temperature is expected, so a new row for the local model
    // needs "local" or "summary" in it.
    assert.equal('temperature' in budget, what.includes('local') || what.includes('summary'))
  })
}
