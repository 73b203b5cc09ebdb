import { useState } from 'react'
import type { Prompt } from '../../../shared/items.ts'
import { resolveMarkdown } from '../../../shared/markdown/resolveMarkdown.ts'
import { composeSelectedBlocksText } from '../../../shared/text/blocks.ts'
import { buildVariableMap, type ResolvedText } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { toggleKey } from '../../library/entries/selection.ts'
import type { FoundBlock } from './useBlocksById.ts'

export type BlockChoice = ReturnType<typeof useBlockChoice>

/** The blocks of a dynamic prompt that are to be copied: all of them, but for those left out. */
export function useBlockChoice(prompt: Prompt, found: readonly FoundBlock[]) {
  const { settings } = useSettings()
  const [leftOut, setLeftOut] = useState<ReadonlySet<string>>(new Set())
  const blocks = found.filter(({ block }) => !block.unreadable)
  const isChosen = (blockId: string) => !leftOut.has(blockId)

  return {
    blocks,
    isChosen,
    toggle: (blockId: string) => setLeftOut((held) => toggleKey(held, blockId)),
    /** The text of the chosen ones, as they are now. */
    async read(): Promise<ResolvedText> {
      const ids = new Set(blocks.map(({ block }) => block.id).filter(isChosen))
      const [current, variables] = await Promise.all([
        apiClient.blocks.getSome([...ids]),
        apiClient.variables.news(''),
      ])
      if (current.length < ids.size || current.some(({ unreadable }) => unreadable)) {
        throw new ApiError(
          'One of these blocks can’t be read any more. Copy the others without it.',
        )
      }
      const refs = prompt.blockRefs ?? []
      const byId = new Map(current.map((block) => [block.id, block]))
      const inOrder = refs.flatMap(({ blockId }) => byId.get(blockId) ?? [])
      const text = composeSelectedBlocksText(inOrder, refs, ids, {
        ...settings,
        blockBreakMarks: true,
      })
      const own = variables.items.filter(({ libraryId }) => libraryId === prompt.libraryId)
      return resolveMarkdown(text, buildVariableMap(own))
    },
  }
}
