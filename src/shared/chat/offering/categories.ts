/** The groups in which a local model is offered the library tools, and which of them are on. */
import type { ModelToolLevel } from '../../ai/localModel.ts'
import { isPlainObject } from '../../isPlainObject.ts'
import { CHAT_TOOL_CATEGORY_IDS, type ChatToolCategoryId } from '../categoryIds.ts'
import { chatToolInfo } from '../words/toolInfo.ts'

type ChatToolCategory = {
  id: ChatToolCategoryId
  label: string
  description: string
  /** On for a small model, too, where the person hasn't chosen. */
  smallModel: boolean
}

export const CHAT_TOOL_CATEGORIES: readonly ChatToolCategory[] = [
  {
    id: 'guides',
    label: 'Brindlewick guides',
    description: 'Answer questions about using Brindlewick from its user guides.',
    smallModel: true,
  },
  {
    id: 'find',
    label: 'Find',
    description: 'Search the library and read blocks, prompts, folders and libraries.',
    smallModel: true,
  },
  {
    id: 'blocks',
    label: 'Blocks',
    description: 'Create, change and copy blocks.',
    smallModel: true,
  },
  {
    id: 'buildPrompts',
    label: 'Build prompts',
    description:
      'Save a new prompt from blocks, Dynamic or Static, and rename or describe a prompt.',
    smallModel: true,
  },
  {
    id: 'organize',
    label: 'Organize',
    description: 'Create and rename folders, and move blocks and prompts between folders.',
    smallModel: true,
  },
  {
    id: 'tags',
    label: 'Tags',
    description: 'Add tags to blocks and prompts, and remove them.',
    smallModel: true,
  },
  {
    id: 'archive',
    label: 'Archive',
    description: 'Archive blocks and prompts, and bring them back.',
    smallModel: true,
  },
  {
    id: 'delete',
    label: 'Delete',
    description: 'Delete blocks, prompts and folders. Deleted items go to Recently deleted.',
    smallModel: false,
  },
  {
    id: 'advancedPrompts',
    label: 'More prompt tools',
    description:
      "Copy a prompt, replace a prompt's whole composition, fill in a prompt's variables, read Markdown documents, and save, change and read Skills.",
    smallModel: false,
  },
  {
    id: 'browse',
    label: 'Browse everything',
    description: 'List every block or prompt, read settings, and see version history.',
    smallModel: false,
  },
  {
    id: 'variables',
    label: 'Variables',
    description: 'List, create, change and delete variables.',
    smallModel: false,
  },
  {
    id: 'notes',
    label: 'Notes and expected outputs',
    description: 'Read, add, change and delete notes and expected outputs on blocks and prompts.',
    smallModel: false,
  },
  {
    id: 'libraries',
    label: 'Libraries',
    description: 'Move a block or a prompt to another library.',
    smallModel: false,
  },
]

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

export function categorySuitsLevel(id: ChatToolCategoryId, level: ModelToolLevel): boolean {
  const category = CHAT_TOOL_CATEGORIES.find((category) => category.id === id)
  return category !== undefined && (level === 'large' || category.smallModel)
}

export function localToolCategoriesOn(
  choices: ChatLocalTools,
  level: ModelToolLevel,
): Set<ChatToolCategoryId> {
  const isOn = (id: ChatToolCategoryId) => choices[id] ?? categorySuitsLevel(id, level)
  return new Set(CHAT_TOOL_CATEGORY_IDS.filter(isOn))
}

export function categoryOfTool(name: string): ChatToolCategoryId | null {
  return name === 'search_guides' ? 'guides' : (chatToolInfo(name)?.category ?? null)
}

/** Tells which groups of tools a message takes along. */
export function offeredToolsLine(names: readonly string[]): string {
  const offered = new Set(names.map(categoryOfTool))
  const labels = CHAT_TOOL_CATEGORIES.filter(({ id }) => offered.has(id)).map(({ label }) => label)
  if (labels.length === 0) return 'No tools go with this message.'
  return `Tools that go with this message: ${labels.join(', ')}.`
}
