import { useState } from 'react'
import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import type { Place } from '../../foundation/state/appFilters.ts'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useHeldExpectedOutputs } from '../expectedOutputs/useHeldExpectedOutputs.ts'
import { useItemSave } from './useItemSave.ts'
import { useNewPlace } from './useNewPlace.ts'

interface Creation<Saved extends { id: string }> {
  kind: 'block' | 'prompt'
  /** It holds something that the person would miss. */
  isStarted: boolean
  canSave: boolean
  send: (place: Place, aiRunId: string | undefined) => Promise<Saved>
  reload: () => Promise<unknown>
  onCreated: (saved: Saved) => void
  onCancelled: () => void
}

/** How a new block or prompt is written; gives what its `ItemForm` needs for that. */
export function useCreateForm<Saved extends { id: string }>({
  kind,
  isStarted,
  canSave,
  send,
  reload,
  onCreated,
  onCancelled,
}: Creation<Saved>) {
  const heldOutputs = useHeldExpectedOutputs(kind)
  /** The item is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ saved: Saved; warning: string } | null>(null)
  const isBegun = isStarted || heldOutputs.entries.length > 0
  const newPlace = useNewPlace(isBegun)
  const guard = useLeaveGuard(!incomplete && isBegun, {
    title: `Discard your new ${kind}?`,
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun(kind, null)

  function onSave() {
    if (incomplete || !canSave) return
    save({
      send: () => send(newPlace.place, acceptedRun.forSave()),
      reload,
      held: heldOutputs,
      word: kind,
      finish: (saved, warning) => (warning ? setIncomplete({ saved, warning }) : onCreated(saved)),
    })
  }
  const onCancel = incomplete ? () => onCreated(incomplete.saved) : onCancelled
  useScreenHandle({ cancelEdit: onCancel })

  return {
    form: {
      ...{ canSave, saving, problem, onSave, onCancel, noteFocus: guard.noteFocus },
      ...newPlace,
      libraryId: newPlace.place.libraryId,
    },
    heldOutputs,
    onAccept: acceptedRun.remember,
    /** To be read in place of the form; empty while there is none. */
    warning: incomplete?.warning ?? '',
  }
}
