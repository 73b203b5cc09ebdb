import type { ListedBlock, SavedBlock } from '../../shared/items.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import { MissingItem } from '../items/MissingItem.tsx'
import { useEditMode } from '../items/useEditMode.ts'
import { DetailPane, EmptyDetailPane } from '../library/DetailPane.tsx'
import { returnToList } from '../library/paneFocus.ts'
import { BlockCreateForm } from './BlockCreateForm.tsx'
import { BlockEditForm } from './BlockEditForm.tsx'
import { BlockView } from './BlockView.tsx'

interface BlockDetailPaneProps {
  /** Null while none is open, or the open one isn't in the list. */
  block: ListedBlock | null
  openId: string | null
  initialMode: OpenRequest['mode']
  /** Shows the form for a new block. */
  creating: boolean
  onClose: () => void
  onCreated: (block: SavedBlock) => void
}

/** One block, to read or to edit. Its owner makes it anew for each block that it opens. */
export function BlockDetailPane({
  block,
  openId,
  initialMode,
  creating,
  onClose,
  onCreated,
}: BlockDetailPaneProps) {
  const guardPane = useScreenGuard()
  // A damaged text can't be edited, only restored.
  const [editing, setEditing] = useEditMode(
    initialMode === 'edit' && !block?.unreadable,
    block !== null,
  )

  function close() {
    guardPane(() => {
      returnToList()
      onClose()
    })
  }
  function content() {
    if (!block) return <BlockCreateForm onCreated={onCreated} onCancelled={close} />
    return editing ? (
      <BlockEditForm block={block} onDone={() => setEditing(false)} />
    ) : (
      <BlockView block={block} onEdit={() => guardPane(() => setEditing(true))} onClose={close} />
    )
  }

  if (!block && !creating) {
    if (openId) return <MissingItem kind="block" id={openId} onClose={close} />
    return <EmptyDetailPane>Select a block to view it here.</EmptyDetailPane>
  }
  return (
    <DetailPane key={String(editing)} label={block?.name ?? 'New block'}>
      {content()}
    </DetailPane>
  )
}
