import { Button } from '../foundation/controls/Button.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import type { BulkAction } from './contracts.ts'

interface BulkActionBarProps {
  count: number
  actions: readonly BulkAction[]
  onClear: () => void
  clearLabel?: string
}

/** What can be done with all that is selected. Its owner shows it only while something is. */
export function BulkActionBar({
  count,
  actions,
  onClear,
  clearLabel = 'Clear',
}: BulkActionBarProps) {
  const deletion = actions.find(({ isDelete }) => isDelete)
  useScreenHandle({ deleteCurrent: () => deletion?.disabled || deletion?.onSelect() })
  return (
    <section
      aria-label="Selection"
      // In a narrow list, the words do without icons before a second line is begun.
      className="flex max-w-full flex-wrap items-center gap-1 rounded-card border bg-raised py-1 pr-1 pl-3.5 shadow-menu @max-[440px]:[&_svg]:hidden"
    >
      <span className="mr-2 font-strong">{count} selected</span>
      {actions.map(({ label, icon: Icon, onSelect, disabled, title }) => (
        <Button
          key={label}
          variant="ghost"
          size="sm"
          disabled={disabled}
          title={title}
          onClick={onSelect}
        >
          <Icon aria-hidden />
          {label}
        </Button>
      ))}
      <span className="h-4 w-px bg-line-2" />
      <Button variant="ghost" size="sm" onClick={onClear}>
        {clearLabel}
      </Button>
    </section>
  )
}
