import type { ListedPrompt } from '../../../shared/items.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { placeLabel } from '../entries/folderTree.ts'
import { promptsReferencingBlock, setsReferencingPrompt } from '../entries/usedBy.ts'
import { LibraryMark } from '../LibraryBadge.tsx'
import { UsedByFrame, UserButton } from './UsedByFrame.tsx'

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
    <UsedByFrame open={item !== null} name={shown.name} description={description} onClose={onClose}>
      {users.length === 0 && <p>{nobody}</p>}
      <ul className="flex flex-col gap-3 empty:hidden">
        {users.map((prompt) => (
          <li key={prompt.id}>
            <UserButton
              name={prompt.name}
              badges={<LibraryMark libraryId={prompt.libraryId} />}
              onOpen={() => open(prompt)}
            >
              <span dir="auto" className="block truncate text-caption text-text-3">
                {placeLabel(folders, prompt.libraryId, prompt.folderId)}
              </span>
            </UserButton>
          </li>
        ))}
      </ul>
    </UsedByFrame>
  )
}
