import assert from 'node:assert/strict'
import { test } from 'node:test'
import { connectScript } from './bridgeHost.ts'
import type { Session } from './protocol.ts'

test('only the main frame of our own page is heard and told of events', async () => {
  const listeners = new Map<string, (event: unknown) => unknown>()
  const sent: unknown[] = []
  const session = {
    on: (event: string, listener: (event: unknown) => unknown) => listeners.set(event, listener),
    async send(method: string, params: unknown) {
      if (method === 'Runtime.evaluate') sent.push(params)
    },
  } as unknown as Session
  const ours = 'isolated-app://ours'
  const asked: unknown[] = []
  const { push } = connectScript({
    session,
    frameId: 'main',
    origin: ours,
    script: '',
    answer: async (channel) => asked.push(channel),
  })
  // The numbers of contexts begin anew in each process of the browser.
  const visit = (origin: string, frameId: string, id = 1) =>
    listeners.get('Runtime.executionContextCreated')?.({
      context: { id, name: '', origin, auxData: { isDefault: true, frameId } },
    })
  const ask = (channel: string, executionContextId = 1) =>
    listeners.get('Runtime.bindingCalled')?.({
      name: 'brindleWickSend',
      payload: JSON.stringify({ channel, args: [] }),
      executionContextId,
    })

  visit(ours, 'main')
  visit(ours, 'inner', 2)
  await ask('page')
  await ask('frame in the page', 2)
  push('told')
  assert.equal(sent.length, 1)

  visit('https://elsewhere.example', 'main')
  await ask('page elsewhere')
  push('not told')
  assert.deepEqual(asked, ['page'])
  assert.equal(sent.length, 1)
})
