import type { ListedBlock } from '../../shared/items.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { CopyLabel } from '../foundation/controls/CopyLabel.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Message } from '../foundation/controls/Message.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { ItemView } from '../items/form/ItemView.tsx'
import { useRuntimeCopy } from '../items/runtime/useRuntimeCopy.tsx'
import { valuesOwner } from '../items/runtime/valuesOwner.ts'
import { readFinished } from '../items/text/finishedEntry.ts'
import { TextStats } from '../items/text/TextStats.tsx'
import { UnresolvedVariablesNotice } from '../items/text/UnresolvedVariablesNotice.tsx'
import { PreviewCard } from '../markdown/PreviewCard.tsx'
import { BlockHeader } from './BlockHeader.tsx'
import { useBlockText } from './useBlockText.ts'

interface BlockViewProps {
  block: ListedBlock
  onEdit: () => void
  onClose: () => void
}

/** A block as it reads once it is copied. */
export function BlockView({ block, onEdit, onClose }: BlockViewProps) {
  const hasVariables = useFeature('variables')
  const { resolved, preview, problem } = useBlockText(block)
  const read = () => readFinished({ kind: 'block', id: block.id })
  const { copy, copied, ...copying } = useRuntimeCopy(valuesOwner('block', block), read)
  const copyBlock = () => copy(read)
  useScreenHandle({ cancelEdit: onClose, copyCurrent: copyBlock })

  return (
    <div className="flex h-full flex-col">
      <ItemView
        header={
          <BlockHeader block={block} text={resolved?.text} onEdit={onEdit} onClose={onClose} />
        }
      >
        {resolved ? (
          <>
            <PreviewCard text={preview} onCopy={copyBlock} copied={copied} />
            <TextStats text={resolved.text} />
            {hasVariables && (
              <UnresolvedVariablesNotice names={resolved.unresolved} libraryId={block.libraryId} />
            )}
          </>
        ) : (
          <Message kind="problem">{problem}</Message>
        )}
      </ItemView>
      <ExpectedOutputSection entityType="block" item={block} />
      <div className="flex shrink-0 flex-col gap-1.5 border-t px-4 py-2">
        <FieldError>{copying.problem}</FieldError>
        <Button disabled={!resolved} onClick={copyBlock} className="w-full">
          <CopyLabel copied={copied}>Copy to Clipboard</CopyLabel>
        </Button>
      </div>
      {copying.runtimeDialog}
    </div>
  )
}
