/**
 * A recovery kit is a person's keys in two halves, to be kept apart: a file that holds them
 * sealed, and a code that opens it and is kept nowhere.
 */

import { approvalCode, inGroups } from '../../../shared/approvalCode.ts'
import { AppError } from '../../../shared/errors.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import type { RecoveryKitFile } from '../../../shared/schemas/kits.ts'
import { fileNamePart } from '../../../shared/text/fileNames.ts'
import { canonicalBytes } from './canonical.ts'
import {
  b64,
  fromB64,
  na,
  orNull,
  randomBytes,
  secretboxOpen,
  secretboxSeal,
  wipe,
} from './crypto.ts'
import { type PersonKeys, personIdOf } from './ids.ts'
import { decodeKeys, encodeKeys, wipeKeys } from './keys.ts'
import { readJson } from './readJson.ts'

const KIT_FORMAT = 'bw-recovery-kit/1'
const MAX_RECOVERY_KIT_FILE_CHARS = 20_000

const CODE_BYTES = 20
const SALT_BYTES = 16
const BASE32 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const CODE_RE = /^[A-Z2-7]{32}$/

/** As the person supplies it: the file read, or as its text. */
export type SuppliedKit = { file: string | object; code: string }

export class RecoveryKitError extends AppError {
  constructor(message: string) {
    super(400, message, 'BAD_KIT')
  }
}

const DAMAGED = 'This recovery kit is damaged.'

export function makeRecoveryKit(
  person: PersonKeys,
  displayName: string,
): { file: RecoveryKitFile; code: string } {
  const codeBytes = randomBytes(CODE_BYTES)
  const salt = randomBytes(SALT_BYTES)
  const key = kitKey(codeBytes, salt)
  const content = canonicalBytes(encodeKeys(person))
  try {
    const { nonce, box } = secretboxSeal(content, key)
    const file: RecoveryKitFile = {
      format: KIT_FORMAT,
      personId: person.personId,
      approvalCode: approvalCode(person.personId),
      displayName,
      createdAt: new Date().toISOString(),
      salt: b64(salt),
      nonce: b64(nonce),
      sealed: b64(box),
    }
    return { file, code: inGroups(toBase32(codeBytes)) }
  } finally {
    wipe(key, codeBytes, content)
  }
}

/** The caller wipes the keys when it has done with them. */
export function openKit({ file, code }: SuppliedKit): PersonKeys {
  return openRecoveryKit(kitFile(file), code)
}

export function kitFileName(displayName: string): string {
  return `Brindlewick-recovery-kit-${fileNamePart(displayName) || 'me'}.json`
}

/** Null for a text that can't be a code, however it is cut into groups; input methods write "ＡＢ１". */
function parseRecoveryCode(typed: string): Uint8Array | null {
  const code = typed.normalize('NFKC').toUpperCase().replace(/[\s-]/g, '')
  return CODE_RE.test(code) ? fromBase32(code) : null
}

type SealedKit = { sealed: string } & Record<string, unknown>

function kitFile(file: string | object): SealedKit {
  const kit = typeof file === 'string' ? readKitText(file) : file
  if (isPlainObject(kit) && kit.format === KIT_FORMAT && typeof kit.sealed === 'string') {
    return kit as SealedKit
  }
  throw new RecoveryKitError('That file isn’t a Brindlewick recovery kit.')
}

function readKitText(text: string): unknown {
  if (text.length > MAX_RECOVERY_KIT_FILE_CHARS) return null
  return parseJson(text.replace(/^\uFEFF/, ''))
}

function openRecoveryKit(file: SealedKit, typedCode: string): PersonKeys {
  const code = parseRecoveryCode(typedCode)
  if (!code) {
    throw new RecoveryKitError('That recovery code doesn’t look right. Check it and try again.')
  }
  const content = openSealedKeys(file, code)
  const keys = decodeKeys(readJson(content))
  wipe(content)
  if (!keys) throw new RecoveryKitError(DAMAGED)

  const personId = personIdOf(keys.signPublicKey)
  if (personId !== file.personId) {
    wipeKeys(keys)
    throw new RecoveryKitError(DAMAGED)
  }
  return { personId, ...keys }
}

/** Wipes the code, whether it opens the kit or not. */
function openSealedKeys(file: SealedKit, code: Uint8Array): Uint8Array {
  const salt = orNull(() => fromB64(file.salt))
  const key = salt && orNull(() => kitKey(code, salt))
  try {
    if (!key) throw new RecoveryKitError(DAMAGED)
    const [box, nonce] = [file.sealed, file.nonce].map((text) => orNull(() => fromB64(text)))
    const content = box && nonce && secretboxOpen(box, nonce, key)
    if (!content) throw new RecoveryKitError('That recovery code doesn’t open this kit.')
    return content
  } finally {
    wipe(key, code)
  }
}

function kitKey(code: Uint8Array, salt: Uint8Array): Uint8Array {
  const { crypto_generichash, crypto_generichash_KEYBYTES_MIN: shortest } = na()
  if (salt.length < shortest) throw new RangeError('The salt is too short.')
  return crypto_generichash(32, code, salt)
}

/** Five bits a character, the highest first; the last one is filled up with zeros. */
function toBase32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('')
  const characters = bits.match(/.{1,5}/g) ?? []
  return characters.map((five) => BASE32[Number.parseInt(five.padEnd(5, '0'), 2)]).join('')
}

function fromBase32(text: string): Uint8Array {
  const bits = Array.from(text, (character) =>
    BASE32.indexOf(character).toString(2).padStart(5, '0'),
  ).join('')
  const bytes = bits.match(/.{8}/g) ?? []
  return Uint8Array.from(bytes, (byte) => Number.parseInt(byte, 2))
}
