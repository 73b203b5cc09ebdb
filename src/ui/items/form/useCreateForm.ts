import { useState } from 'react'
import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import type { Place } from '../../foundation/state/appFilters.ts'
import { nameOrNew } from '../../foundation/state/droppedText.ts'
import { ITEM_SCREENS } from '../../foundation/state/screens.ts'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useHeldExpectedOutputs } from '../expectedOutputs/useHeldExpectedOutputs.ts'
import { useItemSave } from './useItemSave.ts'
import { useNewPlace } from './useNewPlace.ts'

interface Creation<Saved extends { id: string }> {
  kind: 'block' | 'prompt'
  /** What `useDraft` gives. */
  draft: { name: string }
  /** It holds something that the person would miss. */
  isStarted: boolean
  canSave: boolean
  send: (place: Place, aiRunId: string | undefined) => Promise<Saved>
  reload: () => Promise<unknown>
  onCreated: (saved: Saved) => void
  onCancelled: () => void
}

/** Names the form of a new item, for what it held. */
export function newKey(kind: 'block' | 'prompt'): string {
  return `new ${kind}`
}

/** How a new block or prompt is written; gives what its `ItemForm` needs for that. */
export function useCreateForm<Saved extends { id: string }>({
  kind,
  draft,
  isStarted,
  canSave,
  send,
  reload,
  onCreated,
  onCancelled,
}: Creation<Saved>) {
  const key = newKey(kind)
  const heldOutputs = useHeldExpectedOutputs(kind, key)
  /** The item is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ saved: Saved; warning: string } | null>(null)
  const isBegun = isStarted || heldOutputs.entries.length > 0
  const newPlace = useNewPlace(isBegun, key)
  const acceptedRun = useAcceptedRun(kind, null, key)
  const question = {
    title: `Discard your new ${kind}?`,
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  }
  const guard = useLeaveGuard(!incomplete && isBegun, question, {
    text: {
      key,
      held: {
        draft,
        outputs: heldOutputs.entries,
        place: newPlace.place,
        acceptedRun: acceptedRun.latest,
      },
      what: nameOrNew(draft.name, kind),
      target: { screen: ITEM_SCREENS[kind], request: { create: true } },
    },
  })
  const { save, saving, problem } = useItemSave(guard)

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
