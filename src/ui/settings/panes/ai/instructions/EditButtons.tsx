import { Button } from '../../../../foundation/controls/Button.tsx'
import { type RowMessage, RowStatus } from '../../../../foundation/settings/RowStatus.tsx'

interface EditButtonsProps {
  /** There is something typed that isn't stored. */
  isDirty: boolean
  /** What is stored isn't the built-in text. */
  isModified: boolean
  isBusy: boolean
  /** What came of them. */
  message: RowMessage | null
  undo: (() => void) | null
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
  undo,
  saveLook = 'outline',
  onSave,
  onCancel,
  onReset,
  className,
}: EditButtonsProps) {
  return (
    <div className={className}>
      <div className="flex gap-1.5">
        <Button size="sm" variant={saveLook} disabled={!isDirty || isBusy} onClick={onSave}>
          Save
        </Button>
        <Button size="sm" variant="outline" disabled={!isDirty || isBusy} onClick={onCancel}>
          Cancel
        </Button>
        <Button
          size="sm"
          variant="ghost"
          disabled={!(isDirty || isModified) || isBusy}
          // With the built-in text stored there is only what was typed to take back.
          onClick={isModified ? onReset : onCancel}
          className="ml-auto"
        >
          Reset
        </Button>
      </div>
      <div className="flex flex-wrap items-center gap-x-3">
        <RowStatus message={message} />
        {undo && (
          <Button size="row" variant="outline" disabled={isBusy} onClick={undo} className="mt-2">
            Undo
          </Button>
        )}
      </div>
    </div>
  )
}
