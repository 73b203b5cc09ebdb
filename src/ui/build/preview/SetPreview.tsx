import { memo } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useCopied } from '../../foundation/useCopied.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { useRuntimeCopy } from '../../items/runtime/useRuntimeCopy.tsx'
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
  const { copyResolved, runtimeDialog } = useRuntimeCopy()
  const { copied, showCopied } = useCopied()
  const copying = useRequest()
  const { resolved, preview, problem } = finishText(() => composeSet(entries, steps))

  // Whoever comes back to its values may have changed the set meanwhile.
  const copy: () => void = useLatestCallback(
    () =>
      copying.running ||
      copying.run(async () => {
        // A prompt may have changed since it was shown.
        const text = composeSet(entries, await readStepsAgain(steps))
        if (await copyResolved(text, copy)) showCopied()
      }),
  )

  return (
    <>
      <div className="flex h-8 items-center justify-between">
        <h2 className="font-medium">Preview</h2>
        <Button variant="outline" size="sm" disabled={!areRead || !resolved?.text} onClick={copy}>
          <CopyLabel copied={copied}>Copy</CopyLabel>
        </Button>
      </div>
      <FieldError>{copying.problem}</FieldError>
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
