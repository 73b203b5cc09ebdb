/*
 * Clears what web tabs have stored, after a confirmation that ConfirmedActionRow handles. The text
 * that clear returns is the message for success, and a throw means failure.
 */
import { WEB_DATA_CLEARED_EVENT } from '../../../foundation/state/windowEvents.ts'
import { ConfirmedActionRow } from '../ConfirmedActionRow.tsx'

export function ClearBrowsingDataRow() {
  async function clear() {
    // The bridge to the desktop window is absent in an ordinary browser page, where there is
    // nothing to clear through.
    if (!window.brindleWick) throw new Error('This page has no window of its own.')
    await window.brindleWick.web.clearData()
    // Sent only after clearing has succeeded, so listeners don't drop their data too early.
    window.dispatchEvent(new Event(WEB_DATA_CLEARED_EVENT))
    return 'Browsing data cleared.'
  }
  return (
    <ConfirmedActionRow
      id="web-clear-data"
      label="Clear browsing data"
      question="Clear browsing data?"
      text="This signs you out of every site you opened in web tabs and deletes their cookies, saved data and cache, and your browsing history. Your chats, bookmarks, blocks, prompts and settings aren't affected."
      run={clear}
      otherwise="Browsing data couldn't be cleared. Try again."
    />
  )
}
