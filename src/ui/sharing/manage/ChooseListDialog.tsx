import { useState } from 'react'
import type { MemberListSide } from '../../../shared/schemas/sharing.ts'
import { listWords } from '../../../shared/text/listWords.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Radio, RadioGroup } from '../../foundation/controls/RadioGroup.tsx'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'

interface ChooseListDialogProps {
  libraryId: string
  onClose: () => void
}

/** Two computers have each put out the other: the person says which list of members this one follows. */
export function ChooseListDialog({ libraryId, onClose }: ChooseListDialogProps) {
  const { entries, refresh } = useLibraries()
  const { reloadAll } = useReloads()
  const { answer: lists = [], problem: readProblem } = useAnswer(
    () => apiClient.libraries.lists(libraryId),
    [libraryId],
  )
  const [pickedId, setPickedId] = useState<string | null>(null)
  const { change, running, problem } = useChange()
  const listId = pickedId ?? lists.find(({ isFollowed }) => isFollowed)?.id ?? null
  const entry = entries.find(({ library }) => library.id === libraryId)
  const isOwn = entry?.library.kind === 'personal' || entry?.sync?.primary

  const choose = (id: string) =>
    change({
      send: () => apiClient.libraries.chooseList(libraryId, id),
      keep: onClose,
      follow: () => Promise.all([refresh(), reloadAll()]),
    })
  return (
    <SharingDialog
      title={`Who is in ${entry?.library.name ?? 'the library'}?`}
      description="Two lists contradict each other. One may come from a lost or stolen computer."
      onClose={onClose}
      locked={running}
      problem={problem || readProblem}
    >
      <p>
        {isOwn
          ? 'Choose the list that has removed the computer you lost.'
          : 'Ask the primary owner in person which computer was lost. Then choose the list that has removed it.'}{' '}
        You can choose again later.
      </p>
      <RadioGroup aria-label="List to follow" value={listId} onValueChange={setPickedId}>
        {lists.map((list) => (
          <Radio key={list.id} value={list.id} disabled={list.isDeleted}>
            {removedText(list)}
            <span className="block text-small text-text-3">{standingText(list)}</span>
          </Radio>
        ))}
      </RadioGroup>
      <DialogButtons guides={['sync-problems']}>
        <Button variant="outline" disabled={running} onClick={onClose}>
          Cancel
        </Button>
        <Button busy={running} disabled={!listId} onClick={() => listId && choose(listId)}>
          Follow this list
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

function removedText({ removed }: MemberListSide): string {
  return removed.length > 0 ? `Removed: ${listWords(removed)}` : 'No computer was removed'
}

function standingText({ approvingPc, isDeleted, isFollowed }: MemberListSide): string {
  if (isDeleted) {
    return 'It deletes the library for everyone. If that is right, take the library off this computer.'
  }
  const approving = approvingPc ? `${approvingPc} approves changes.` : ''
  return isFollowed ? `${approving} This computer follows it now.`.trim() : approving
}
