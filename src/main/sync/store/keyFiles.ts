import { readFileSync } from 'node:fs'
import { AppError } from '../../../shared/errors.ts'
import { writeWholeFile } from '../../storage/durableFiles.ts'

/** Some systems redirect a write to another place: keys count as stored once they were read back. */
export function writeAndCompare(path: string, bytes: Buffer, mismatch: string): Buffer {
  writeWholeFile(path, bytes)
  const stored = readFileSync(path)
  if (!stored.equals(bytes)) throw new AppError(500, mismatch)
  return stored
}
