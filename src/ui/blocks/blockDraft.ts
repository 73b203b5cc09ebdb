import type { BlockFieldsDraft } from '../items/form/blockFields.ts'

/** A block as it stands in a form. */
export type BlockDraft = BlockFieldsDraft

export function isReadyToSave({ name, content, type }: BlockDraft): boolean {
  return name.trim() !== '' && content.trim() !== '' && type !== ''
}

/** Whether a new block holds anything that the person would miss. */
export function isStarted({ name, content, tags }: BlockDraft): boolean {
  return name.trim() !== '' || content.trim() !== '' || tags.length > 0
}
