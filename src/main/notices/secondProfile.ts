/*
 * Puts a lasting notice into the bell's feed when another program has the window's port, and logs
 * the same words.
 */
import { registerNotificationSource } from './notifications.ts'

/** Tells that the window does without its usual profile, until the next start. */
export function noteSecondProfile(port: number) {
  // Read once, outside the source: the feed calls that at each reading, and a fresh time would
  // give the notice another id and place every time.
  const now = new Date()
  const message = `Another program uses port ${port}, which Brindlewick's window needs. Until you open Brindlewick again, web tabs don't know your sign-ins, and lists look as they did at first. Nothing is lost: close that program, or restart your computer, then open Brindlewick again.`
  console.warn(`[window] ${message}`)
  registerNotificationSource('second-profile', () => [
    {
      id: `second-profile:${now.toISOString()}`,
      kind: 'action',
      source: 'window',
      code: 'second-profile',
      title: 'Your sign-ins in web tabs are set aside for now',
      message,
      libraryId: null,
      libraryName: null,
      createdAt: now.toISOString(),
      guide: null,
      actions: [],
      data: {},
    },
  ])
}
