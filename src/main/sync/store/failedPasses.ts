/** The libraries whose last pass failed, and not for want of their folder: they aren't in step. */
const failed = new Set<string>()

export function notePassEnded(libraryId: string, { hasFailed }: { hasFailed: boolean }) {
  if (hasFailed) failed.add(libraryId)
  else failed.delete(libraryId)
}

export function hasFailedPass(libraryId: string): boolean {
  return failed.has(libraryId)
}
