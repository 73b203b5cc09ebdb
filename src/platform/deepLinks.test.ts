import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { desktopEntry, registerScheme } from './deepLinks.ts'

test('a path with blanks and signs of the shell stays one argument', () => {
  const entry = desktopEntry('brindlewick', ['/opt/my node', '/home/a$b/100%/"x"'])
  assert.match(entry, /^Exec="\/opt\/my node" "\/home\/a\\\\\$b\/100%%\/\\\\"x\\\\"" %u$/m)
})

test('links that the system didn’t take are offered to it again', {
  skip: process.platform !== 'linux',
}, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'links-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const register = () =>
    registerScheme('x-test', ['/opt/app'], { PATH: folder, XDG_DATA_HOME: folder })
  await assert.rejects(register(), /xdg-mime/)
  const taken = join(folder, 'taken')
  writeFileSync(join(folder, 'xdg-mime'), `#!/bin/sh\necho "$@" >> ${taken}\n`, { mode: 0o700 })
  await register()
  await register()
  assert.equal(
    readFileSync(taken, 'utf8'),
    'default x-test-links.desktop x-scheme-handler/x-test\n',
  )
})
