import { getDb } from '../../../storage/database.ts'
import { putBackFrom } from '../../changes/bothChanged/putBack.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { ChangeLine } from '../../format/pages.ts'
import { approvingDeviceOf } from '../../members/record.ts'
import { readAllowed } from './applyLine.ts'
import type { ListView } from './listView.ts'

/**
 * For a line that its author may not write: by the member list that they had, they might, and so others may have
 * applied it. One computer undoes it for all.
 */
export function undoPassedOver(ctx: PassContext, view: ListView, line: ChangeLine) {
  if (approvingDeviceOf(view.head) !== ctx.device.deviceId) return
  const { version } = view.seen.get(line.h.record)!
  // What was undone before this computer came in, it only reads.
  const chain = ctx.chain.slice(0, Math.max(version, view.me.device.approvedIn))
  const said = readAllowed({ ...ctx, chain }, view, line)
  if (typeof said === 'object' && isItemKind(said.kind)) {
    putBackFrom(getDb(), ctx.libraryId, said, line.h)
  }
}
