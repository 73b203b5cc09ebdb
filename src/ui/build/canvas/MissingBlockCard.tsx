import { memo } from 'react'
import { missingBlock } from '../../../shared/text/blocks.ts'
import { CanvasCard, type CardPlace } from './CanvasCard.tsx'

interface MissingBlockCardProps extends CardPlace {
  /** As `CanvasBlocks` has it. */
  lastName: string | null
}

/** Keeps the place of a block that is deleted or out of reach. */
export const MissingBlockCard = memo(({ lastName, ...place }: MissingBlockCardProps) => {
  const { content } = missingBlock(lastName)
  return (
    <CanvasCard
      {...place}
      noun="block"
      name={content}
      removal={{ label: 'Remove block from canvas', hint: 'Remove from prompt' }}
      head={
        <h3 title={content} className="truncate text-text-3">
          {content}
        </h3>
      }
    />
  )
})
