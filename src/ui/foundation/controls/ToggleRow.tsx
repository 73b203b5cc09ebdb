import { Switch } from './Switch.tsx'

interface ToggleRowProps {
  id: string
  label: string
  /** Under the line: what it brings with it. */
  note?: string
  checked: boolean
  onChange: (checked: boolean) => void
}

/** A line that switches something on and off. */
export function ToggleRow({ id, label, note, checked, onChange }: ToggleRowProps) {
  return (
    <div>
      <div className="flex min-h-7 items-center justify-between gap-3">
        <label htmlFor={id} className="min-w-0 flex-1 cursor-pointer">
          {label}
        </label>
        <Switch
          id={id}
          checked={checked}
          onCheckedChange={onChange}
          aria-describedby={note && `${id}-note`}
        />
      </div>
      {note && (
        <p id={`${id}-note`} className="text-caption text-text-3">
          {note}
        </p>
      )}
    </div>
  )
}
