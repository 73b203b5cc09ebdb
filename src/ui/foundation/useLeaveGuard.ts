import { type FocusEvent, useLayoutEffect, useState } from 'react'
import {
  addUnsavedForm,
  closeForm,
  guardForms,
  type LeaveQuestion,
  openForm,
  settleForm,
  type UnsavedForm,
} from './state/unsavedForms.ts'
import { useThisScreen } from './state/useScreen.ts'

const FIELDS = 'input, textarea, [contenteditable="true"], [role="combobox"]'

export interface LeaveGuard {
  /** Does what takes all other forms of this screen away, once their text is settled. */
  guardOthers: (proceed: () => void) => void
  /** Closes this form, once its text is settled. */
  leave: () => void
  /** The text is saved: nobody is asked about it any more. */
  settle: () => void
  /** For `onFocusCapture` of the element around the fields: "Keep Editing" leads back to the last. */
  noteFocus: (event: FocusEvent<HTMLElement>) => void
}

/**
 * Enters a form in the frame's list, which asks its question before anything takes it away.
 * `close` is for a form in a dialog, which would stay open over whatever comes beneath it.
 */
export function useLeaveGuard(
  hasEdits: boolean,
  question: LeaveQuestion,
  close = () => {},
): LeaveGuard {
  const screen = useThisScreen()
  const [form] = useState<UnsavedForm>(() => ({ screen, question, close, focus() {} }))
  useLayoutEffect(() => {
    Object.assign(form, { screen, question, close })
  })
  useLayoutEffect(() => openForm(form), [form])
  useLayoutEffect(() => {
    if (!hasEdits) return
    addUnsavedForm(form)
    return () => settleForm(form)
  }, [form, hasEdits])

  return {
    guardOthers(proceed) {
      guardForms((other) => other !== form && other.screen === screen, proceed)
    },
    leave: () => closeForm(form),
    settle: () => settleForm(form),
    noteFocus({ currentTarget, target }) {
      if (!currentTarget.contains(target) || !target.matches(FIELDS)) return
      form.focus = () => {
        // A dialog that is still open above the form keeps the focus.
        if (!target.closest('[aria-hidden="true"]')) target.focus()
      }
    },
  }
}
