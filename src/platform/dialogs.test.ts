import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { systemDialogs } from './dialogs.ts'

const skip = process.platform !== 'linux' // the others have programs of their own for it

test('a dialog closes with the application', { skip }, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
  t.after(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'zenity'), '#!/bin/sh\nexec sleep 1000\n', { mode: 0o700 })
  const env = { ...process.env, DISPLAY: ':0', PATH: `${folder}:${process.env.PATH}` }
  const before = new Set(process.listeners('exit'))
  const chosen = systemDialogs(env).chooseFolder({ title: 'Where?' })
  const [close] = process.listeners('exit').filter((listener) => !before.has(listener))
  close?.(0)
  assert.equal(await chosen, null)
})
