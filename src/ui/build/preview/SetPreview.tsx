import { memo, useId } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useForgottenText } from '../../foundation/state/droppedText.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import { useRuntimeCopy } from '../../items/runtime/useRuntimeCopy.tsx'
import { VALUES_TITLE } from '../../items/runtime/valuesOwner.ts'
import { finishText } from '../../items/text/useFinishedText.ts'
import type { CanvasEntry } from '../composition/build.ts'
import { composeSet } from '../steps/stepView.ts'
import { readStepsAgain, type Steps } from '../steps/useSteps.ts'
import { PreviewText } from './PreviewText.tsx'

interface SetPreviewProps extends Steps {
  entries: readonly CanvasEntry[]
  libraryId: string
}

/** The texts of all steps as one, to read and to copy. */
export const SetPreview = memo(({ entries, steps, areRead, libraryId }: SetPreviewProps) => {
  // Another set that is opened here has a key of its own.
  const key = `values of set ${useId()}`
  useForgottenText(key)
  const owner = { key, what: `“${VALUES_TITLE}”` }
  const { resolved, preview, problem } = finishText(() => composeSet(entries, steps))
  // A prompt may have changed since it was shown, and the set before somebody comes back to its values.
  const read = useLatestCallback(async () => composeSet(entries, await readStepsAgain(steps)))
  const { copy, copied, problem: copyProblem, runtimeDialog } = useRuntimeCopy(owner, read)

  return (
    <>
      <div className="flex h-8 items-center justify-between">
        <h2 className="font-medium">Preview</h2>
        <Button
          variant="outline"
          size="sm"
          disabled={!areRead || !resolved?.text}
          onClick={() => copy(read)}
        >
          <CopyLabel copied={copied}>Copy</CopyLabel>
        </Button>
      </div>
      <FieldError>{copyProblem}</FieldError>
      {resolved ? (
        <PreviewText
          preview={preview}
          text={resolved.text}
          unresolved={resolved.unresolved}
          libraryId={libraryId}
          emptyMessage="The prompt set's text will appear here as you add prompts."
        />
      ) : (
        <Message kind="problem">{problem}</Message>
      )}
      {runtimeDialog}
    </>
  )
})
