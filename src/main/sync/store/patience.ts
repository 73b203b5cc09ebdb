/**
 * What hasn't come within a day may never come: then nothing waits for it any longer. But a computer
 * that was off for the weekend has given its cloud program no time, and neither has one whose clock
 * has just been put right. So it has to have looked for a while without a break, too.
 */

const DAY_MS = 24 * 60 * 60 * 1000
const LONGEST_BREAK_MS = 60 * 60 * 1000
const LOOKING_MS = 15 * 60 * 1000

/** By library: since when this computer has looked into its folder again and again. */
const looking = new Map<string, { since: number; last: number }>()

export function noteLook(libraryId: string, now: Date) {
  const time = now.getTime()
  const { since, last } = looking.get(libraryId) ?? { since: time, last: time }
  const isBreak = time < last || time - last > LONGEST_BREAK_MS
  looking.set(libraryId, { since: isBreak ? time : since, last: time })
}

/** `since`: when it was first missing. */
export function isOverdue(libraryId: string, since: string, now: Date): boolean {
  const begun = looking.get(libraryId)?.since ?? now.getTime()
  return now.getTime() - Date.parse(since) >= DAY_MS && now.getTime() - begun >= LOOKING_MS
}
