import type { ComponentProps, ReactNode } from 'react'
import { Checkbox } from '../../foundation/controls/Checkbox.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { isForControl } from '../../foundation/controls/isForControl.ts'
import { QUIET, QUIET_CHECKBOX } from './quiet.ts'

export const LIST_ROW_HEIGHT = 36

interface ListRowProps extends ComponentProps<'tr'> {
  /** What the check box selects. */
  name: string
  selected: boolean
  onToggleSelect: () => void
  /** The detail pane shows it. */
  paneActive?: boolean
  /** A `ListCell` for each shown column. */
  children: ReactNode
  /** Icon buttons at the end of the row. */
  actions?: ReactNode
}

/** A row of the table: a check box, the cells and the actions. */
export function ListRow({
  name,
  selected,
  onToggleSelect,
  paneActive = false,
  children,
  actions,
  onClick,
  onDoubleClick,
  className,
  ...props
}: ListRowProps) {
  return (
    <tr
      data-pane-active={paneActive || undefined}
      className={cn(
        'group/entry h-9 text-text-2 [&>td]:border-b',
        onClick && 'cursor-pointer hover:bg-hover',
        selected && 'bg-tint hover:bg-tint',
        paneActive && '[&>td:first-child]:shadow-[inset_3px_0_var(--color-accent)]',
        className,
      )}
      onClick={(event) => isForControl(event) || onClick?.(event)}
      onDoubleClick={(event) => isForControl(event) || onDoubleClick?.(event)}
      {...props}
    >
      <td className="pl-5">
        <Checkbox
          aria-label={`Select ${name}`}
          checked={selected}
          onCheckedChange={onToggleSelect}
          className={QUIET_CHECKBOX}
        />
      </td>
      {children}
      <td className="pr-4">
        <span className={cn('flex justify-end', QUIET)}>{actions}</span>
      </td>
    </tr>
  )
}

export function ListCell({ className, ...props }: ComponentProps<'td'>) {
  return <td className={cn('truncate px-3', className)} {...props} />
}
