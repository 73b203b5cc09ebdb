import { getDb } from '../../../storage/database.ts'
import { deleteSetting, hasSetting, writeSetting } from '../../../storage/settingRows.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { resendFor } from '../../changes/items/outbox.ts'
import { takeOverSplits } from '../../changes/moved/splitting.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import type { MemberListRecord } from '../../format/records.ts'
import type { ListedFile } from '../../host.ts'
import { activeDeviceIds, approvingDeviceOf, memberIsActive } from '../../members/record.ts'
import type { ListView } from '../others/listView.ts'
import { appliedHash } from '../others/readState.ts'

/** By library: for whom that was done. They write nothing more, and to look through all again takes a while. */
const sentFor = new Map<string, string>()

/**
 * Of a computer that is gone, not everybody may get all lines any more. Into a folder that was emptied, each
 * computer puts back its own pages; for those that have left the library, one of the others sends what they changed
 * last, or whoever joins later would miss it. And where the member list has given up waiting for lines, whoever has
 * read them sends what they said. `files` are all of the folder's.
 */
export function sendForDeparted(
  ctx: PassContext,
  { head, me }: ListView,
  files: readonly ListedFile[],
) {
  const { libraryId, device } = ctx
  if (me.member.role === 'reader') return
  splitForDeparted(libraryId, device.deviceId, head)
  const devices = head.members.flatMap((member) => member.devices)
  const skipped = devices.flatMap(({ deviceId, abandonedThrough: through }) =>
    through !== null && appliedHash(libraryId, deviceId, through) !== null ? deviceId : [],
  )
  const isApproving = approvingDeviceOf(head) === device.deviceId
  const havePages = files.flatMap(({ path }) => PAGE_FILE_RE.exec(path)?.[1] ?? [])
  bringAlong(ctx, head, new Set(havePages))
  const present = new Set([...activeDeviceIds(head), ...havePages])
  const isGone = (id: string) => skipped.includes(id) || (isApproving && !present.has(id))
  const departed = devices
    .map(({ deviceId }) => deviceId)
    .filter(isGone)
    .join()
  if (departed === '' || departed === sentFor.get(libraryId)) return
  withTransaction(getDb(), () => resendFor(getDb(), libraryId, isGone))
  sentFor.set(libraryId, departed)
}

/** Set from when a library's folder was chosen again until what the others wrote in the old one is in it, too. */
const newPlaceSetting = (libraryId: string) => `internal:newPlace:${libraryId}`

export function noteNewPlace(libraryId: string) {
  writeSetting(newPlaceSetting(libraryId), true)
}

export function isInNewPlace(libraryId: string): boolean {
  return hasSetting(newPlaceSetting(libraryId))
}

/**
 * A computer that wrote on in the old place may never come to the new one: whoever has read that brings it along. Not
 * for those that were removed meanwhile, or may only read now: it would count again.
 */
function bringAlong(
  { libraryId, device }: PassContext,
  head: MemberListRecord,
  havePages: ReadonlySet<string>,
) {
  // Until the files of whoever put the library there have arrived, others' may be on their way, too.
  if (!havePages.has(approvingDeviceOf(head)!) || !isInNewPlace(libraryId)) return
  const writers = head.members.filter(({ role }) => role !== 'reader')
  const missed = activeDeviceIds({ members: writers }).filter(
    (id) => id !== device.deviceId && !havePages.has(id),
  )
  withTransaction(getDb(), () => {
    resendFor(getDb(), libraryId, (id) => missed.includes(id))
    deleteSetting(newPlaceSetting(libraryId))
  })
}

/**
 * Dan edits an item that Ana has moved away, before he hears of that: his computer leaves a copy of it here. If he
 * can't write any more, another one does so: the first on the list that isn't Ana's, who has the item elsewhere.
 */
function splitForDeparted(libraryId: string, self: string, { members }: MemberListRecord) {
  const writers = members.filter((member) => memberIsActive(member) && member.role !== 'reader')
  const isOurs = (editor: string, mover: string) => {
    const others = writers.filter(({ devices }) => devices.every((pc) => pc.deviceId !== mover))
    const [first] = activeDeviceIds({ members: others })
    return first === self && !activeDeviceIds({ members: writers }).includes(editor)
  }
  takeOverSplits(getDb(), libraryId, isOurs)
}
