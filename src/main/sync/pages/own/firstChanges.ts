/** What a library had before this computer, or this version of the application, began to send it. */

import { getDb } from '../../../storage/database.ts'
import { isPersonalLibrary } from '../../../storage/libraries.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { isSkillFileChange } from '../../changes/arriving/skillFiles.ts'
import { enqueueNew, everythingToSend } from '../../changes/items/outbox.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import { seedMirror, seedPreferences, seedSkillFiles } from '../../changes/sending/seeds.ts'
import { patchRow } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { activeDeviceIds } from '../../members/record.ts'
import { letOthersIn } from '../../slices.ts'
import type { ListView } from '../others/listView.ts'

/** To queue a large library in one piece takes half a second. */
const ROWS_AT_ONCE = 2000

type IsWanted = (payload: ChangePayload) => boolean

/**
 * Queues it, each kind once. What this computer has just begun to send, it passed over in the others'
 * lines so far: for each such kind it gives a test of what has to be read again, until `takeMissed` has
 * noted in the library's row that this is done.
 */
export async function queueFirstChanges(ctx: PassContext, { head }: ListView): Promise<IsWanted[]> {
  const { libraryId, syncId, row, device } = ctx
  const db = getDb()
  const isFirst = row.seq === 0 && row.acked_epoch === 0 && row.stopped !== 'rejoin'
  const others = head.members
    .flatMap((member) => member.devices.map(({ deviceId }) => deviceId))
    .filter((deviceId) => deviceId !== device.deviceId)
  const missed: IsWanted[] = []

  const rows = isFirst ? everythingToSend(db, libraryId) : []
  for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
    enqueueNew(db, libraryId, rows.slice(from, from + ROWS_AT_ONCE))
    await letOthersIn()
  }
  if (!row.mirror_sent) {
    withTransaction(db, () => {
      seedMirror(db, libraryId, others)
      patchRow(ctx, { mirror_sent: 2 })
    })
    await letOthersIn()
  }
  if (!row.skill_files_seen) {
    withTransaction(db, () => {
      seedSkillFiles(db, libraryId, others)
      patchRow(ctx, { skill_files_seen: 2 })
    })
  }
  if (ctx.row.mirror_sent === 2) {
    missed.push(({ kind }) => kind === 'favorite' || kind === 'version')
  }
  if (ctx.row.skill_files_seen === 2) missed.push(isSkillFileChange)
  if (!isPersonalLibrary(libraryId)) return missed
  const isAlone = activeDeviceIds(head).every((deviceId) => deviceId === device.deviceId)
  // Whoever joins others takes their settings.
  const hasSeeds = seedPreferences(db, syncId, isFirst && !isAlone)
  const isGoingOn = row.mirror_sent === 2
  if ((hasSeeds || isGoingOn) && !isFirst) missed.push(({ kind }) => kind === 'preference')
  return missed
}
