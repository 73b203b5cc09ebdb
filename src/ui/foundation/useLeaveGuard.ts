import { type FocusEvent, useLayoutEffect, useState } from 'react'
import { dropText, forgetChangesTo } from './state/droppedText.ts'
import {
  addUnsavedForm,
  closeForm,
  type DroppedText,
  finishForms,
  guardForms,
  type LeaveQuestion,
  openForm,
  settleForm,
  type UnsavedForm,
  unsavedText,
} from './state/unsavedForms.ts'
import { useThisScreen } from './state/useScreen.ts'

const FIELDS = 'input, textarea, [contenteditable="true"], [role="combobox"]'

export interface LeaveGuard {
  /** Does what takes all other forms of this screen away, once their text is settled. */
  guardOthers: (proceed: () => void) => void
  /** The same for a save, which takes along what `finishOthers` can save. */
  guardUnfinished: (proceed: () => void) => void
  finishOthers: () => Promise<boolean>
  /** Closes this form, once its text is settled. */
  leave: () => void
  /** The text is saved: nobody is asked about it any more. */
  settle: () => void
  /** For `onFocusCapture` of the element around the fields: "Keep Editing" leads back to the last. */
  noteFocus: (event: FocusEvent<HTMLElement>) => void
}

interface FormDetails {
  /** Of a dialog, which stays for a moment when it is closed. */
  open?: boolean
  /** Closes a dialog, which would stay open over whatever comes beneath it. */
  close?: () => void
  /**
   * All that the form holds, where it takes a while to write: it outlasts the program, and comes back
   * with one click when the form has gone without being saved or discarded.
   */
  text?: DroppedText | null
  /** Where no such text names it: see `UnsavedForm`. */
  key?: string
  /** For a form that stays while something else is shown: see `UnsavedForm`. */
  show?: UnsavedForm['show']
  /** For a small form within another: see `UnsavedForm`. */
  finish?: UnsavedForm['finish']
}

/** Enters a form in the frame's list, which asks its question before anything takes it away. */
export function useLeaveGuard(
  hasEdits: boolean,
  question: LeaveQuestion,
  {
    open = true,
    close = () => {},
    text = null,
    key = text?.key,
    show,
    finish = null,
  }: FormDetails = {},
): LeaveGuard {
  const screen = useThisScreen()
  const [form] = useState<UnsavedForm>(() => ({ screen, question, close, text, focus() {} }))
  useLayoutEffect(() => {
    Object.assign(form, { screen, question, key, close, text, show, finish })
  })
  useLayoutEffect(() => openForm(form), [form])
  useLayoutEffect(() => {
    if (!open) return
    return () => {
      const text = unsavedText(form)
      if (text) dropText(text)
    }
  }, [form, open])
  const isUnsaved = open && hasEdits
  useLayoutEffect(() => {
    if (!isUnsaved) return
    addUnsavedForm(form)
    return () => settleForm(form)
  }, [form, isUnsaved])

  const isOther = (other: UnsavedForm) => other !== form && other.screen === screen
  return {
    guardOthers: (proceed) => guardForms(isOther, proceed),
    guardUnfinished: (proceed) => guardForms((it) => isOther(it) && !it.finish, proceed),
    finishOthers: () => finishForms(isOther),
    leave: () => closeForm(form),
    settle() {
      settleForm(form)
      // Who saves an item as it is hasn't seen what was closed of it.
      if (isUnsaved && text?.changes) forgetChangesTo(text.changes)
    },
    noteFocus({ currentTarget, target }) {
      if (!currentTarget.contains(target) || !target.matches(FIELDS)) return
      form.focus = () => {
        // A dialog that is still open above the form keeps the focus.
        if (!target.closest('[aria-hidden="true"]')) target.focus()
      }
    },
  }
}
