/**
 * What is typed in the window's forms and isn't saved yet, so that it outlasts the program. It lies
 * encrypted in a file beside the database: a write in there every few seconds would make imports begin
 * anew. It belongs to this computer: nothing syncs, exports or backs it up.
 */

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '../../shared/json/parseJson.ts'
import { dataFolder } from '../dataFolder.ts'
import { writeWholeFile } from '../storage/durableFiles.ts'
import { encryptBuffer, readBuffer, UNREADABLE } from '../storage/encryption.ts'

const file = () => join(dataFolder(), 'typed-texts.enc')

/** None, where the file is missing or damaged. */
export function readTypedTexts(): unknown[] {
  let bytes: Buffer
  try {
    bytes = readFileSync(file())
  } catch {
    return []
  }
  const plain = readBuffer(bytes)
  const texts = plain === UNREADABLE ? null : parseJson(plain.toString('utf8'))
  return Array.isArray(texts) ? texts : []
}

export function keepTypedTexts(texts: readonly unknown[]) {
  writeWholeFile(file(), encryptBuffer(Buffer.from(JSON.stringify(texts))))
}
