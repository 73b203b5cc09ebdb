/** Lines that were taken before, found again in their pages. */

import { readCapped } from '../../folder/files.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { fromB64 } from '../../format/crypto.ts'
import { limits, PAGE_FILE_RE } from '../../format/layout.ts'
import {
  type ChangeLine,
  hasTooManyRows,
  parsePage,
  sHash,
  verifyChange,
} from '../../format/pages.ts'
import type { DeviceEntry } from '../../format/records.ts'
import type { ListedFile } from '../../host.ts'
import { inSlices } from '../../slices.ts'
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

export type PlacedLine = { line: ChangeLine; path: string }

/** Damage alters a few lines. Somebody else may write there without end. */
const MOST_ALTERED = 1000

/** What a computer has signed, each line once, and null for a page that can't be had now. `files` may be anybody's. */
export async function* signedLines(
  ctx: PassContext,
  { device }: Author,
  files: readonly ListedFile[],
): AsyncGenerator<PlacedLine | null> {
  const found = new Set<string>()
  const pause = inSlices()
  let altered = 0
  for (const { path } of files) {
    if (PAGE_FILE_RE.exec(path)?.[1] !== device.deviceId) continue
    const lines = await linesOfPage(ctx, path)
    if (!lines) yield null
    for (const line of lines ?? []) {
      await pause()
      if (found.has(line.s)) continue
      if (isSigned(ctx, device, line)) {
        found.add(line.s)
        yield { line, path }
      } else if (++altered === MOST_ALTERED) return
    }
  }
}

/** Whether this very line was taken at its number. A signature alone can be copied from there. */
export function isTakenLine(ctx: PassContext, { device }: Author, line: ChangeLine): boolean {
  return isSigned(ctx, device, line) && isTaken(ctx, line)
}

/** The same for a line of which the signature was checked. */
export function isTaken({ libraryId }: PassContext, { h, s }: ChangeLine): boolean {
  return appliedHash(libraryId, h.deviceId, h.seq) === sHash(s)
}

function isSigned({ syncId }: PassContext, device: DeviceEntry, line: ChangeLine): boolean {
  const { deviceId, libraryId } = line.h
  return (
    deviceId === device.deviceId &&
    libraryId === syncId &&
    verifyChange(line, fromB64(device.signingPublicKey))
  )
}
