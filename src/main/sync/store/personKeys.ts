/**
 * The person's own keys, where this computer holds them, and who the person is: the second also
 * on a computer that joined without a kit. Keys are read anew each time, and whoever loads them
 * wipes them with `wipePerson`.
 */

import { copyFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { dataFolder } from '../../dataFolder.ts'
import { writeWholeFile } from '../../storage/durableFiles.ts'
import { identityPublic, type PersonKeys, type PersonPublic } from '../format/ids.ts'
import { personKeysFromText, personKeysText, wipePerson } from '../format/keys.ts'
import { readJson } from '../format/readJson.ts'
import { syncHost } from '../host.ts'
import { writeAndCompare } from './keyFiles.ts'

const FORMER_KEYS = 'person-keys-former'

export function savePersonKeys(person: PersonKeys) {
  const held = heldPersonId()
  if (held !== null && held !== person.personId) {
    copyFileSync(keyPath(), formerPath(held))
  }
  writeKeys(keyPath(), person)
  derivePersonPublic(person)
}

/** Null also for keys that can't be read: callers then ask for the recovery kit. */
export function loadPersonKeys(): PersonKeys | null {
  const person = readKeys(keyPath())
  if (!person) return null
  try {
    derivePersonPublic(person)
    return person
  } catch (error) {
    wipePerson(person)
    throw error
  }
}

/**
 * All keys that were replaced here by others. They open nothing new, but only they sign in place of a version
 * of the member list from their time.
 */
export function loadFormerPersonKeys(): PersonKeys[] {
  return readdirSync(dataFolder())
    .filter((name) => name.startsWith(FORMER_KEYS))
    .flatMap((name) => readKeys(join(dataFolder(), name)) ?? [])
}

/** The person's keys by their id, the present ones or former ones: these open what was sealed to them. */
export function loadKeysOf(personId: string): PersonKeys | null {
  const all = [loadPersonKeys(), ...loadFormerPersonKeys()]
  const found = all.find((keys) => keys?.personId === personId) ?? null
  for (const keys of all) if (keys !== found) wipePerson(keys)
  return found
}

/** Whose keys open things here. */
export function heldPersonIds(): ReadonlySet<string> {
  const all = [loadPersonKeys(), ...loadFormerPersonKeys()].filter((keys) => keys !== null)
  for (const keys of all) wipePerson(keys)
  return new Set(all.map(({ personId }) => personId))
}

/**
 * Whose keys things are sealed to here, made to agree with the keys themselves where this computer holds them.
 * Null for nobody's.
 */
export function checkedPersonPublic(): PersonPublic | null {
  wipePerson(loadPersonKeys())
  return readPersonPublic()
}

export function isFormerPerson(personId: string): boolean {
  return existsSync(formerPath(personId))
}

/** Whose keys this computer holds; null for none. */
export function heldPersonId(): string | null {
  const person = readKeys(keyPath())
  wipePerson(person)
  return person?.personId ?? null
}

/** Keys that an earlier version had begun to put into the place of the present ones. */
export function loadNextPersonKeys(): PersonKeys | null {
  return readKeys(nextKeyPath())
}

export function forgetNextPersonKeys() {
  rmSync(nextKeyPath(), { force: true })
}

export function readPersonPublic(): PersonPublic | null {
  const { personId, signingPublicKey, encryptionPublicKey } = readPublicFile()
  const isWhole = [personId, signingPublicKey, encryptionPublicKey].every(
    (part) => typeof part === 'string',
  )
  return isWhole ? ({ personId, signingPublicKey, encryptionPublicKey } as PersonPublic) : null
}

/** Empty where no name is known. */
export function readPublicName(): string {
  const { displayName } = readPublicFile()
  return typeof displayName === 'string' ? displayName : ''
}

export function writePersonPublic(identity: PersonPublic, displayName: string) {
  const { personId, signingPublicKey, encryptionPublicKey } = identity
  const file = { personId, signingPublicKey, encryptionPublicKey, displayName }
  writeWholeFile(publicPath(), Buffer.from(JSON.stringify(file, null, 2)))
}

function writeKeys(path: string, person: PersonKeys) {
  const wrapped = syncHost().keystore.wrap(personKeysText(person))
  writeAndCompare(path, wrapped, `Person key write/read mismatch at ${path}.`)
}

function readKeys(path: string): PersonKeys | null {
  const { keystore } = syncHost()
  try {
    return personKeysFromText(keystore.unwrap(readFileSync(path)))
  } catch {
    return null
  }
}

/** Makes the public file agree with the keys; the name in it stays. */
function derivePersonPublic(person: PersonKeys) {
  const identity = identityPublic(person)
  const known = readPersonPublic()
  const isKnown =
    known?.personId === identity.personId &&
    known.signingPublicKey === identity.signingPublicKey &&
    known.encryptionPublicKey === identity.encryptionPublicKey
  if (!isKnown) writePersonPublic(identity, readPublicName())
}

function readPublicFile(): Record<string, unknown> {
  try {
    const file = readJson(readFileSync(publicPath()))
    return isPlainObject(file) ? file : {}
  } catch {
    return {} // there is none
  }
}

function keyPath(): string {
  return join(dataFolder(), 'person-keys.enc')
}

function formerPath(personId: string): string {
  return join(dataFolder(), `${FORMER_KEYS}-${personId}.enc`)
}

function nextKeyPath(): string {
  return join(dataFolder(), 'person-keys-next.enc')
}

function publicPath(): string {
  return join(dataFolder(), 'person-public.json')
}
