const TAG_COLOR_PALETTE = [
  '#ef4444',
  '#f97316',
  '#f59e0b',
  '#84cc16',
  '#22c55e',
  '#14b8a6',
  '#06b6d4',
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
] as const

/** A tag's colour comes from its characters: the same everywhere, with nothing to store. */
export function tagColor(tag: string): string {
  const text = tag.normalize('NFC') // not those that one keyboard takes for an accent
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) >>> 0
  return TAG_COLOR_PALETTE[hash % TAG_COLOR_PALETTE.length]!
}
