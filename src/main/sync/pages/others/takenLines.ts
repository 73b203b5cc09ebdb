/** Lines that were taken before, found again in their pages. */

import { readCapped } from '../../folder/files.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { fromB64 } from '../../format/crypto.ts'
import { limits } from '../../format/layout.ts'
import {
  type ChangeLine,
  hasTooManyRows,
  parsePage,
  sHash,
  verifyChange,
} from '../../format/pages.ts'
import type { Author } from './listView.ts'
import { appliedHash } from './readState.ts'

/** As they lie there, unchecked; null where they can't be had now. No sound program writes what is too large. */
export async function linesOfPage(
  { location }: PassContext,
  path: string,
): Promise<ChangeLine[] | null> {
  const bytes = await readCapped(location!, path, limits.pageBytes)
  if (bytes === 'missing' || bytes === 'not-available') return null
  return bytes === 'too-large' || hasTooManyRows(bytes) ? [] : parsePage(bytes).lines
}

/** Whether this very line was taken at its number. A signature alone can be copied from there. */
export function isTakenLine(
  { libraryId, syncId }: PassContext,
  { device }: Author,
  line: ChangeLine,
): boolean {
  const { seq, deviceId, libraryId: lineLibraryId } = line.h
  return (
    deviceId === device.deviceId &&
    lineLibraryId === syncId &&
    verifyChange(line, fromB64(device.signingPublicKey)) &&
    appliedHash(libraryId, deviceId, seq) === sHash(line.s)
  )
}
