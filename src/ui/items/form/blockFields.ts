import type { Block } from '../../../shared/items.ts'

/** What a person writes of a stored block. */
export type BlockFields = Pick<Block, 'name' | 'type' | 'content' | 'tags'>

/** The same in a form. */
export type BlockFieldsDraft = Omit<BlockFields, 'tags'> & { tags: readonly string[] }

export function blockFieldsOf({ name, type, content, tags }: BlockFields): BlockFieldsDraft {
  return { name, type, content, tags }
}

export function blockFieldsToSave(draft: BlockFieldsDraft): BlockFields {
  const { name, type, content, tags } = draft
  return { name: name.trim(), type, content, tags: [...tags] }
}
