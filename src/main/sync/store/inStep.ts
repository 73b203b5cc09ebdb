/**
 * The libraries that aren't in step with their folder, though that is there: their last pass failed or left
 * something for the next, or thousands of changes are being read.
 */
const behind = new Set<string>()

export function noteInStep(libraryId: string, isInStep: boolean) {
  if (isInStep) behind.delete(libraryId)
  else behind.add(libraryId)
}

export function isInStep(libraryId: string): boolean {
  return !behind.has(libraryId)
}
