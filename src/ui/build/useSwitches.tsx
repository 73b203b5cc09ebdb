import { useState } from 'react'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import type { Build, BuildChange, BuildKind, CanvasView } from './composition/build.ts'
import { changeKind, showView, switchAcrossPromptSet } from './composition/changes.ts'
import { leaveQuestion } from './saving/useSaveBuild.ts'

/** What leads to another kind or view; it asks where that would take something away. */
export function useSwitches(build: Build, change: (change: BuildChange) => void) {
  const { buildKind, canvasView, codeEditText, codeEditSnapshot, composition } = build
  /** What waits until the person has let go of the cards, or of the typed code. */
  const [nextKind, setNextKind] = useState<BuildKind | null>(null)
  const [afterCode, setAfterCode] = useState<{ proceed: () => void } | null>(null)
  const { shown: shownKind } = useLastShown(nextKind)
  const question = leaveQuestion(build)

  function leaveCode(proceed: () => void) {
    if (codeEditText !== null && codeEditText !== codeEditSnapshot) setAfterCode({ proceed })
    else proceed()
  }

  return {
    leaveCode,
    switchToView(view: CanvasView) {
      if (view !== canvasView) leaveCode(() => change(showView(view)))
    },
    switchToKind(kind: BuildKind) {
      if ((kind === 'set') === (buildKind === 'set')) change(changeKind(kind))
      else {
        leaveCode(() => {
          if (composition.state.entries.length > 0) setNextKind(kind)
          else change(switchAcrossPromptSet(kind))
        })
      }
    },
    questions: (
      <>
        <QuestionDialog
          open={nextKind !== null}
          title={`Build a ${shownKind === 'set' ? 'prompt set' : 'prompt'} instead?`}
          onCancel={() => setNextKind(null)}
          confirmLabel="Clear and change"
          onConfirm={() => {
            if (nextKind) change(switchAcrossPromptSet(nextKind))
            setNextKind(null)
          }}
        >
          {shownKind === 'set'
            ? 'A prompt set is built from prompts, not blocks, so the blocks on the canvas will be cleared. “Undo” brings them back.'
            : 'A prompt is built from blocks, not prompts, so the prompts on the canvas will be cleared. “Undo” brings them back.'}
        </QuestionDialog>
        <QuestionDialog
          open={afterCode !== null}
          title={question.title}
          cancelLabel="Keep Editing"
          onCancel={() => setAfterCode(null)}
          confirmLabel={question.discardLabel}
          onConfirm={() => {
            afterCode?.proceed()
            setAfterCode(null)
          }}
        >
          {question.text}
        </QuestionDialog>
      </>
    ),
  }
}
