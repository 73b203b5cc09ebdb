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

export type ChatToolCategoryId = (typeof CHAT_TOOL_CATEGORY_IDS)[number]
