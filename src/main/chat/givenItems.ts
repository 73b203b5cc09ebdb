/** What the models of the chats know of the library. Nothing of it outlives the back end. */
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'

/** They hold whole texts. A chat that was left out begins anew: its next card shows what is there. */
const MAX_CHATS = 20

const chats = new Map<string, GivenItems>()

export function itemsGivenTo(chatId: string): GivenItems {
  const given = chats.get(chatId) ?? new GivenItems()
  // The one that is used stands last.
  chats.delete(chatId)
  chats.set(chatId, given)
  const [oldest] = chats.keys()
  if (chats.size > MAX_CHATS && oldest !== undefined) chats.delete(oldest)
  return given
}

/** Of all chats, without an id. */
export function forgetItemsGivenTo(chatId?: string) {
  if (chatId === undefined) chats.clear()
  else chats.delete(chatId)
}
