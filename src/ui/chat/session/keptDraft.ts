import { apiClient } from '../../foundation/api/apiClient.ts'
import type { ChatStore } from './ChatStore.ts'

/** Typing pauses this long between two savings. */
const KEEP_AFTER_MS = 500

/** Brings back the message that was being written when the window closed, and keeps it from then on. */
export async function keepDraft(store: ChatStore) {
  let kept = await apiClient.chats.draft().then(
    ({ text }) => text,
    () => '',
  )
  if (kept !== '' && store.state.draft === '') store.change({ draft: kept })
  let timer: ReturnType<typeof setTimeout> | undefined

  function keep() {
    timer = undefined
    const { draft } = store.state
    if (draft === kept) return
    kept = draft
    apiClient.chats.keepDraft(draft).catch(() => {
      kept = '' // The next key tries again.
    })
  }
  store.subscribe((isPiece) => {
    if (isPiece || store.state.draft === kept) return
    // What was sent must not come back.
    if (store.state.draft === '') {
      clearTimeout(timer)
      keep()
    } else timer ??= setTimeout(keep, KEEP_AFTER_MS)
  })
  keep()
}
