import {
  AppLockKitResetSchema,
  KitCheckSchema,
  NewKitSchema,
  RejoinSchema,
} from '../../../shared/schemas/kits.ts'
import {
  assertPasswordLength,
  isAppLockConfigured,
  setAppLockPassword,
  verifyAppLockPasswordLimited,
} from '../../appLock/password.ts'
import { runDueBackup } from '../../backup/schedule.ts'
import { getDb } from '../../storage/database.ts'
import { confirmRecoveryKit, ensureIdentity, getIdentityStatus } from '../../storage/identity.ts'
import { getSettings } from '../../storage/settings.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { makeNewRecoveryKit, unconfirmedKit } from '../../sync/flows/kits.ts'
import { rejoinWithNewKeys } from '../../sync/flows/rejoin.ts'
import { assertKitIsThisPersons } from '../../sync/store/identity.ts'
import { takePendingKit } from '../../sync/store/pendingKit.ts'
import { HttpError } from '../errors.ts'
import { notFound } from '../requestHelpers.ts'
import { route } from '../route.ts'

export const kitRoutes = [
  route('POST', '/identity/kit-check', { body: KitCheckSchema }, ({ body }) => {
    requireKit('There is no recovery kit to confirm yet.')
    assertKitIsThisPersons(body.kit)
    return confirmRecoveryKit()
  }),
  /** Whoever has never said that they saved theirs gets another one. */
  route('GET', '/identity/pending-kit', {}, async () => {
    const waiting = takePendingKit() ?? (isAppLockConfigured() ? null : await unconfirmedKit())
    return waiting ?? notFound('There is no new recovery kit to collect.')
  }),
  route('POST', '/identity/kit', { body: NewKitSchema }, async ({ body }) => {
    const { currentKit, newIdentity, appLockPassword = '' } = body
    await requirePassword(appLockPassword)
    const kit = await makeNewRecoveryKit({ currentKit, newIdentity })
    // After new keys, there is none yet that the new kit opens.
    void runDueBackup()
    return kit
  }),
  route('POST', '/identity/rejoin', { body: RejoinSchema }, ({ body }) =>
    rejoinWithNewKeys(body.kit),
  ),

  /** Before the lock goes on: a kit is the only way back for who forgets the password. */
  route('POST', '/app-lock/kit', {}, async () => {
    await requirePassword('')
    withTransaction(getDb(), () => ensureIdentity('app-lock'))
    const waiting = takePendingKit()
    if (waiting) return { kit: waiting }
    return { kit: getIdentityStatus().needsKitConfirmation ? await makeNewRecoveryKit() : null }
  }),
  route('POST', '/app-lock/reset-with-kit', { body: AppLockKitResetSchema }, ({ body }) => {
    assertPasswordLength(body.newPassword)
    requireKit('This computer has no recovery kit.')
    assertKitIsThisPersons(body.kit)
    setAppLockPassword(body.newPassword)
    confirmRecoveryKit()
    return getSettings()
  }),
]

/** Whoever finds the window unlocked must not take the person's keys along. */
async function requirePassword(given: string) {
  if (!isAppLockConfigured() || (await verifyAppLockPasswordLimited(given))) return
  throw new HttpError(403, 'Enter your App Lock password to make a new recovery kit.')
}

function requireKit(refusal: string) {
  if (!getIdentityStatus().exists) throw new HttpError(409, refusal)
}
