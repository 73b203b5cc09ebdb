import { Button } from '../../../../foundation/controls/Button.tsx'
import { cn } from '../../../../foundation/controls/cn.ts'

interface EditButtonsProps {
  /** There is something typed that isn't stored. */
  isDirty: boolean
  /** What is stored isn't the built-in text. */
  isModified: boolean
  isBusy: boolean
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
  saveLook = 'outline',
  onSave,
  onCancel,
  onReset,
  className,
}: EditButtonsProps) {
  return (
    <div className={cn('flex gap-1.5', className)}>
      <Button variant={saveLook} size="sm" disabled={!isDirty || isBusy} onClick={onSave}>
        Save
      </Button>
      <Button variant="outline" size="sm" disabled={!isDirty || isBusy} onClick={onCancel}>
        Cancel
      </Button>
      <Button
        variant="ghost"
        size="sm"
        disabled={!(isDirty || isModified) || isBusy}
        // With the built-in text stored there is only what was typed to take back.
        onClick={isModified ? onReset : onCancel}
        className="ml-auto"
      >
        Reset
      </Button>
    </div>
  )
}
