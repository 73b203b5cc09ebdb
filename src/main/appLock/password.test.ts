// Needs a process of its own: its clock stands still, for everything there.

import assert from 'node:assert/strict'
import { scryptSync } from 'node:crypto'
import { test } from 'node:test'
import { getDb } from '../storage/database.ts'
import { writeSetting } from '../storage/settingRows.ts'
import { getSettings } from '../storage/settings.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { attemptDelayMs, createAttemptLimiter } from './attemptLimiter.ts'
import {
  clearAppLockPassword,
  isAppLockConfigured,
  setAppLockPassword,
  verifyAppLockPasswordLimited,
} from './password.ts'

test('a password is set, checked, replaced and removed', async (t) => {
  openTestLibrary(t)
  assert.equal(await verifyAppLockPasswordLimited(''), false)
  setAppLockPassword('first')
  setAppLockPassword('näxt')
  assert.deepEqual([isAppLockConfigured(), getSettings().appLockEnabled], [true, true])
  assert.equal(await verifyAppLockPasswordLimited('first'), false)
  assert.equal(await verifyAppLockPasswordLimited('näxt'), true)

  assert.throws(() => setAppLockPassword('abc'), {
    message: 'Password must be at least 4 characters.',
  })
  assert.equal(await verifyAppLockPasswordLimited('näxt'), true)
  clearAppLockPassword()
  assert.deepEqual([isAppLockConfigured(), getSettings().appLockEnabled], [false, false])
  assert.equal(await verifyAppLockPasswordLimited('näxt'), false)
})

test('a password opens from any keyboard, and still with its capitals', async (t) => {
  openTestLibrary(t)
  const typed = 'Mật khẩu'
  for (const [set, tried] of [
    [typed.normalize('NFD'), typed],
    [typed, typed.normalize('NFD')],
  ]) {
    setAppLockPassword(set)
    assert.equal(await verifyAppLockPasswordLimited(tried), true)
    assert.equal(await verifyAppLockPasswordLimited(tried.toLowerCase()), false)
  }

  // Stored as it was typed.
  const salt = Buffer.from('salt')
  const hash = scryptSync(typed.normalize('NFD'), salt, 64, { N: 16_384, r: 8, p: 1 })
  writeSetting('internal:appLockSalt', salt.toString('base64'))
  writeSetting('internal:appLockHash', hash.toString('base64'))
  assert.equal(await verifyAppLockPasswordLimited(typed.normalize('NFD')), true)
  assert.equal(await verifyAppLockPasswordLimited(typed), true)
})

test('a password whose hash can’t be stored leaves the old one whole', async (t) => {
  openTestLibrary(t)
  setAppLockPassword('first')
  getDb().exec(`
    CREATE TRIGGER refuse BEFORE INSERT ON settings WHEN new.key = 'internal:appLockHash'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  assert.throws(() => setAppLockPassword('second'), /disk full/)
  assert.equal(await verifyAppLockPasswordLimited('first'), true)
})

test('five failures are free, then each wait doubles up to 30 seconds', () => {
  assert.deepEqual(
    [0, 4, 5, 6, 9, 10, 5000].map(attemptDelayMs),
    [0, 0, 1000, 2000, 16_000, 30_000, 30_000],
  )
})

test('whoever guesses the password soon has to wait', async (t) => {
  openTestLibrary(t)
  setAppLockPassword('first')
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
  for (let guess = 0; guess < 5; guess++) await verifyAppLockPasswordLimited('other')
  let isOpen = false
  const sixth = verifyAppLockPasswordLimited('first').then((valid) => {
    isOpen = valid
  })
  await new Promise(setImmediate)
  assert.equal(isOpen, false)
  t.mock.timers.tick(1000)
  await sixth
  assert.equal(isOpen, true)
})

test('attempts wait their turn, counted from the last failure', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 })
  const settled = () => new Promise(setImmediate)
  const { attempt } = createAttemptLimiter()
  const answers: string[] = []
  const guess = (name: string, right: boolean) =>
    attempt(() => right).then(() => answers.push(name))

  for (const name of ['1', '2', '3', '4', '5', '6']) guess(name, false)
  guess('7', true)
  guess('8', false)
  await settled()
  assert.deepEqual(answers, ['1', '2', '3', '4', '5'])
  t.mock.timers.tick(1000)
  await settled()
  assert.deepEqual(answers.at(-1), '6')
  t.mock.timers.tick(1999)
  await settled()
  assert.deepEqual(answers.at(-1), '6')
  t.mock.timers.tick(1)
  await settled()
  assert.deepEqual(answers.slice(-2), ['7', '8'])
})

test('a check that breaks stops nobody behind it', async () => {
  const { attempt } = createAttemptLimiter()
  const broken = attempt(() => {
    throw new Error('disk')
  })
  const next = attempt(() => true)
  await assert.rejects(broken, /disk/)
  assert.equal(await next, true)
})
