import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import type { ChatStreamEvent } from '../../shared/chat/events.ts'
import { TimeoutHold } from '../ai/timeouts.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import {
  answerApproval,
  approveChange,
  forgetAllChatApprovals,
  forgetChatApprovals,
} from './approvals.ts'
import { createChat } from './chats.ts'

/** Asks for a change, and gives what became of it so far: a card that waits, or the answer. */
async function ask(chatId: string) {
  const cards: string[] = []
  const result: { card?: string; allowed?: boolean } = {}
  const listener = {
    streamed: true,
    gone: new AbortController().signal,
    send: (event: ChatStreamEvent) =>
      void (event.type === 'approval' && cards.push(event.approvalId)),
  }
  const describe = async () => ({ action: 'Delete everything', changes: [] })
  const change = { callId: 'c', name: 'delete_folder', describe }
  void approveChange(chatId, change, listener, new TimeoutHold()).then((allowed) => {
    result.allowed = allowed
  })
  await setImmediate()
  if (cards[0]) result.card = cards[0]
  return result
}

test('a yes to every change counts in its chat alone, and ends with it', async (t) => {
  openTestLibrary(t)
  t.after(forgetAllChatApprovals)
  const [chat, otherChat] = [newChat(), newChat()]
  const [mine, alsoMine, other] = [await ask(chat), await ask(chat), await ask(otherChat)]
  assert.equal(answerApproval(chat, mine.card!, 'allowChat'), true)
  await setImmediate()
  assert.deepEqual([mine.allowed, alsoMine.allowed, other.allowed], [true, true, undefined])
  assert.deepEqual(await ask(chat), { allowed: true })

  forgetChatApprovals(otherChat)
  await setImmediate()
  assert.equal(other.allowed, false)
  for (const forget of [() => forgetChatApprovals(chat), forgetAllChatApprovals]) {
    forget()
    const again = await ask(chat)
    assert.ok(again.card, 'it asks again')
    answerApproval(chat, again.card, 'allowChat')
  }
})

const newChat = () => createChat('openai', 'test', null).id
