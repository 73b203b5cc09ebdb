import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { itemTarget } from '../../foundation/state/screens.ts'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import type { HeldEdits } from './useEdits.ts'
import { useItemSave } from './useItemSave.ts'

interface Editing<Saved extends { id: string }> {
  kind: 'block' | 'prompt'
  id: string
  name: string
  /** What `useEdits` holds. */
  held: HeldEdits<unknown, unknown>
  hasEdits: boolean
  canSave: boolean
  send: (aiRunId: string | undefined) => Promise<Saved>
  reload: () => Promise<unknown>
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

/** What the form of a block or prompt holds. */
export interface HeldItemEdits extends HeldEdits<unknown, unknown> {
  acceptedRun: AcceptedAiRun | null
}

/** Names the form of an item, for what it held. */
export function editKey(kind: 'block' | 'prompt', id: string): string {
  return `${kind} ${id}`
}

/** How a stored block or prompt is edited; gives what its `ItemForm` needs for that. */
export function useEditForm<Saved extends { id: string }>({
  kind,
  id,
  name,
  held,
  hasEdits,
  canSave,
  send,
  reload,
  onDone,
}: Editing<Saved>) {
  const key = editKey(kind, id)
  const returned = useReturnedText<HeldItemEdits>(key)
  const acceptedRun = useAcceptedRun(kind, id, returned?.acceptedRun)
  const allHeld: HeldItemEdits = { ...held, acceptedRun: acceptedRun.latest }
  const question = {
    title: 'Discard your changes?',
    text: `You'll lose the edits you've made to this ${kind}. Keep editing to go back and save.`,
    discardLabel: 'Discard Changes',
  }
  const guard = useLeaveGuard(hasEdits, question, {
    text: {
      key,
      held: allHeld,
      what: `“${name}”`,
      changes: id,
      target: itemTarget(kind, id, 'edit'),
    },
  })
  const { save, saving, problem } = useItemSave(guard)

  function onSave() {
    if (!canSave) return
    save({ send: () => send(acceptedRun.forSave()), reload, word: kind, finish: onDone })
  }
  // While it is being saved, it can't be cancelled.
  const onCancel = () => saving || guard.guardOthers(onDone)
  useScreenHandle({ cancelEdit: onCancel })

  const form = { canSave, saving, problem, onSave, onCancel, noteFocus: guard.noteFocus }
  return { form, onAccept: acceptedRun.remember }
}
