/*
 * Replaces zenity and kdialog with shell scripts, so no window opens and the exit codes can be
 * chosen. The scripts lie in a temporary folder at the head of PATH. The tests then check whether
 * chooseFolder answers a path, null or an error.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { systemDialogs } from './dialogs.ts'

const skip = process.platform !== 'linux' // the others have programs of their own for it

/** Dialogs of a system whose programs do what these lines say. */
function dialogsOf(t: TestContext, programs: Record<'zenity' | 'kdialog', string>) {
  const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
  t.after(() => rmSync(folder, { recursive: true }))
  for (const [name, does] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${does}\n`, { mode: 0o700 })
  }
  // An inherited LC_ALL of C.UTF-8 would let the third case below succeed without its retry.
  const { LC_ALL: _language, ...env } = process.env
  return systemDialogs({ ...env, DISPLAY: ':0', PATH: `${folder}:${process.env.PATH}` })
}

test('a dialog that can’t start says so, and one that is cancelled nothing', {
  skip,
}, async (t) => {
  const fails = 'echo "No such language" >&2; exit 255'
  // Exit code 1 ends the search as cancelled, while 255 leads on to the next attempt.
  for (const [zenity, kdialog, expected] of [
    ['echo /chosen', fails, '/chosen'],
    ['exit 1', fails, null],
    [`[ "$LC_ALL" = C.UTF-8 ] || exit 255; echo /chosen`, fails, '/chosen'],
    [fails, 'echo /other', '/other'],
  ] as const) {
    const chosen = await dialogsOf(t, { zenity, kdialog }).chooseFolder({ title: 'Where?' })
    assert.equal(chosen, expected, zenity)
  }
  const { chooseFolder } = dialogsOf(t, { zenity: fails, kdialog: fails })
  await assert.rejects(chooseFolder({ title: 'Where?' }), {
    message: 'The system’s dialog could not be shown. No such language',
  })
})

test('a dialog closes with the application', { skip }, async (t) => {
  // Through exec the kill reaches sleep itself, not a shell that could leave it running with the
  // output open.
  const dialogs = dialogsOf(t, { zenity: 'exec sleep 1000', kdialog: 'exit 255' })
  const before = new Set(process.listeners('exit'))
  const chosen = dialogs.chooseFolder({ title: 'Where?' })
  // Calling the new listener alone spares a real exit. The killed program has no exit code, which
  // run turns into 1, so kdialog isn't tried.
  const [close] = process.listeners('exit').filter((listener) => !before.has(listener))
  close?.(0)
  assert.equal(await chosen, null)
})
