import { useEffect, useRef, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import {
  askedForm,
  discardAskedForm,
  keepUnsavedForms,
  onUnsavedForms,
  type UnsavedForm,
} from '../foundation/state/unsavedForms.ts'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'

/** Asks about the form that something would take away, in the form's own words. */
export function LeaveQuestion() {
  const { handleNavigate } = useNavigation()
  const asked = useSyncExternalStore(onUnsavedForms, askedForm)
  const { shown } = useLastShown(asked)
  const kept = useRef<UnsavedForm>(null)

  // Once the dialog has let go of the focus.
  useEffect(() => {
    const form = kept.current
    if (asked || !form) return
    kept.current = null
    const { show } = form
    if (!show) return form.focus()
    // Nothing that is out of sight can have the focus, and no effect may draw at once.
    queueMicrotask(() => {
      flushSync(show)
      form.focus()
    })
  }, [asked])

  function keep() {
    kept.current = asked
    keepUnsavedForms()
    // It may be in a screen that has stayed mounted.
    if (asked?.screen) handleNavigate(asked.screen)
  }

  if (!shown) return null
  return (
    <QuestionDialog
      open={asked !== null}
      title={shown.question.title}
      cancelLabel="Keep Editing"
      onCancel={keep}
      confirmLabel={shown.question.discardLabel}
      onConfirm={discardAskedForm}
    >
      {shown.question.text}
    </QuestionDialog>
  )
}
