/*
 * Draws the footer of the prompt pane: a button that copies everything and, if there is a picker,
 * a narrow second half that opens it. The two halves are styled as one control, so corners and
 * borders depend on whether the picker exists and is open. Any problem with copying is shown above
 * them.
 */
import { ChevronUp } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import { CopyLabel } from '../foundation/controls/CopyLabel.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { BlockPicker, type BlockPickerState } from '../items/prompts/BlockPicker.tsx'
import type { usePromptCopy } from './usePromptCopy.ts'

interface PromptCopyButtonProps {
  /**
   * Turns off both halves. PromptBody sets it as long as there is no resolved text to copy.
   */
  disabled: boolean
  /**
   * The same object that the preview card uses, so the copied mark and its source are shared
   * between the two places.
   */
  copying: ReturnType<typeof usePromptCopy>
  /** Null: there are no blocks to choose from. */
  picker: BlockPickerState | null
}

/** Copies the whole prompt, or with its second half only some blocks. */
export function PromptCopyButton({ disabled, copying, picker }: PromptCopyButtonProps) {
  // The partial copy isn't started here: it runs through the onCopy that comes with the picker.
  const { copyAll, copied, problem } = copying
  // Only one button of the pane is filled: that of the open picker.
  const variant = picker?.open ? 'outline' : 'default'
  return (
    <div className="flex shrink-0 flex-col gap-1.5 border-t px-4 py-2">
      <FieldError>{problem}</FieldError>
      <div className="flex">
        <Button
          variant={variant}
          disabled={disabled}
          onClick={copyAll}
          className={cn('flex-1', picker && 'rounded-r-none')}
        >
          <CopyLabel copied={copied}>Copy to Clipboard</CopyLabel>
        </Button>
        {picker && (
          <BlockPicker {...picker} side="top">
            <IconButton
              label="Choose which blocks to copy"
              variant={variant}
              disabled={disabled}
              className={cn(
                'h-9 w-9 rounded-l-none rounded-r-field',
                picker.open ? '-ml-px bg-press' : 'border-l-surface',
              )}
            >
              <ChevronUp aria-hidden />
            </IconButton>
          </BlockPicker>
        )}
      </div>
    </div>
  )
}
