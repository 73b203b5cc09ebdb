import { useState } from 'react'
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import type { Place } from '../../foundation/state/appFilters.ts'
import { nameOrNew, useReturnedText } from '../../foundation/state/droppedText.ts'
import { ITEM_SCREENS } from '../../foundation/state/screens.ts'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import type { HeldExpectedOutput } from '../expectedOutputs/displayEntries.ts'
import { useHeldExpectedOutputs } from '../expectedOutputs/useHeldExpectedOutputs.ts'
import { useItemSave } from './useItemSave.ts'
import { useNewPlace } from './useNewPlace.ts'

interface Creation<Saved extends { id: string }, Draft> {
  kind: 'block' | 'prompt'
  /** What `useDraft` gives. */
  draft: Draft
  /** It holds something that the person would miss. */
  isStarted: boolean
  canSave: boolean
  send: (place: Place, aiRunId: string | undefined) => Promise<Saved>
  reload: () => Promise<unknown>
  onCreated: (saved: Saved) => void
  onCancelled: () => void
}

/** What the form of a new item holds, with all that is to go along. */
export interface HeldNewItem<Draft> {
  draft: Draft
  outputs: readonly HeldExpectedOutput[]
  place: Place
  acceptedRun: AcceptedAiRun | null
}

/** Names the form of a new item, for what it held. */
export function newKey(kind: 'block' | 'prompt'): string {
  return `new ${kind}`
}

/** How a new block or prompt is written; gives what its `ItemForm` needs for that. */
export function useCreateForm<Saved extends { id: string }, Draft extends { name: string }>({
  kind,
  draft,
  isStarted,
  canSave,
  send,
  reload,
  onCreated,
  onCancelled,
}: Creation<Saved, Draft>) {
  const key = newKey(kind)
  const returned = useReturnedText<HeldNewItem<Draft>>(key)
  const heldOutputs = useHeldExpectedOutputs(kind, returned?.outputs)
  /** The item is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ saved: Saved; warning: string } | null>(null)
  const isBegun = isStarted || heldOutputs.entries.length > 0
  const newPlace = useNewPlace(isBegun, returned?.place)
  const acceptedRun = useAcceptedRun(kind, null, returned?.acceptedRun)
  const question = {
    title: `Discard your new ${kind}?`,
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  }
  const held: HeldNewItem<Draft> = {
    draft,
    outputs: heldOutputs.entries,
    place: newPlace.place,
    acceptedRun: acceptedRun.latest,
  }
  const guard = useLeaveGuard(!incomplete && isBegun, question, {
    text: {
      key,
      held,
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
