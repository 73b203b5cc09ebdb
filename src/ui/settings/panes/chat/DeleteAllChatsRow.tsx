/*
 * Deletes all chats after a confirmation and words the result by how many there were. The server
 * does the deleting; a window event then tells the rest of the page.
 */
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { CHATS_DELETED_EVENT } from '../../../foundation/state/windowEvents.ts'
import { ConfirmedActionRow } from '../ConfirmedActionRow.tsx'

export function DeleteAllChatsRow() {
  async function deleteAll() {
    const { deleted } = await apiClient.chats.removeAll()
    // Sent even when the count is 0, as a page may still show chats that were already deleted
    // elsewhere.
    window.dispatchEvent(new Event(CHATS_DELETED_EVENT))
    if (deleted === 0) return 'There were no chats to delete.'
    // Larger counts are written with the separators of the user's locale, such as 1,250 in
    // American English.
    return deleted === 1 ? '1 chat deleted.' : `${deleted.toLocaleString()} chats deleted.`
  }
  return (
    <ConfirmedActionRow
      id="chat-delete-all"
      label="Delete all chats"
      question="Delete all chats?"
      text="Every chat and its messages are deleted from this computer. This can't be undone. Your blocks, prompts and settings aren't affected."
      run={deleteAll}
      otherwise="Your chats couldn't be deleted. Try again."
    />
  )
}
