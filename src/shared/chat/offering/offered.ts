/** Which tools go with a message of a chat, by name. */

import type { ChatToolCategoryId } from '../categoryIds.ts'
import {
  CHAT_TOOL_INFO,
  GUIDE_TOOL,
  LIBRARY_TOOL_NAMES,
  type LibraryToolName,
} from '../words/toolInfo.ts'
import { routeToolCategories } from './routing.ts'

export type ToolChoice = {
  /** The local model gets only what the message calls for. */
  local: boolean
  /** What AI apps may do. Chat obeys it like any of them. */
  mode: 'off' | 'read-only' | 'full'
  localOn: ReadonlySet<ChatToolCategoryId>
  /** The person's last two messages, the one to answer last. */
  routingTexts: readonly string[]
  /** What the chat's built-in skill can't do without. */
  forced?: ReadonlySet<ChatToolCategoryId>
}

export function chatToolsOffered(choice: ToolChoice): string[] {
  const allowed = LIBRARY_TOOL_NAMES.filter((name) => isAllowed(name, choice.mode))
  if (!choice.local) return [GUIDE_TOOL.name, ...allowed]
  const routed = routeToolCategories(choice.routingTexts, choice.localOn, choice.forced)
  return [
    ...(routed.has('guides') ? [GUIDE_TOOL.name] : []),
    ...allowed.filter((name) => routed.has(CHAT_TOOL_INFO[name].category)),
  ]
}

/** What the instructions of a chat tell the model that it can do. */
export function offeredToolKinds(names: readonly string[]): { library: boolean; guides: boolean } {
  return {
    library: names.some((name) => name !== GUIDE_TOOL.name),
    guides: names.includes(GUIDE_TOOL.name),
  }
}

function isAllowed(name: LibraryToolName, mode: ToolChoice['mode']): boolean {
  if (mode === 'off') return false
  const changesLibrary = CHAT_TOOL_INFO[name].ask !== undefined
  return mode === 'full' || !changesLibrary
}
