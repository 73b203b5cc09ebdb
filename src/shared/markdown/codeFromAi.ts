import { isPlainObject } from '../isPlainObject.ts'
import { parseJson } from '../json/parseJson.ts'
import { codeAsSent } from '../text/blocksCode.ts'
import { textFromAi, wordsOfOthers } from './textFromAi.ts'

type Library = {
  /** The text of a block that is there. */
  storedText: (blockId: string) => string | undefined
  readOthers: () => readonly string[]
  /** As the library writes the type of a new block. */
  typeOf?: (type: string) => string
}

/** Blocks code that an AI wrote, with the texts to store. */
export function codeFromAi(
  code: string,
  { storedText, readOthers, typeOf = (type) => type }: Library,
): string {
  const document = parseJson(code) ?? parseJson(codeAsSent(code))
  if (!isPlainObject(document) || !Array.isArray(document.blocks)) return code
  const others = wordsOfOthers(readOthers)
  const blocks = document.blocks.map((block: unknown) => {
    if (!isPlainObject(block) || typeof block.content !== 'string') return block
    const stored = typeof block.id === 'string' ? storedText(block.id) : undefined
    const content = textFromAi(block.content, stored === undefined ? [] : [stored], others)
    const isNew = typeof block.type === 'string' && !Object.hasOwn(block, 'id')
    return { ...block, content, ...(isNew && { type: typeOf(String(block.type)) }) }
  })
  return JSON.stringify({ ...document, blocks }, null, 2)
}
