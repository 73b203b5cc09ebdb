import type { ReactNode } from 'react'
import type { ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import { missingBlock } from '../../../shared/text/blocks.ts'
import { Message } from '../../foundation/controls/Message.tsx'

interface MissingBlockWarningProps {
  removed?: ResolvedPrompt['removed']
  unavailable?: ResolvedPrompt['unavailable']
  /** Buttons under the text. */
  action?: ReactNode
}

/** Says what stands in the place of blocks that a prompt can't use; nothing when it can use all. */
export function MissingBlockWarning({
  removed = [],
  unavailable = [],
  action,
}: MissingBlockWarningProps) {
  // Of a block that is here, it is the text that can't be read.
  const damaged = unavailable.filter(({ libraryId }) => libraryId !== null)
  const elsewhere = unavailable.filter(({ libraryId }) => libraryId === null)
  if (removed.length === 0 && unavailable.length === 0) return null
  return (
    <Message kind="problem" action={action}>
      <div className="flex flex-col gap-1.5">
        {removed.length > 0 && <RemovedBlocks blocks={removed} />}
        {elsewhere.length > 0 && (
          <p>
            {elsewhere.length === 1
              ? 'A block in this prompt is in a library that isn’t on this PC. It stays in the prompt, and shows here as '
              : `${elsewhere.length} blocks in this prompt are in a library that isn’t on this PC. They stay in the prompt, and show here as `}
            <code>[Block unavailable]</code>. Join that library under Settings → Libraries & sharing
            to have {elsewhere.length === 1 ? 'its text' : 'their texts'}.
          </p>
        )}
        {damaged.length > 0 && (
          <p>
            {damaged.length === 1
              ? 'The text of a block in this prompt is damaged and can’t be read. It shows as '
              : `The texts of ${damaged.length} blocks in this prompt are damaged and can’t be read. They show as `}
            <code>[Block unavailable]</code> until an earlier version is restored.
          </p>
        )}
      </div>
    </Message>
  )
}

function RemovedBlocks({ blocks }: { blocks: NonNullable<ResolvedPrompt['removed']> }) {
  const names = blocks.flatMap(({ name }) => name || [])
  const named = names.length > 0 ? `: ${names.join(', ')}` : ''
  const placeholder = <code>{missingBlock(blocks[0].name ?? '').content}</code>
  return blocks.length === 1 ? (
    <p>
      A block in this prompt was deleted{named}. It shows as {placeholder} until you take it out of
      the prompt, or a library owner restores it from Recently deleted.
    </p>
  ) : (
    <p>
      {blocks.length} blocks in this prompt were deleted{named}. They show as {placeholder} and so
      on until you take them out of the prompt, or a library owner restores them from Recently
      deleted.
    </p>
  )
}
