import { memo, useDeferredValue } from 'react'
import { composeRenderedText } from '../../../shared/text/blocks.ts'
import { Message } from '../../foundation/controls/Message.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { useRestedText } from '../../foundation/useRestedText.ts'
import { useFinishedText } from '../../items/text/useFinishedText.ts'
import type { Build } from '../composition/build.ts'
import { type CanvasBlocks, orderedBlocks } from '../composition/canvasBlocks.ts'
import { PreviewText } from './PreviewText.tsx'

/** Of many blocks, whose text is read and drawn anew with each change. */
const LONG_PREVIEW = 20_000

interface PromptPreviewProps {
  build: Build
  blocks: CanvasBlocks
  libraryId: string
}

/** The text that the blocks on the canvas make. Typing doesn't wait for it. */
export function PromptPreview({ build, blocks, libraryId }: PromptPreviewProps) {
  return (
    <Preview
      build={useDeferredValue(build)}
      blocks={useDeferredValue(blocks)}
      libraryId={libraryId}
    />
  )
}

const Preview = memo(({ build, blocks, libraryId }: PromptPreviewProps) => {
  const { blockHeaderMarker, blankLinesBetweenBlocks } = useSettings().settings
  const composed = composeRenderedText(orderedBlocks(build, blocks), {
    blockHeaderMarker,
    blankLinesBetweenBlocks,
    blockBreakMarks: true,
  })
  const { resolved, preview, problem } = useFinishedText(
    useRestedText(composed, LONG_PREVIEW),
    libraryId,
  )
  return (
    <>
      <h2 className="font-medium">Preview</h2>
      {resolved ? (
        <PreviewText
          preview={preview}
          text={resolved.text}
          limit={build.maxCharCount}
          unresolved={resolved.unresolved}
          libraryId={libraryId}
          emptyMessage="The composed prompt text will appear here as you add blocks."
        />
      ) : (
        <Message kind="problem">{problem}</Message>
      )}
    </>
  )
})
