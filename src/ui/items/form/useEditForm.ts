import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useItemSave } from './useItemSave.ts'

interface Editing<Saved extends { id: string }> {
  kind: 'block' | 'prompt'
  id: string
  hasEdits: boolean
  canSave: boolean
  send: (aiRunId: string | undefined) => Promise<Saved>
  reload: () => Promise<unknown>
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

/** How a stored block or prompt is edited; gives what its `ItemForm` needs for that. */
export function useEditForm<Saved extends { id: string }>({
  kind,
  id,
  hasEdits,
  canSave,
  send,
  reload,
  onDone,
}: Editing<Saved>) {
  const guard = useLeaveGuard(hasEdits, {
    title: 'Discard your changes?',
    text: `You'll lose the edits you've made to this ${kind}. Keep editing to go back and save.`,
    discardLabel: 'Discard Changes',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun(kind, id)

  function onSave() {
    if (!canSave) return
    save({ send: () => send(acceptedRun.forSave()), reload, word: kind, finish: onDone })
  }
  // While it is being saved, it can't be cancelled.
  const onCancel = () => saving || guard.guardOthers(onDone)
  useScreenHandle({ save: onSave, cancelEdit: onCancel })

  const form = { canSave, saving, problem, onSave, onCancel, noteFocus: guard.noteFocus }
  return { form, onAccept: acceptedRun.remember }
}
