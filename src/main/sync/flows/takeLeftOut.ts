import type { SyncStatus } from '../../../shared/schemas/sharing.ts'
import { getDb } from '../../storage/database.ts'
import { resend } from '../changes/items/outbox.ts'
import { loadContext, myActiveEntry } from '../folder/context.ts'
import { PAGES_DIR } from '../format/layout.ts'
import { asNews, leftOutLines, linesUpTo, noteTakenIn } from '../pages/lostRights/leftOut.ts'
import { applyLine, applySlice } from '../pages/others/applyLine.ts'
import { authorOf, listView } from '../pages/others/listView.ts'
import { freshRead } from '../pass.ts'
import { assertApproving } from '../records/signOps.ts'
import { letOthersIn } from '../slices.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { statusAfterPass } from './afterwards.ts'
import { withFolderOf } from './folderOf.ts'

/**
 * The member list doesn't vouch for what a computer wrote last before it was removed. The person here does, as far as a
 * notice has named it: from then on it is this computer's change.
 */
export async function takeLeftOut(
  libraryId: string,
  deviceId: string,
  named: string,
): Promise<SyncStatus> {
  await withFolderOf(libraryId, async () => {
    const ctx = loadContext(libraryId)
    await freshRead(ctx)
    assertApproving(ctx)
    const me = myActiveEntry(ctx)!
    const view = listView(ctx, me)
    const author = authorOf(view, deviceId)
    if (!author) return
    const files = await ctx.location!.list(`${PAGES_DIR}/${deviceId}/`)
    const found = await leftOutLines(ctx, me, author, files)
    if (!found) throw new SyncError(503, SYNC_MESSAGES.waitingForCloudToJoin, 'WAITING_FOR_CLOUD')
    const lines = linesUpTo(found.left, named)
    const ids = new Map<string, string>()
    let next = 0
    const step = () => {
      const late = lines?.[next++]
      const news = late && asNews(libraryId, me, late, ids)
      if (news) {
        const { kind, id } = news.payload
        applyLine(ctx, view, news.author, news.line, news.payload)
        resend(getDb(), libraryId, [{ kind, id }])
      }
      return late !== undefined
    }
    while (applySlice(ctx, step)) await letOthersIn()
    noteTakenIn(libraryId, deviceId, lines && named)
  })
  return statusAfterPass(libraryId)
}
