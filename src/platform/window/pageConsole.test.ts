import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ConsoleMessage, reportConsole } from './pageConsole.ts'
import type { Session } from './protocol.ts'

test('a failed request is reported without what it asked for', async () => {
  const listeners = new Map<string, (event: unknown) => void>()
  const session = {
    on: (event: string, listener: (event: unknown) => void) => listeners.set(event, listener),
    async send() {},
  } as unknown as Session
  const reported: ConsoleMessage[] = []
  await reportConsole(session, (message) => reported.push(message))
  const url = 'https://127.0.0.1:40000/api/v1/search?query=my%20secret'
  listeners.get('Log.entryAdded')?.({ entry: { level: 'error', text: 'Failed', url } })
  assert.equal(reported[0].script, 'https://127.0.0.1:40000/api/v1/search')
})
