import { Link } from 'lucide-react'
import type { Block } from '../../../shared/items.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useAppData } from '../../foundation/useAppData.tsx'
import { folderPathLabel } from '../folderTree.ts'
import { promptsReferencingBlock } from '../usedBy.ts'
import { useLastShown } from '../useLastShown.ts'

interface BlockUsedByDialogProps {
  /** Null while the dialog is closed. */
  block: Block | null
  onClose: () => void
}

/** Names the dynamic prompts that a block is part of. */
export function BlockUsedByDialog({ block, onClose }: BlockUsedByDialogProps) {
  const { prompts, folders } = useAppData()
  const { shown } = useLastShown(block)
  if (!shown) return null
  const users = promptsReferencingBlock(shown.id, prompts)

  return (
    <Dialog open={block !== null} onOpenChange={onClose}>
      <DialogContent className="max-h-[80dvh]">
        <DialogHeader>
          <DialogTitle>
            <Link aria-hidden className="mr-2 inline-block align-[-0.15em] text-text-2" />
            Used by — {shown.name}
          </DialogTitle>
          <DialogDescription>
            Dynamic prompts composed from this block. Archived prompts aren't shown.
          </DialogDescription>
        </DialogHeader>
        {users.length === 0 && <p>Not used by any prompts yet.</p>}
        <ul className="flex flex-col gap-3 empty:hidden">
          {users.map(({ id, name, folderId }) => (
            <li key={id}>
              <p title={name} className="truncate font-medium">
                {name}
              </p>
              <p className="truncate text-caption text-text-3">
                {folderPathLabel(folders, folderId)}
              </p>
            </li>
          ))}
        </ul>
      </DialogContent>
    </Dialog>
  )
}
