/*
 * Runs `connectScript` against a made-up session, with no browser. The tests play the browser's
 * part by calling the listeners it registered: first a context is announced, then a message comes
 * from it. What would be evaluated in the page is collected, so replies and pushed events can be
 * counted and read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { AppError } from '../../shared/errors.ts'
import { connectScript } from './bridgeHost.ts'
import type { Session } from './protocol.ts'

const OURS = 'isolated-app://ours'

function connect(answer: (channel: string) => Promise<unknown>) {
  const listeners = new Map<string, (event: unknown) => unknown>()
  const sent: unknown[] = []
  const session = {
    on: (event: string, listener: (event: unknown) => unknown) => listeners.set(event, listener),
    // The calls that set up the connection are left out, so `sent` holds only what is meant for
    // the page.
    async send(method: string, params: unknown) {
      if (method === 'Runtime.evaluate') sent.push(params)
    },
  } as unknown as Session
  const { push } = connectScript({ session, frameId: 'main', origin: OURS, script: '', answer })
  // The numbers of contexts begin anew in each process of the browser.
  const visit = (origin: string, frameId: string, id = 1) =>
    listeners.get('Runtime.executionContextCreated')?.({
      context: { id, name: '', origin, auxData: { isDefault: true, frameId } },
    })
  // Returns the listener's promise, so awaiting it waits for the answer too. Without an id no
  // reply is sent.
  const ask = (channel: string, executionContextId = 1, id?: number) =>
    listeners.get('Runtime.bindingCalled')?.({
      name: 'brindleWickSend',
      payload: JSON.stringify({ id, channel, args: [] }),
      executionContextId,
    })
  return { push, visit, ask, sent }
}

test('only the main frame of our own page is heard and told of events', async () => {
  const asked: string[] = []
  const { push, visit, ask, sent } = connect(async (channel) => asked.push(channel))
  visit(OURS, 'main')
  visit(OURS, 'inner', 2)
  await ask('page')
  await ask('frame in the page', 2)
  push('told')
  assert.equal(sent.length, 1)

  // This page gets context number 1 again, as ours had, so only its origin can tell the two apart.
  visit('https://elsewhere.example', 'main')
  await ask('page elsewhere')
  push('not told')
  assert.deepEqual(asked, ['page'])
  assert.equal(sent.length, 1)
})

test('the page knows which failures are told in words for the person', async () => {
  const { visit, ask, sent } = connect(async (channel) => {
    throw channel === 'told' ? new AppError(500, 'Install it.') : new Error('x is not a function')
  })
  visit(OURS, 'main')
  // The ids are 0 and 1; 0 is a real id and must get its reply as well.
  for (const [id, channel] of ['told', 'bug'].entries()) await ask(channel, 1, id)
  // The message was stringified twice on its way and is once more here; dropping the backslashes
  // makes it readable for the patterns.
  const [told, bug] = sent.map((params) => JSON.stringify(params).replaceAll('\\', ''))
  assert.match(told!, /"failure":"Install it\.","isForPerson":true/)
  assert.match(bug!, /"isForPerson":false/)
})
