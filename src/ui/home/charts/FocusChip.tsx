import { X } from 'lucide-react'
import { Button } from '../../foundation/controls/Button.tsx'

/** Says what a chart is focused on, and ends that. */
export function FocusChip({ name, onClear }: { name: string; onClear: () => void }) {
  return (
    <Button
      aria-label="Clear focus"
      title={name}
      variant="outline"
      size="row"
      onClick={onClear}
      className="max-w-56 min-w-0 shrink"
    >
      <X aria-hidden className="size-3.5" />
      <span dir="auto" className="truncate">
        Focused on {name}
      </span>
    </Button>
  )
}
