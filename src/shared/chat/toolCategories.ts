/** The groups in which a local model is offered the library tools. */
import { isPlainObject } from '../isPlainObject.ts'

export const CHAT_TOOL_CATEGORY_IDS = [
  'guides',
  'find',
  'blocks',
  'buildPrompts',
  'organize',
  'tags',
  'archive',
  'delete',
  'advancedPrompts',
  'browse',
  'variables',
  'notes',
  'libraries',
] as const

type ChatToolCategoryId = (typeof CHAT_TOOL_CATEGORY_IDS)[number]

/** The categories that the person switched; any other follows the installed model's default. */
export type ChatLocalTools = Partial<Record<ChatToolCategoryId, boolean>>

export function normalizeChatLocalTools(stored: unknown): ChatLocalTools {
  const choices: ChatLocalTools = {}
  if (!isPlainObject(stored)) return choices
  for (const id of CHAT_TOOL_CATEGORY_IDS) {
    const on = stored[id]
    if (typeof on === 'boolean') choices[id] = on
  }
  return choices
}
