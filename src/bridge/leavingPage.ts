/**
 * A site's "Leave this page?". The browser never shows that of a page inside another one, so it is
 * asked here. Travels as text: see `script.ts`.
 */

/** What a page's own script asks so is shown as our question. */
export const LEAVE_QUESTION = 'Leave this page?'

/** Asks the page as the browser does before it leaves one that the person has worked in. */
export function holdsTyped(): boolean {
  if (!navigator.userActivation.hasBeenActive) return false
  const question = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent
  question.initEvent('beforeunload', false, true)
  window.dispatchEvent(question)
  return question.defaultPrevented || question.returnValue !== ''
}
