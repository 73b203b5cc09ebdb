import type { ChatMessage } from '../../../shared/chat/chats.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'

/**
 * What the prompts and blocks are called that a chat has run; null for one that is gone. What is
 * archived is read only where one of them may be there.
 */
export function useRanNames(messages: readonly ChatMessage[]): (id: string) => string | null {
  const { blocks, archivedBlocks, prompts, archivedPrompts, reloadArchived } = useAppData()
  const lists = [prompts, archivedPrompts, blocks, archivedBlocks]
  // Most chats have run none: then no list is gone through.
  const nameOf = (id: string) => {
    const holder = lists.find((items) => namesById(items).has(id))
    return (holder && namesById(holder).get(id)) ?? null
  }
  const unknown = messages.find(({ promptId }) => promptId && nameOf(promptId) === null)?.promptId
  useAnswer(async () => unknown && (await reloadArchived()), [unknown])
  return nameOf
}

const namesById = cachedPer(
  (items: readonly { id: string; name: string }[]) =>
    new Map(items.map(({ id, name }) => [id, name])),
)
