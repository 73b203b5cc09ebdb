import { Check, Minus } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { useRowTabIndex } from './rowControls.ts'

interface CheckboxProps extends Omit<ComponentProps<'button'>, 'children'> {
  checked: boolean | 'indeterminate'
  onCheckedChange: (checked: boolean) => void
}

/** For forms and lists; `checked="indeterminate"` shows the mixed state. */
export function Checkbox({ checked, onCheckedChange, className, ...props }: CheckboxProps) {
  const isMixed = checked === 'indeterminate'
  const Mark = isMixed ? Minus : Check
  return (
    // biome-ignore lint/a11y/useSemanticElements: an input can't show our marks
    <button
      type="button"
      role="checkbox"
      tabIndex={useRowTabIndex()}
      aria-checked={isMixed ? 'mixed' : checked}
      onClick={() => onCheckedChange(checked !== true)}
      className={cn(
        'peer flex size-[15px] shrink-0 items-center justify-center rounded-[4px] border border-control bg-surface text-white disabled:cursor-not-allowed disabled:opacity-50',
        checked && 'border-fill bg-fill',
        className,
      )}
      {...props}
    >
      {checked && <Mark aria-hidden className="size-3 stroke-3" />}
    </button>
  )
}
