import type { ReactNode } from 'react'
import { Checkbox } from '../controls/Checkbox.tsx'

interface CheckRowProps {
  checked: boolean | 'indeterminate'
  onToggle: () => void
  children: ReactNode
  /** Stands at its end, however long the text is. */
  mark?: ReactNode
}

export const CHECK_ROW_HEIGHT = 28

/** A line of a panel that can be ticked. */
export function CheckRow({ checked, onToggle, children, mark }: CheckRowProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the check box in it is the control
    <label className="flex h-7 items-center gap-2 rounded-row px-2 hover:bg-press">
      <Checkbox checked={checked} onCheckedChange={onToggle} />
      <span dir="auto" className="truncate">
        {children}
      </span>
      {mark && <span className="ml-auto">{mark}</span>}
    </label>
  )
}
