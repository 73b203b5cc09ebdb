import type { ReactElement } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { CheckRow } from '../../foundation/table/CheckRow.tsx'
import { ArchivedBadge } from '../../library/ItemBadges.tsx'
import type { BlockChoice } from './useBlockChoice.ts'

export interface BlockPickerState {
  choice: BlockChoice
  open: boolean
  onOpenChange: (open: boolean) => void
  onCopy: () => void
}

interface BlockPickerProps extends BlockPickerState {
  side?: 'top' | 'bottom'
  /** The button that opens it. */
  children: ReactElement
}

/** Ticks some of a prompt's blocks, to copy only these. */
export function BlockPicker({ side = 'bottom', children, ...picker }: BlockPickerProps) {
  return (
    <Popover open={picker.open} onOpenChange={picker.onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent side={side} aria-label="Copy selected blocks" className="w-72 p-2.5">
        <BlockPickerPopoverContent {...picker} />
      </PopoverContent>
    </Popover>
  )
}

function BlockPickerPopoverContent({ choice, onCopy }: BlockPickerState) {
  const { blocks, isChosen, toggle } = choice
  const chosenCount = blocks.filter(({ block }) => isChosen(block.id)).length
  return (
    <>
      <p className="px-1 pb-1.5 text-caption text-text-2">Copy selected blocks</p>
      <div className="max-h-56 overflow-y-auto">
        {blocks.map(({ block, archived }, index) => (
          <CheckRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a prompt may use a block twice
            key={index}
            checked={isChosen(block.id)}
            onToggle={() => toggle(block.id)}
            mark={archived && <ArchivedBadge />}
          >
            {block.name}
          </CheckRow>
        ))}
      </div>
      <Button size="sm" disabled={chosenCount === 0} onClick={onCopy} className="mt-2 w-full">
        Copy {chosenCount} of {blocks.length}
      </Button>
    </>
  )
}
