import type { ComponentProps, ReactNode } from 'react'
import { Checkbox } from '../controls/Checkbox.tsx'
import { cn } from '../controls/cn.ts'
import { isForControl } from '../controls/isForControl.ts'
import { RowControls } from '../controls/rowControls.ts'
import { QUIET_AT_END, QUIET_CHECKBOX } from './quiet.ts'
import { useRovingRow } from './RovingRows.tsx'
import { STAYS } from './Table.tsx'

export const TABLE_ROW_HEIGHT = 36

interface RowSelection {
  selected: boolean
  onToggleSelect: () => void
  disabled?: boolean | undefined
  /** Why the row can't be selected, as the box's tooltip. */
  hint?: string | undefined
}

interface TableRowProps extends Omit<ComponentProps<'tr'>, 'onSelect'> {
  /** Unique in its list. */
  rowKey: string
  name: string
  selection?: RowSelection
  /** The detail pane shows it. */
  paneActive?: boolean
  /** A `NameCell`, and a `TableCell` for each other column. */
  children: ReactNode
  /** Icon buttons at the end of the row. */
  actions?: ReactNode
}

/** A row of a `Table` in `RovingRows`. What it isn't asked for goes to the `<tr>`. */
export function TableRow({
  rowKey,
  name,
  selection,
  paneActive = false,
  children,
  actions,
  onClick,
  onDoubleClick,
  className,
  ...props
}: TableRowProps) {
  const roving = useRovingRow(rowKey)
  const isSelected = selection?.selected ?? false
  return (
    <tr
      aria-label={name}
      aria-selected={selection && isSelected}
      data-pane-active={paneActive || undefined}
      className={cn(
        'group/entry relative h-9 text-text-2 [--row:var(--color-surface)] [background:var(--row)] [&>td]:border-b',
        // Over the cells that stay, which would hide an outline.
        'outline-none after:pointer-events-none after:absolute after:inset-0 after:z-2 after:border-2 after:border-accent after:opacity-0 focus-visible:after:opacity-100',
        onClick &&
          'cursor-pointer hover:[--row:linear-gradient(var(--color-hover)_0_0),var(--color-surface)]',
        isSelected && '[--row:var(--color-tint)] hover:[--row:var(--color-tint)]',
        paneActive &&
          '[&>td:first-child]:shadow-[inset_3px_0_var(--color-accent)] forced-colors:after:border-l-6 forced-colors:after:opacity-100 forced-colors:not-focus-visible:after:border-y-0 forced-colors:not-focus-visible:after:border-r-0',
        className,
      )}
      onClick={(event) => isForControl(event) || onClick?.(event)}
      onDoubleClick={(event) => isForControl(event) || onDoubleClick?.(event)}
      {...roving}
      {...props}
    >
      <RowControls value={roving.tabIndex}>
        {selection && (
          <td className={cn('left-0 pl-5', STAYS)} title={selection.hint}>
            <Checkbox
              data-ticks-row
              aria-label={`Select ${name}`}
              checked={isSelected}
              onCheckedChange={selection.onToggleSelect}
              disabled={selection.disabled}
              className={QUIET_CHECKBOX}
            />
          </td>
        )}
        {children}
        {actions !== undefined && (
          <td className="sticky right-0 z-1">
            <span
              className={cn(
                'ml-auto flex h-full w-fit items-center pr-4 pl-5 [background:var(--row)] mask-l-from-[calc(100%-1.25rem)]',
                QUIET_AT_END,
              )}
            >
              {actions}
            </span>
          </td>
        )}
      </RowControls>
    </tr>
  )
}
