/**
 * What a computer says of itself: that it has the library's newest key, its name, and the version of
 * the application it runs. All of that travels in one small change, an acknowledgement.
 */

import { listWords } from '../../../../shared/text/listWords.ts'
import { getDb } from '../../../storage/database.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { enqueue } from '../../changes/items/outbox.ts'
import { headOf, patchRow } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { displayNameOf } from '../../members/privatePart.ts'
import { findDevice } from '../../members/record.ts'
import { thisAppVersion, versionStanding } from '../../store/appVersions.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { listSyncRows } from '../../store/syncRow.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import type { ListView } from '../others/listView.ts'

/** Whatever the others don't know yet, in one acknowledgement. */
export function acknowledge(ctx: PassContext) {
  const version = thisAppVersion()
  const { acked_epoch: acked, reported_version: reported, reporting_since: since } = ctx.row
  const epoch = Math.max(acked, headOf(ctx)!.keyring.epoch)
  const isNewVersion = version !== null && version !== reported
  if (epoch === acked && !isNewVersion) return
  withTransaction(getDb(), () => {
    enqueueAck(ctx.libraryId, epoch)
    patchRow(ctx, {
      acked_epoch: epoch,
      ...(isNewVersion && {
        reported_version: version,
        reporting_since: since ?? ctx.now().toISOString(),
      }),
    })
  })
}

/** Tells the others this computer's new name. Gives the libraries that have something to send. */
export function announcePcName(): string[] {
  const rows = listSyncRows().filter(
    ({ acked_epoch: acked, stopped }) => acked > 0 && (stopped === null || stopped === 'rejoin'),
  )
  for (const row of rows) enqueueAck(row.library_id, row.acked_epoch)
  return rows.map((row) => row.library_id)
}

/** Tells the person where older and newer versions of the application meet. */
export function noteVersionStanding(ctx: PassContext, view: ListView) {
  const { libraryId, library, device, now } = ctx
  const { olderInUse, newer } = versionStanding(libraryId, view.head, device.deviceId, now())
  const older = describe(olderInUse, view, library.kind === 'team')
  if (older) {
    const detail = older.several ? 'several' : 'one'
    raiseIssue(libraryId, 'older-pcs', 'versions', SYNC_MESSAGES.olderPcs(older), detail)
  } else clearIssue(libraryId, 'older-pcs')

  const ahead = describe(newer, view, library.kind === 'team')
  const where = library.kind === 'team' ? library.name : 'your personal library'
  if (ahead) {
    const message = SYNC_MESSAGES.newerApp({ ...ahead, library: where })
    raiseIssue(libraryId, 'newer-app', 'versions', message)
  } else clearIssue(libraryId, 'newer-app')
}

function enqueueAck(libraryId: string, epoch: number) {
  enqueue(getDb(), libraryId, 'ack', String(epoch), 'upsert')
}

/** Null for no computers. In a team it also says whose they are, unless their names do. */
function describe(
  deviceIds: readonly string[],
  { head, privatePart, pcs }: ListView,
  isTeam: boolean,
): { pcs: string; several: boolean } | null {
  if (deviceIds.length === 0) return null
  const labels = deviceIds.map((id) => {
    const label = pcs.label(id)
    const person = isTeam ? displayNameOf(privatePart, findDevice(head, id)!.member.memberId) : null
    return person && !pcs.name(id).includes(person) ? `${label} (${person})` : label
  })
  return { pcs: listWords(labels), several: labels.length > 1 }
}
