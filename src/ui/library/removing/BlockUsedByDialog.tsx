import { ArrowRight, Link } from 'lucide-react'
import type { Block, ListedPrompt } from '../../../shared/items.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { canOpenItem } from '../../foundation/state/screens.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { folderPathLabel } from '../entries/folderTree.ts'
import { promptsReferencingBlock } from '../entries/usedBy.ts'

interface BlockUsedByDialogProps {
  /** Null while the dialog is closed. */
  block: Block | null
  onClose: () => void
}

/** Names the dynamic prompts that a block is part of. */
export function BlockUsedByDialog({ block, onClose }: BlockUsedByDialogProps) {
  const { prompts } = useAppData()
  const { guardCurrentScreen, openItem } = useNavigation()
  const { shown } = useLastShown(block)
  if (!shown) return null
  const users = promptsReferencingBlock(shown.id, prompts)

  function open({ id }: ListedPrompt) {
    onClose()
    guardCurrentScreen(() => openItem('prompt', id))
  }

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
          {users.map((prompt) => (
            <li key={prompt.id}>
              {canOpenItem('prompt') ? (
                <button
                  type="button"
                  onClick={() => open(prompt)}
                  className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2 rounded-row px-2 py-1 text-left hover:bg-hover"
                >
                  <PromptPlace prompt={prompt} />
                  <ArrowRight aria-hidden className="text-text-3" />
                </button>
              ) : (
                <PromptPlace prompt={prompt} />
              )}
            </li>
          ))}
        </ul>
      </DialogContent>
    </Dialog>
  )
}

function PromptPlace({ prompt: { name, folderId } }: { prompt: ListedPrompt }) {
  const { folders } = useAppData()
  return (
    <span className="min-w-0 flex-1">
      <span title={name} className="block truncate font-medium">
        {name}
      </span>
      <span className="block truncate text-caption text-text-3">
        {folderPathLabel(folders, folderId)}
      </span>
    </span>
  )
}
