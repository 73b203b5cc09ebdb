import { isPlainObject } from '../isPlainObject.ts'
import type { Block } from '../items.ts'
import { parseJson } from '../json/parseJson.ts'
import { codeAsSent, isTextList } from '../text/blocksCode.ts'
import { asListed } from '../text/categories.ts'
import { withTag } from '../text/tags.ts'
import { copiedFrom, textFromAi } from './textFromAi.ts'

type Library = {
  /** A block that is there. */
  storedBlock: (id: string) => Pick<Block, 'type' | 'content'> | undefined
  readOthers: () => readonly string[]
  blockTypes: readonly string[]
}

/** Blocks code that an AI wrote, with texts and types as they are to be stored. */
export function codeFromAi(code: string, { storedBlock, readOthers, blockTypes }: Library): string {
  const document = parseJson(code) ?? parseJson(codeAsSent(code))
  if (!isPlainObject(document) || !Array.isArray(document.blocks)) return code
  const copied = copiedFrom(readOthers)
  const blocks = document.blocks.map((block: unknown) => {
    if (!isPlainObject(block)) return block
    const { id, type, content, tags } = block
    const stored = typeof id === 'string' ? storedBlock(id) : undefined
    const given = stored ? [stored.content] : []
    const isOtherType = typeof type === 'string' && type !== stored?.type
    return {
      ...block,
      ...(isOtherType && { type: asListed(type, blockTypes) }),
      ...(isTextList(tags) && { tags: tags.reduce<readonly string[]>(withTag, []) }),
      ...(typeof content === 'string' && { content: textFromAi(content, given, copied) }),
    }
  })
  return JSON.stringify({ ...document, blocks }, null, 2)
}
