// Needs a process of its own: there is one log in each.

import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { diagnosticsLog, installDiagnosticsLog } from '../log/log.ts'
import { accessLabel, flushAccessSummary, noteAccess, noteAuthFailure } from './accessLog.ts'

const FIVE_MINUTES = 300_000

test('one line when an app is first seen, then a summary every five minutes', (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'brindlewick-access-'))
  t.after(() => rmSync(dir, { recursive: true }))
  installDiagnosticsLog({ dir, redaction: () => ({}) })
  const written = () => {
    const [file] = diagnosticsLog()?.files() ?? []
    const lines = file?.text.trimEnd().split('\n') ?? []
    return lines.map((line) => line.replace(/^\S+\s+/, '').replace(/\s{2,}/g, ' '))
  }

  t.mock.timers.enable({ apis: ['setTimeout'] })
  noteAccess('extension', undefined, 'allowed')
  t.mock.timers.tick(FIVE_MINUTES - 1)
  noteAccess('mcp', 'Cursor', 'allowed')
  noteAccess('extension', undefined, 'allowed')
  const announced = ['INFO api Chrome extension connected', 'INFO api AI app "Cursor" connected']
  assert.deepEqual(written(), announced)
  t.mock.timers.tick(1)
  const first =
    'INFO api Connected apps, last few minutes: Chrome extension: 2 allowed, 0 refused; AI app "Cursor": 1 allowed, 0 refused'
  assert.deepEqual(written(), [...announced, first])

  noteAuthFailure()
  noteAuthFailure()
  flushAccessSummary()
  flushAccessSummary()
  noteAccess('mcp', 'Cursor', 'refused')
  t.mock.timers.tick(FIVE_MINUTES)
  assert.deepEqual(written().slice(3), [
    'WARN api Connected apps, last few minutes: 2 requests with a missing or wrong key',
    'WARN api Connected apps, last few minutes: AI app "Cursor": 0 allowed, 1 refused',
  ])
})

for (const [name, expected] of [
  [undefined, 'AI app (no name given)'],
  ['"\n<>"', 'AI app (no name given)'],
  [' Агент_2.0 "x"\r\nINFO ', 'AI app "Агент_2.0 xINFO"'],
  ['a'.repeat(60), `AI app "${'a'.repeat(40)}"`],
] as const) {
  test(`accessLabel: ${JSON.stringify(name)}`, () =>
    assert.equal(accessLabel('mcp', name), expected))
}
