/*
 * Sets, checks, changes and removes the password of the app lock. The three routes that alter it
 * await requireCurrentPassword before they touch what is stored, and answer with the settings as
 * they are afterwards. Verifying alters no password and says only whether the given one is right.
 */
import {
  AppLockChangePasswordSchema,
  AppLockEnableSchema,
  AppLockOptionalPasswordSchema,
  AppLockPasswordSchema,
} from '../../../shared/schemas/appLock.ts'
import {
  clearAppLockPassword,
  isAppLockConfigured,
  setAppLockPassword,
  verifyAppLockPasswordLimited,
} from '../../appLock/password.ts'
import { getDb } from '../../storage/database.ts'
import { ensureIdentity } from '../../storage/identity.ts'
import { getSettings } from '../../storage/settings.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { HttpError } from '../errors.ts'
import { route } from '../route.ts'

export const appLockRoutes = [
  route('POST', '/app-lock/enable', { body: AppLockEnableSchema }, async ({ body }) => {
    // Enabling a lock that is already on would replace its password, so it needs the current one
    // too.
    await requireCurrentPassword(body.currentPassword)
    setAppLockPassword(body.password)
    withTransaction(getDb(), () => ensureIdentity('app-lock'))
    return getSettings()
  }),
  route('POST', '/app-lock/verify', { body: AppLockPasswordSchema }, async ({ body }) => ({
    valid: await verifyAppLockPasswordLimited(body.password),
  })),
  route('POST', '/app-lock/change', { body: AppLockChangePasswordSchema }, async ({ body }) => {
    await requireCurrentPassword(body.currentPassword)
    setAppLockPassword(body.newPassword)
    return getSettings()
  }),
  route('POST', '/app-lock/disable', { body: AppLockOptionalPasswordSchema }, async ({ body }) => {
    // Here `password` is the current one, as no new one is set.
    await requireCurrentPassword(body.password)
    clearAppLockPassword()
    return getSettings()
  }),
]

/**
 * Whoever finds the window unlocked must not be able to change its password: it also
 * guards the person's keys, and the owner would be locked out.
 */
async function requireCurrentPassword(given: string | undefined) {
  // With no password set there is nothing to prove, so a first enable passes.
  if (!isAppLockConfigured()) return
  if (given !== undefined && (await verifyAppLockPasswordLimited(given))) return
  throw new HttpError(401, 'Password is incorrect')
}
