import assert from 'node:assert/strict'
import { test } from 'node:test'
import { desktopEntry } from './deepLinks.ts'

test('a path with blanks and signs of the shell stays one argument', () => {
  const entry = desktopEntry('brindlewick', ['/opt/my node', '/home/a$b/100%/"x"'])
  assert.match(entry, /^Exec="\/opt\/my node" "\/home\/a\\\\\$b\/100%%\/\\\\"x\\\\"" %u$/m)
})
