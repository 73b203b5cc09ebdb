import { getProfile, markIdentityKnown } from '../storage/identity.ts'
import { identityPublic, type PersonKeys } from '../sync/format/ids.ts'
import { wipePerson } from '../sync/format/keys.ts'
import { openKit, type SuppliedKit } from '../sync/format/kits.ts'
import {
  loadKeysOf,
  readPersonPublic,
  savePersonKeys,
  writePersonPublic,
} from '../sync/store/personKeys.ts'
import { BackupError } from './backupError.ts'
import type { BackupFileHeader } from './format.ts'

/** The keys that open a file: this computer's, present or former, or the kit's. Whoever gets them wipes them. */
export function keysFor({ personId }: BackupFileHeader, kit?: SuppliedKit): PersonKeys {
  const held = loadKeysOf(personId)
  if (held) return held
  if (!kit) throw new BackupError('kitNeeded')

  const person = openKit(kit)
  if (person.personId !== personId) {
    wipePerson(person)
    throw new BackupError('wrongKit')
  }
  try {
    keepPerson(person)
    return person
  } catch (error) {
    wipePerson(person)
    throw error
  }
}

/** Whoever brings a kit to a computer without keys is its person from then on. */
function keepPerson(person: PersonKeys) {
  const known = readPersonPublic()
  if (known && known.personId !== person.personId) return
  if (!known) {
    markIdentityKnown('backups')
    writePersonPublic(identityPublic(person), getProfile().displayName)
  }
  savePersonKeys(person)
}
