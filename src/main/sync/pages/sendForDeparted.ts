import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { isItemKind } from '../changes/kinds.ts'
import { type ItemKey, resend } from '../changes/outbox.ts'
import type { PassContext } from '../folder/passContext.ts'
import { PAGE_FILE_RE } from '../format/layout.ts'
import type { ListedFile } from '../host.ts'
import { activeDeviceIds, approvingDeviceOf } from '../members/record.ts'
import type { ListView } from './listView.ts'

/**
 * Into a folder that was emptied, each computer puts back its own pages. Those that have left the library
 * can't, and whoever joins later would miss what they changed last: so one computer sends it for them.
 * `files` are all of the folder's.
 */
export function sendForDeparted(
  { libraryId, device }: PassContext,
  { head }: ListView,
  files: readonly ListedFile[],
) {
  if (approvingDeviceOf(head) !== device.deviceId) return
  const havePages = files.map(({ path }) => PAGE_FILE_RE.exec(path)?.[1])
  const present = new Set([...activeDeviceIds(head), ...havePages])
  const departed = head.members
    .flatMap(({ devices }) => devices.map(({ deviceId }) => deviceId))
    .filter((deviceId) => !present.has(deviceId))
  if (departed.length === 0) return
  const db = getDb()
  const items = db
    .prepare(`
      SELECT kind, item_id AS id FROM sync_item_clock
      WHERE library_id = ? AND device_id IN (SELECT value FROM json_each(?))`)
    .all(libraryId, JSON.stringify(departed)) as ItemKey[]
  // Marks belong to their members.
  const sent = items.filter(({ kind }) => isItemKind(kind))
  if (sent.length > 0) withTransaction(db, () => resend(db, libraryId, sent))
}
