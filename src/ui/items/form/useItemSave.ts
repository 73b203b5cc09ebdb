import { useEffect, useRef } from 'react'
import { AppError } from '../../../shared/errors.ts'
import { whatIsGone } from '../../foundation/api/whatIsGone.ts'
import { useBriefly } from '../../foundation/useBriefly.ts'
import type { LeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { formatHeldSaveFailureMessage } from '../expectedOutputs/displayEntries.ts'
import type { HeldExpectedOutputs } from '../expectedOutputs/useHeldExpectedOutputs.ts'

interface ItemSave<Saved extends { id: string }> {
  /** Reads first what is missing. If it fails, all stays as it was typed. */
  send: () => Promise<Saved>
  /** Brings the lists up to date. The item is saved by then, also when this fails. */
  reload: () => Promise<unknown>
  /** The results that were added before the item was there. */
  held?: HeldExpectedOutputs
  /** What is saved, for the warning. */
  word: 'block' | 'prompt' | 'prompt set' | 'Skill' | 'document' | 'variable'
  /**
   * Leaves the form, or begins anew with the answer. A warning is to be read before that. Not
   * called when the person has left the form meanwhile.
   */
  finish: (saved: Saved, warning: string) => void
}

/** How every form saves its item: once, with a result that is written beside it, but no half-written one. */
export function useItemSave(
  { guardUnfinished, finishOthers, settle }: LeaveGuard,
  /** The problem where the back end has no sentence of its own. */
  otherwise?: string,
) {
  const { run, running, problem } = useRequest(otherwise)
  const { shown: justSaved, show: showSaved } = useBriefly('Saved')
  const isGone = useRef(false)
  useEffect(
    () => () => {
      isGone.current = true
    },
    [],
  )

  function save<Saved extends { id: string }>({
    send,
    reload,
    held,
    word,
    finish,
  }: ItemSave<Saved>) {
    const saveAll = async () => {
      if (!(await finishOthers())) return
      const saved = await send().catch(explainGone(word))
      // It exists: whatever fails from here on, another try would make a second one.
      const failedCount = (await held?.saveHeld(saved.id)) ?? 0
      settle()
      await reload().catch(() => {})
      if (isGone.current) return
      showSaved()
      finish(saved, failedCount > 0 ? formatHeldSaveFailureMessage(failedCount, word) : '')
    }
    if (!running) guardUnfinished(() => run(saveAll))
  }
  return { save, saving: running, justSaved, problem }
}

/** For a comment or result whose item is gone. */
export const NOTHING_TO_ADD_TO = 'so nothing can be added to it. Copy your text to keep it.'

/** Another computer, an AI app or a chat may have deleted an item while it was open here. */
export function explainGone(
  word: string,
  advice = 'so it can’t be saved. Copy your text and save it as a new one.',
) {
  const text = `This ${word} was deleted meanwhile, ${advice}`
  return (error: unknown): never => {
    const gone = whatIsGone(error)
    if (!gone) throw error
    // The form may not tell yet that the place of a new item is gone.
    const choose = `The ${gone.word} for it ${gone.fate}. Choose another place under Location.`
    throw new AppError(404, gone.isPlace ? choose : text)
  }
}
