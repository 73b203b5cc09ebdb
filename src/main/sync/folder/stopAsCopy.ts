import { raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { patchRow } from './context.ts'
import type { PassContext } from './passContext.ts'

/** This computer's keys are in use twice: it writes no more until it has others. */
export function stopAsCopy(ctx: PassContext) {
  const { libraryId, library } = ctx
  patchRow(ctx, { stopped: 'clone' })
  const message = SYNC_MESSAGES.cloneDetected({ library: library.name })
  raiseIssue(libraryId, 'clone', 'this-device', message)
}
