import { isPlainObject } from '../isPlainObject.ts'
import { parseJson } from '../json/parseJson.ts'
import { codeAsSent } from '../text/blocksCode.ts'
import { textFromAi } from './textFromAi.ts'

/** Blocks code that an AI wrote, with the texts to store. `storedText` gives that of a block that is there. */
export function codeFromAi(
  code: string,
  storedText: (blockId: string) => string | undefined,
  readOthers: () => readonly string[],
): string {
  const document = parseJson(code) ?? parseJson(codeAsSent(code))
  if (!isPlainObject(document) || !Array.isArray(document.blocks)) return code
  const blocks = document.blocks.map((block: unknown) => {
    if (!isPlainObject(block) || typeof block.content !== 'string') return block
    const stored = typeof block.id === 'string' ? storedText(block.id) : undefined
    const content = textFromAi(block.content, stored === undefined ? [] : [stored], readOthers)
    return { ...block, content }
  })
  return JSON.stringify({ ...document, blocks }, null, 2)
}
