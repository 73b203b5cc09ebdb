import { useState } from 'react'
import type { ListedBlock } from '../../shared/items.ts'
import { EvaluateButton } from '../assist/evaluation/EvaluateButton.tsx'
import { EvaluationCard } from '../assist/evaluation/EvaluationCard.tsx'
import { useEvaluation } from '../assist/evaluation/useEvaluation.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { ItemHeader } from '../items/form/ItemHeader.tsx'
import { BlockVersionHistoryDialog } from '../items/versions/BlockVersionHistoryDialog.tsx'
import { blockToEntry } from '../library/entries/entries.ts'

interface BlockHeaderProps {
  block: ListedBlock
  /** As it reads once it is copied; undefined when that can't be told. */
  text: string | undefined
  onEdit: () => void
  onClose: () => void
}

export function BlockHeader({ block, text, onEdit, onClose }: BlockHeaderProps) {
  const [showsHistory, setShowsHistory] = useState(false)
  const evaluation = useEvaluation({ kind: 'block', id: block.id, text })
  return (
    <ItemHeader
      entry={blockToEntry(block)}
      // A damaged text can't be edited, only restored.
      edit={block.unreadable ? undefined : { label: 'Edit block', hint: 'Edit', onSelect: onEdit }}
      onShowHistory={() => setShowsHistory(true)}
      onClose={onClose}
      badges={<Badge>{block.type}</Badge>}
    >
      {!block.unreadable && <EvaluateButton evaluation={evaluation} />}
      <EvaluationCard evaluation={evaluation} />
      <BlockVersionHistoryDialog
        block={showsHistory ? block : null}
        onClose={() => setShowsHistory(false)}
      />
    </ItemHeader>
  )
}
