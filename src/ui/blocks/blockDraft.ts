import type { Block } from '../../shared/items.ts'
import { sameTags } from '../items/editTags.ts'

/** A block as it stands in a form. */
export interface BlockDraft {
  name: string
  content: string
  type: string
  tags: readonly string[]
  /** Only a new block gets its place here. */
  folderId?: string | null
}

export function isReadyToSave({ name, content, type }: BlockDraft): boolean {
  return name.trim() !== '' && content.trim() !== '' && type !== ''
}

/** Whether a new block holds anything that the person would miss. */
export function isStarted({ name, content, tags }: BlockDraft): boolean {
  return name.trim() !== '' || content.trim() !== '' || tags.length > 0
}

export function differsFromBlock(draft: BlockDraft, block: Block): boolean {
  return (
    draft.name !== block.name ||
    draft.content !== block.content ||
    draft.type !== block.type ||
    !sameTags(draft.tags, block.tags)
  )
}
