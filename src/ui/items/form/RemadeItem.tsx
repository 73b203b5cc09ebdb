import { FileText, Zap } from 'lucide-react'
import type { Prompt, SaveMode } from '../../../shared/items.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { EmptyState } from '../../foundation/controls/EmptyState.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'

/** In place of a form whose prompt others have made what is edited elsewhere: a text, or blocks. */
export function RemadeItem({ prompt }: { prompt: Prompt }) {
  const { openPromptForEdit } = useNavigation()
  const isText = prompt.saveMode === 'static'
  const Icon = isText ? FileText : Zap
  return (
    <EmptyState
      icon={<Icon aria-hidden />}
      title={`“${prompt.name}” is ${isText ? 'one text' : 'made of blocks'} now`}
      action={
        <Button size="sm" onClick={() => openPromptForEdit(prompt)}>
          Edit it
        </Button>
      }
    >
      Somebody else has changed it meanwhile.
    </EmptyState>
  )
}

/** The same above or below what is being written there. */
export function RemadeNote({ saveMode, className }: { saveMode: SaveMode; className?: string }) {
  return (
    <Message kind="warning" className={className}>
      {saveMode === 'static'
        ? 'This was made one text meanwhile. Blocks that you save here take its place.'
        : 'This was made of blocks meanwhile. A text that you save here takes their place.'}
    </Message>
  )
}
