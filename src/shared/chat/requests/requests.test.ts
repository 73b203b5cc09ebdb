/*
 * Checks how a chat is cut down to what a model can read: stored messages become alternating
 * turns, the oldest turns are left out or folded into a summary, and tool results are shortened.
 * Most sizes are built from a text of known token count, so that limits can be tested to the
 * token. The tests share one default instruction set, which supplies the limits and the wording.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultAiInstructionSet } from '../../ai/instructions/instructionSet.ts'
import type { ChatToolCall } from '../chats.ts'
import { localToolResult, trimChatList } from '../tools/results.ts'
import type { ChatTurn } from '../turns.ts'
import { fitChatRequest } from './fitChatRequest.ts'
import { mergeChatSummary, planChatSummary, summaryReplyText } from './summary.ts'
import { chatTurnsWithSources, messagesAfterSummary, type SentMessage } from './turns.ts'

const set = defaultAiInstructionSet()
/**
 * Four characters are estimated as one token, so each repeat adds exactly one.
 */
const words = (tokens: number) => 'four'.repeat(tokens)

/** The person and the model in turns, each of so many tokens. */
function conversation(...sizes: number[]): ChatTurn[] {
  return sizes.map((size, index) => ({
    role: index % 2 === 0 ? 'user' : 'assistant',
    content: words(size),
  }))
}

test('turns alternate, and a failed reply counts only by what it did', () => {
  const call: ChatToolCall = {
    name: 'search',
    label: 'Searched',
    ok: true,
    error: null,
    item: null,
  }
  const messages: SentMessage[] = [
    { id: '1', role: 'user', content: 'One', status: 'complete' },
    { id: '2', role: 'assistant', content: 'Half', status: 'failed' },
    { id: '3', role: 'user', content: 'Two', status: 'complete' },
    { id: '4', role: 'assistant', content: 'Half', status: 'failed', toolCalls: [call] },
    { role: 'user', content: 'Three', status: 'complete' },
  ]
  // Without its failed reply, One and Two stand side by side, so they merge and carry the later
  // id. The last message has no id, and its turn must lack the key altogether: the strict
  // comparison tells a missing key from an undefined one.
  assert.deepEqual(chatTurnsWithSources(messages), [
    { role: 'user', content: 'One\n\nTwo', lastMessageId: '3' },
    { role: 'assistant', content: '[Done in Brindlewick: Searched]', lastMessageId: '4' },
    { role: 'user', content: 'Three' },
  ])
  assert.equal(messagesAfterSummary(messages, '3').messages.length, 2)
  assert.deepEqual(messagesAfterSummary(messages, 'gone'), { messages, covered: false })
})

test('the oldest turns are left out until the rest fits, which begins with the person', () => {
  const empty = fitChatRequest(set, 'local', conversation(1), { contextTokens: 100_000 })
  const system = Math.ceil((empty?.system.length ?? 0) / 4)
  // Adds up what fitChatRequest() subtracts, so that the room left for turns is exactly this
  // number.
  const roomFor = (tokens: number) => ({
    contextTokens: system + set.chatLimits.localReplyTokens + tokens,
  })
  const turns = conversation(100, 100, 100, 100, 100)
  // At 499 the turns, 500 in all, are one token over: the first goes, and the reply after it too,
  // since the rest must not begin with an assistant turn. That leaves 300, so 299 costs another
  // pair. At 99 even the last turn is too big.
  for (const [room, omitted] of [
    [500, 0],
    [499, 2],
    [300, 2],
    [299, 4],
    [100, 4],
    [99, null],
  ] as const) {
    const fitted = fitChatRequest(set, 'local', turns, roomFor(room))
    assert.equal(fitted?.omittedMessages ?? null, omitted, `room for ${room}`)
  }
  const cloud = fitChatRequest(set, 'openai', turns, roomFor(99))
  // A cloud provider's limit comes from the instruction set, so contextTokens has no say.
  assert.equal(cloud?.omittedMessages, 0)
  const extras = { tools: true, skill: ' Be brief. ', summary: ' ' }
  assert.match(
    fitChatRequest(set, 'openai', turns, extras)?.system ?? '',
    /\n\nFollow these instructions in this chat:\nBe brief\.$/,
  )
})

test('a long chat with the local model is folded into a summary of its beginning', () => {
  const options = { contextTokens: 8192 }
  assert.equal(planChatSummary(set, conversation(100, 100, 100), options), null)
  const turns = conversation(1500, 1500, 1500, 1500, 1500, 1500, 100)
  const plan = planChatSummary(set, turns, options)
  assert.ok(plan && turns[plan.folded].role === 'user')
  assert.match(plan.request.user, /^Person: four.*\n\nAssistant: (four){100} …/)
  assert.match(plan.request.system, /380/)
  // The model has to read what it folds.
  const long = planChatSummary(set, conversation(5000, 100, 5000, 100, 100), options)
  // Folding both long messages would mean reading over 10,000 tokens with a context of 8192, so
  // only the first pair is folded.
  assert.equal(long?.folded, 2)
  assert.equal(planChatSummary(set, conversation(9000, 100, 100), options), null)

  assert.deepEqual(mergeChatSummary(set, null, ` ${words(600)} `), { text: words(600) })
  assert.deepEqual(mergeChatSummary(set, 'Old', 'New'), { text: 'Old\n\nNew' })
  // Too long together, the two come back as a request to condense them instead of a text.
  const { condense } = mergeChatSummary(set, 'Old', words(600)) as { condense: { user: string } }
  assert.match(condense.user, /\nOld\n\nfour/)
})

test('a summary keeps what long replies changed', () => {
  const note = `\n\n[Done in Brindlewick: ${'x'.repeat(200)}]`
  const short = 'a'.repeat(350) + note
  // With its note this is 575 characters, more than the 400 that a cut reply keeps of its own
  // text, yet it stays whole.
  assert.equal(summaryReplyText(short), short)
  assert.equal(summaryReplyText('a'.repeat(800) + note), `${'a'.repeat(400)} …${note}`)
})

test('models get lists without texts, and the local one short results', () => {
  const block = { content: 'Long', id: 'b', folderId: null, name: 'N' }
  assert.deepEqual(trimChatList('/blocks', [block, null]), [
    { id: 'b', name: 'N', folderId: null },
    null,
  ])
  assert.deepEqual(trimChatList('/blocks?ids=b', [block]), [block])

  assert.equal(localToolResult('get_block', {}, '{\n  "a": 1\n}'), '{"a":1}')
  const cut = localToolResult('get_markdown', {}, '😀'.repeat(4000))
  // An emoji is two UTF-16 units, and the cut must not leave half of one before the line break.
  assert.match(cut, /^(?:😀){3000}\n\[Cut short/u)
  assert.match(
    localToolResult('search', { query: ' zebra ' }, '{"total": 0}'),
    /^\{"total":0\}\n\[Nothing matched "zebra"\./,
  )
  assert.equal(localToolResult('search', { query: ' ' }, '{"total": 0}'), '{"total":0}')
})
