/** `library.json`: which library a folder holds, signed by the person who made it. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { Signed } from './crypto.ts'
import { FORMAT, personIdBinds } from './ids.ts'
import { isSignedBy } from './proofs.ts'
import { readJson } from './readJson.ts'

type Creator = { personId: string; signingPublicKey: string }

export type LibraryFile = Signed<{
  format: typeof FORMAT
  kind: 'library'
  libraryId: string
  createdAt: string
  creator: Creator
  minReader: 1
  personal: boolean
}>

/** What the member list of a library is checked against. */
export type LibraryContext = {
  /** The library's id in its folder. */
  libraryId: string
  creator: Creator
  /** It has one member, and can't be deleted. */
  personal: boolean
}

/** Null for anything but a library file that is whole, and the one expected. */
export function verifyLibraryFile(bytes: Uint8Array, expectedId?: string): LibraryFile | null {
  const file = readJson(bytes)
  if (!isPlainObject(file) || file.format !== FORMAT || file.kind !== 'library') return null
  if (typeof file.libraryId !== 'string') return null
  if (expectedId !== undefined && file.libraryId !== expectedId) return null
  const { creator } = file
  if (!isPlainObject(creator) || !personIdBinds(creator.personId, creator.signingPublicKey)) {
    return null
  }
  return isSignedBy(file, creator.signingPublicKey as string) ? (file as LibraryFile) : null
}

export function libraryContext(file: LibraryFile): LibraryContext {
  return {
    libraryId: file.libraryId,
    creator: file.creator,
    personal: file.personal === true,
  }
}
