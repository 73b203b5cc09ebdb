import { isAiProviderId } from '../../../shared/ai/providers.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import { type ChatState, type ChatStore, NOTHING_PENDING } from './ChatStore.ts'

/** Typing pauses this long between two savings. */
const KEEP_AFTER_MS = 500
const PENDING_KEY = 'brindlewick.chat.pending'

/**
 * Brings back the message that was being written when the window closed, and keeps it from then on.
 * With it comes what was chosen for a new chat: nobody else than the chosen provider may get it.
 */
export async function keepDraft(store: ChatStore) {
  let kept = await apiClient.chats.draft().then(
    ({ text }) => text,
    () => '',
  )
  if (kept !== '' && store.state.draft === '') {
    const { pending } = store.state
    const isUntouched = pending === NOTHING_PENDING
    store.change({ draft: kept, pending: isUntouched ? readPending() : pending })
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  let keptPending: ChatState['pending'] | undefined

  /** Also what is on its way: nobody else has it before the reply begins. */
  function text(): string {
    const { sending, draft } = store.state
    return [sending, draft].filter((part) => part !== '').join('\n\n')
  }
  function keep() {
    timer = undefined
    if (text() === kept) return
    kept = text()
    apiClient.chats.keepDraft(kept).catch(() => {
      kept = '' // The next key tries again.
    })
  }
  function keepPending() {
    const { pending } = store.state
    if (pending === keptPending) return
    keptPending = pending
    writeStored(PENDING_KEY, JSON.stringify(pending))
  }
  store.subscribe((isPiece) => {
    if (isPiece) return
    keepPending()
    if (text() === kept) return
    // What was sent must not come back.
    if (text() === '') {
      clearTimeout(timer)
      keep()
    } else timer ??= setTimeout(keep, KEEP_AFTER_MS)
  })
  keepPending()
  keep()
}

function readPending(): ChatState['pending'] {
  const stored = parseJson(readStoredText(PENDING_KEY) ?? '')
  if (!isPlainObject(stored)) return NOTHING_PENDING
  const { provider, model, skillId } = stored
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return {
    provider: isAiProviderId(provider) ? provider : null,
    model: text(model),
    skillId: text(skillId),
  }
}
