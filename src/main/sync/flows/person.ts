/** The person's keys, for as long as one piece of work needs them. */

import { getDb } from '../../storage/database.ts'
import { requireLibrary } from '../../storage/libraries.ts'
import type { PersonKeys } from '../format/ids.ts'
import { wipePerson } from '../format/keys.ts'
import { openKit, type SuppliedKit } from '../format/kits.ts'
import { peekPendingKit } from '../store/pendingKit.ts'
import { loadPersonKeys, readPersonPublic, savePersonKeys } from '../store/personKeys.ts'
import { listSyncRows } from '../store/syncRow.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

/** With a kit its keys, which fails if it doesn't open; else this computer's, or null. */
export async function withPerson<Result>(
  kit: SuppliedKit | undefined,
  work: (person: PersonKeys | null) => Result | Promise<Result>,
): Promise<Result> {
  const person = kit ? openKit(kit) : (loadPersonKeys() ?? waitingPerson())
  try {
    return await work(person)
  } finally {
    wipePerson(person)
  }
}

/** Keeps the keys that somebody has brought, unless this computer is another person's. */
export function rememberPerson(person: PersonKeys) {
  const known = readPersonPublic()
  if (!known || known.personId === person.personId) savePersonKeys(person)
}

/**
 * Another of the person's computers, as this one has told a library to be, gets its keys there. What the library
 * `askedAnew` was asked before says nothing.
 */
export function requirePerson(person: PersonKeys | null, askedAnew?: string): PersonKeys {
  if (person) return person
  const asked = listSyncRows().find(
    (row) => row.library_id !== askedAnew && row.pending_request !== null,
  )
  if (!asked) throw new SyncError(400, SYNC_MESSAGES.kitNeeded, 'KIT_NEEDED')
  const library = requireLibrary(getDb(), asked.library_id)
  throw new SyncError(409, SYNC_MESSAGES.keysAwaited(library), 'KEYS_AWAITED')
}

/** The keystore may have lost keys whose new kit still waits to be saved. */
function waitingPerson(): PersonKeys | null {
  const kit = peekPendingKit()
  return kit && openKit(kit)
}
