import { getDb } from '../../storage/database.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { resendFor } from '../changes/outbox.ts'
import type { PassContext } from '../folder/passContext.ts'
import { PAGE_FILE_RE } from '../format/layout.ts'
import type { ListedFile } from '../host.ts'
import { activeDeviceIds, approvingDeviceOf } from '../members/record.ts'
import type { ListView } from './listView.ts'

/** By library: for whom that was done. They write nothing more, and to look through all again takes a while. */
const sentFor = new Map<string, string>()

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
  const havePages = files.flatMap(({ path }) => PAGE_FILE_RE.exec(path)?.[1] ?? [])
  const present = new Set([...activeDeviceIds(head), ...havePages])
  const departed = head.members
    .flatMap(({ devices }) => devices.map(({ deviceId }) => deviceId))
    .filter((deviceId) => !present.has(deviceId))
    .join()
  if (departed === '' || departed === sentFor.get(libraryId)) return
  withTransaction(getDb(), () => resendFor(getDb(), libraryId, (id) => !present.has(id)))
  sentFor.set(libraryId, departed)
}
