import { type Ref, useState } from 'react'
import type { Block, ListedBlock } from '../../shared/items.ts'
import { keepFocus } from '../foundation/controls/keepFocus.ts'
import { guardDrafts } from '../foundation/draftGuards.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import type { DetailPaneHandle } from '../library/contracts.ts'
import { returnToList } from '../library/returnToList.ts'
import { BlockCreateForm } from './BlockCreateForm.tsx'
import { BlockEditForm } from './BlockEditForm.tsx'
import { BlockView } from './BlockView.tsx'

interface BlockDetailPaneProps {
  ref: Ref<DetailPaneHandle>
  /** Null while none is open. */
  block: ListedBlock | null
  initialMode: OpenRequest['mode']
  /** Shows the form for a new block. */
  creating: boolean
  onClose: () => void
  onCreated: (block: Block) => void
}

/** One block, to read or to edit. Its owner makes it anew for each block that it opens. */
export function BlockDetailPane({
  ref,
  block,
  initialMode,
  creating,
  onClose,
  onCreated,
}: BlockDetailPaneProps) {
  const [editing, setEditing] = useState(initialMode === 'edit')
  const { shown: lastBlock } = useLastShown(block)
  // Another computer may take a block away while it is edited here: the edits stay.
  const shown = block ?? (editing ? lastBlock : null)

  function close() {
    guardDrafts(() => {
      returnToList()
      onClose()
    })
  }
  function content() {
    if (!shown) return <BlockCreateForm ref={ref} onCreated={onCreated} onCancelled={close} />
    return editing ? (
      <BlockEditForm ref={ref} block={shown} onDone={() => setEditing(false)} />
    ) : (
      <BlockView
        ref={ref}
        block={shown}
        onEdit={() => guardDrafts(() => setEditing(true))}
        onClose={close}
      />
    )
  }

  if (!shown && !creating) {
    return (
      <p className="flex h-full items-center justify-center px-5 pb-[12%] text-center text-text-3">
        Select a block to view it here.
      </p>
    )
  }
  return (
    <div
      key={String(editing)}
      ref={keepFocus}
      tabIndex={-1}
      data-detail-pane
      className="h-full outline-none"
    >
      {content()}
    </div>
  )
}
