import type { DatabaseSync } from 'node:sqlite'
import { BULK_ROWS, inBulk } from '../../storage/bulkWrites.ts'
import { writeWhole } from '../../storage/longTransaction.ts'
import type { Steps } from '../../storage/transactions.ts'
import { BUNDLE_LISTS, type Bundle } from '../bundle.ts'

/** Each takes some milliseconds to keep. */
const MANY_FILES = 20

/** All of a bundle or nothing: a small one in one go, a large one without holding up anybody. */
export async function writeBundle<Result>(
  bundle: Bundle,
  write: (db: DatabaseSync) => Steps<Result>,
  takesLong = false,
): Promise<Result> {
  const rows = BUNDLE_LISTS.reduce((sum, list) => sum + bundle[list].length, 0)
  const isBulk = rows >= BULK_ROWS
  const writeAll = (db: DatabaseSync) => (isBulk ? inBulk(db, () => write(db)) : write(db))
  const isLong = takesLong || isBulk || bundle.attachments.size >= MANY_FILES
  return writeWhole(isLong, writeAll)
}
