import { ArrowRight, Link } from 'lucide-react'
import type { ListedPrompt } from '../../../shared/items.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { folderPathLabel } from '../entries/folderTree.ts'
import { promptsReferencingBlock, setsReferencingPrompt } from '../entries/usedBy.ts'

interface UsedByDialogProps {
  /** Null while the dialog is closed. */
  item: { id: string; name: string } | null
  onClose: () => void
}

/** Names the dynamic prompts that a block is part of. */
export function BlockUsedByDialog(props: UsedByDialogProps) {
  return (
    <UsedByDialog
      {...props}
      description="Dynamic prompts composed from this block. Archived prompts aren't shown."
      nobody="Not used by any prompts yet."
      usersOf={promptsReferencingBlock}
    />
  )
}

/** Names the prompt sets that run a prompt. */
export function PromptUsedByDialog(props: UsedByDialogProps) {
  return (
    <UsedByDialog
      {...props}
      description="Prompt sets that run this prompt. Archived sets aren't shown."
      nobody="Not used by any prompt sets yet."
      usersOf={setsReferencingPrompt}
    />
  )
}

interface UsersProps {
  description: string
  /** In place of the list when there is nobody on it. */
  nobody: string
  usersOf: typeof promptsReferencingBlock
}

function UsedByDialog({
  item,
  onClose,
  description,
  nobody,
  usersOf,
}: UsedByDialogProps & UsersProps) {
  const { prompts, folders } = useAppData()
  const { guardCurrentScreen, openItem } = useNavigation()
  const { shown } = useLastShown(item)
  if (!shown) return null
  const users = usersOf(shown.id, prompts)

  function open({ id }: ListedPrompt) {
    onClose()
    guardCurrentScreen(() => openItem('prompt', id))
  }

  return (
    <Dialog open={item !== null} onOpenChange={onClose}>
      <DialogContent className="max-h-[80dvh]">
        <DialogHeader>
          <DialogTitle>
            <Link aria-hidden className="mr-2 inline-block align-[-0.15em] text-text-2" />
            Used by — {shown.name}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {users.length === 0 && <p>{nobody}</p>}
        <ul className="flex flex-col gap-3 empty:hidden">
          {users.map((prompt) => (
            <li key={prompt.id}>
              <button
                type="button"
                onClick={() => open(prompt)}
                className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2 rounded-row px-2 py-1 text-left hover:bg-hover"
              >
                <span className="min-w-0 flex-1">
                  <span title={prompt.name} className="block truncate font-medium">
                    {prompt.name}
                  </span>
                  <span className="block truncate text-caption text-text-3">
                    {folderPathLabel(folders, prompt.folderId)}
                  </span>
                </span>
                <ArrowRight aria-hidden className="text-text-3" />
              </button>
            </li>
          ))}
        </ul>
      </DialogContent>
    </Dialog>
  )
}
