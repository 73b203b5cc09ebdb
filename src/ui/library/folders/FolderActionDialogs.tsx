import type { Folder } from '../../../shared/items.ts'
import type { FolderContents } from '../../../shared/schemas/folders.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { folderContents } from '../entries/folderTree.ts'
import { usersLeft } from '../entries/usedBy.ts'
import { LossWarning } from '../removing/UseWarning.tsx'
import { FolderFormDialog } from './FolderFormDialog.tsx'
import { isEmptyFolder } from './folderRules.ts'
import { MoveItemDialog } from './MoveItemDialog.tsx'
import type { FolderActions } from './useFolderActions.ts'

/** The dialogs of a screen's folder menu. */
export function FolderActionDialogs({ actions }: { actions: FolderActions }) {
  const { shown: question, round } = useLastShown(actions.question)
  if (!question) return null
  const dialog = { open: actions.question !== null, onClose: actions.closeQuestion }

  switch (question.about) {
    case 'create':
      return (
        <FolderFormDialog {...dialog} folder={question.place} onSubmit={actions.createFolder} />
      )
    case 'rename':
      return (
        <FolderFormDialog
          {...dialog}
          folder={question.folder}
          onSubmit={(name) => actions.renameFolder(question.folder, name)}
        />
      )
    case 'move':
    case 'copy':
      return (
        <MoveItemDialog
          {...dialog}
          mode={question.about}
          itemName={`"${question.folder.name}"`}
          currentFolderId={question.folder.parentId}
          movedFolders={[question.folder]}
          currentLibraryIds={[question.folder.libraryId]}
          onMove={(folderId) =>
            question.about === 'move'
              ? actions.reparentFolder(question.folder.id, folderId)
              : actions.copyFolder(question.folder, folderId)
          }
        />
      )
    case 'delete':
      return (
        <DeleteFolderDialog
          key={round}
          {...dialog}
          folder={question.folder}
          contents={question.contents}
          onDelete={() => actions.deleteFolder(question.folder, question.contents)}
        />
      )
  }
}

interface DeleteFolderDialogProps {
  open: boolean
  folder: Folder
  contents: FolderContents
  onDelete: () => Promise<void>
  onClose: () => void
}

function DeleteFolderDialog({
  open,
  folder,
  contents,
  onDelete,
  onClose,
}: DeleteFolderDialogProps) {
  const { run, running, problem } = useRequest()
  const isEmpty = isEmptyFolder(contents)
  const { team } = useLibraries().ownersOf([folder])
  const { folders, prompts, archivedBlocks, archivedPrompts } = useAppData()
  const archived = folderContents(folders, archivedBlocks, archivedPrompts, folder.id)
  const archivedCount = archived.blocks.length + archived.prompts.length

  return (
    <QuestionDialog
      open={open}
      title={`Delete folder "${nameInText(folder.name)}"${team ? ` of ${nameInText(team)}` : ''}${isEmpty ? '' : ' and everything inside it'}?`}
      onCancel={() => running || onClose()}
      confirmLabel={team ? 'Delete for everyone' : 'Delete'}
      onConfirm={() => run(() => onDelete().then(onClose))}
      busy={running}
      problem={problem}
    >
      {!isEmpty &&
        `This deletes ${contents.folders.length} subfolder(s), ${contents.blocks.length} block(s), and ${contents.prompts.length} prompt(s). The blocks and prompts go to Recently deleted for 30 days; the folders are gone for good.${team ? ' Only a library owner can restore the items.' : ''}`}
      {archivedCount > 0 && (
        <p className={isEmpty ? undefined : 'mt-3'}>
          {archivedCount === 1
            ? 'An archived item of this folder stays in the archive. Once restored, it is'
            : `${archivedCount} archived items of this folder stay in the archive. Once restored, they are`}{' '}
          in no folder.
        </p>
      )}
      <LossWarning {...usersLeft(contents, { prompts, archivedPrompts })} />
    </QuestionDialog>
  )
}
