/*
 * Checks the profile and the record of the person's keys through the exported functions, on a test
 * library that every test opens for itself. The hooks live in module state that outlasts a test,
 * so a test that sets one puts null back afterwards. The last test depends on this: it needs a
 * state in which no setup is installed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  confirmRecoveryKit,
  ensureIdentity,
  getIdentityStatus,
  getProfile,
  markIdentityKnown,
  updateProfile,
} from './identity.ts'
import { setDeviceNameListener, setIdentitySetup } from './syncHooks.ts'
import { openTestLibrary } from './testLibrary.ts'

test('names are trimmed and cut, and an empty one goes back to the default', (t) => {
  openTestLibrary(t)
  const before = getProfile()
  assert.deepEqual([before.isDefault, before.deviceNameIsDefault], [true, true])

  const ana = updateProfile({ displayName: ' Ana ' })
  assert.deepEqual(
    [ana.displayName, ana.isDefault, ana.deviceName],
    ['Ana', false, 'Ana’s computer'],
  )
  assert.equal(updateProfile({ displayName: 'x'.repeat(90) }).displayName.length, 80)
  // A blank name is stored as null, so the computer's name that is built from it returns to its
  // default too.
  assert.deepEqual(updateProfile({ displayName: '  ' }), before)
})

test('the listener hears of the computer’s name only when it changes', (t) => {
  openTestLibrary(t)
  let heard = 0
  setDeviceNameListener(() => heard++)
  t.after(() => setDeviceNameListener(null))
  const names = ['', 'Desk', 'Desk ', '']
  assert.deepEqual(
    names.map((deviceName) => {
      // Each patch is compared with the stored name: '' stays null, 'Desk' is new, 'Desk ' trims
      // to the same, and '' goes back to null. The display name changes in the first round without
      // a call.
      updateProfile({ deviceName, displayName: 'Ana' })
      return heard
    }),
    [0, 1, 1, 2],
  )
})

test('keys are made once, and their kit stays unconfirmed until the person says so', (t) => {
  openTestLibrary(t)
  const made: string[] = []
  setIdentitySetup({ create: (need) => made.push(need), hasPerson: () => true })
  t.after(() => setIdentitySetup(null))
  ensureIdentity('backups')
  ensureIdentity('app-lock')
  // Keys are already recorded, so this must neither replace the first need nor confirm the kit.
  markIdentityKnown('team-library')
  const { exists, firstNeed, needsKitConfirmation } = getIdentityStatus()
  assert.deepEqual(
    [made, exists, firstNeed, needsKitConfirmation],
    [['backups'], true, 'backups', true],
  )
  assert.equal(confirmRecoveryKit().needsKitConfirmation, false)
})

test('no identity is recorded while nothing can make its keys', (t) => {
  openTestLibrary(t)
  ensureIdentity('team-library')
  assert.deepEqual(getIdentityStatus(), {
    exists: false,
    createdAt: null,
    firstNeed: null,
    needsKitConfirmation: false,
  })
  markIdentityKnown('team-library')
  assert.deepEqual(
    [getIdentityStatus().exists, getIdentityStatus().needsKitConfirmation],
    [true, false],
  )
})
