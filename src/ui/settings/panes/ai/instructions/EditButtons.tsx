import type { ComponentProps } from 'react'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'
import { type RowMessage, RowStatus } from '../../../../foundation/settings/RowStatus.tsx'

interface EditButtonsProps {
  /** There is something typed that isn't stored. */
  isDirty: boolean
  /** What is stored isn't the built-in text. */
  isModified: boolean
  isBusy: boolean
  /** What came of them. */
  message: RowMessage | null
  saveLook?: 'default' | 'outline'
  onSave: () => void
  onCancel: () => void
  onReset: () => void
  className?: string
}

export function EditButtons({
  isDirty,
  isModified,
  isBusy,
  message,
  saveLook = 'outline',
  onSave,
  onCancel,
  onReset,
  className,
}: EditButtonsProps) {
  // A button that is disabled by its own work would lose the focus.
  const wasUsed = isBusy || message !== null
  return (
    <div className={className}>
      <div className="flex gap-1.5">
        <Step wasUsed={wasUsed} variant={saveLook} isOff={!isDirty || isBusy} onClick={onSave}>
          Save
        </Step>
        <Step wasUsed={wasUsed} variant="outline" isOff={!isDirty || isBusy} onClick={onCancel}>
          Cancel
        </Step>
        <Step
          wasUsed={wasUsed}
          variant="ghost"
          isOff={!(isDirty || isModified) || isBusy}
          // With the built-in text stored there is only what was typed to take back.
          onClick={isModified ? onReset : onCancel}
          className="ml-auto"
        >
          Reset
        </Step>
      </div>
      <RowStatus message={message} />
    </div>
  )
}

interface StepProps extends ComponentProps<typeof Button> {
  isOff: boolean
  wasUsed: boolean
}

function Step({ isOff, wasUsed, onClick, className, ...props }: StepProps) {
  return (
    <Button
      size="sm"
      disabled={isOff && !wasUsed}
      aria-disabled={isOff || undefined}
      onClick={isOff ? undefined : onClick}
      className={cn('aria-disabled:cursor-not-allowed aria-disabled:opacity-50', className)}
      {...props}
    />
  )
}
