/**
 * Reads again what was read before this computer knew what to do with it: older versions passed over
 * some kinds of changes.
 */

import { getDb } from '../../../storage/database.ts'
import { deleteSetting, readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import { patchRow } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import type { ListedFile } from '../../host.ts'
import { letOthersIn } from '../../slices.ts'
import { clearIssue } from '../../store/issues.ts'
import { applyLine, applySlice, readAllowed } from './applyLine.ts'
import { authorOf, type ListView } from './listView.ts'
import { appliedState } from './readState.ts'
import { isTakenLine, linesOfPage } from './takenLines.ts'

/** All that earlier versions passed over. What the cloud hasn't brought down is left to the next passes. */
export async function takeMissed(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  isWanted: (payload: ChangePayload) => boolean,
) {
  const setting = `internal:passedOver:${ctx.libraryId}`
  // Null before the first run, when every file is due; later the paths that were still missing.
  const left = readSetting(setting) as string[] | null
  const due = left ? files.filter(({ path }) => left.includes(path)) : files
  const missing = await catchUp(ctx, view, due, isWanted)
  // Nothing more could be had, so nothing is written. With three paths left and one still missing,
  // the list shrinks to that one.
  if (left && missing.length === left.length) return
  // The list and the row change together, or a crash between them could leave a row that says done
  // beside a list that isn't.
  withTransaction(getDb(), () => {
    const isDone = missing.length === 0
    if (isDone) deleteSetting(setting)
    else {
      writeSetting(
        setting,
        missing.map(({ path }) => path),
      )
    }
    // 1 once every due file was had, 2 while some are still missing.
    const seen = isDone ? 1 : 2
    patchRow(ctx, { mirror_sent: seen, skill_files_seen: seen })
  })
}

/** Only lines that were taken count. Gives the files that can't be had now. */
export async function catchUp(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  isWanted: (payload: ChangePayload) => boolean,
): Promise<ListedFile[]> {
  const { libraryId, device } = ctx
  const readAgain = new Set<string>()
  const unreadable = new Set<string>()
  const missing: ListedFile[] = []
  for (const file of files) {
    const { path } = file
    const deviceId = PAGE_FILE_RE.exec(path)?.[1]
    // This computer's own pages are passed over, as are those whose device has no author in the
    // view.
    const author = deviceId && deviceId !== device.deviceId ? authorOf(view, deviceId) : null
    if (!deviceId || !author) continue
    // Nothing of this device was applied yet, so there is nothing to read again.
    if (appliedState(libraryId, deviceId).lastSeq === 0) continue

    readAgain.add(deviceId)
    const lines = await linesOfPage(ctx, path)
    if (!lines) {
      unreadable.add(deviceId)
      missing.push(file)
    }
    // A step on an empty page would hand an undefined line to the check.
    if (!lines || lines.length === 0) continue
    let next = 0
    const step = () => {
      const line = lines[next++]
      // Lines that weren't taken give null and are never unpacked. Other verdicts, such as 'cut
      // off', skip the line but don't count as unreadable.
      const payload = isTakenLine(ctx, author, line) ? readAllowed(ctx, view, line) : null
      if (payload === 'closed' || payload === 'refused') unreadable.add(deviceId)
      else if (payload !== null && typeof payload === 'object' && isWanted(payload)) {
        applyLine(ctx, view, author, line, payload)
      }
      return next < lines.length
    }
    // Each slice is a transaction of its own, and `next` carries the place in the page from one to
    // the following.
    while (applySlice(ctx, step)) await letOthersIn()
  }
  // One missing page or unreadable line keeps the device's issue, even if its other pages were
  // read in full.
  for (const deviceId of readAgain.difference(unreadable)) {
    clearIssue(libraryId, 'rejected', deviceId)
  }
  return missing
}
