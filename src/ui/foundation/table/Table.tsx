import type { ComponentProps, CSSProperties, FocusEvent, ReactNode } from 'react'
import { cn } from '../controls/cn.ts'

/** For cells that stay in sight while the others are scrolled beneath them. */
export const STAYS = 'sticky z-1 [background:var(--row)]'

/** Show where the cells that stay end, while anything lies beneath them. */
const EDGE = 'after:absolute after:inset-y-0 after:w-px after:bg-line-2 after:opacity-0'
const RIGHT_EDGE = `${EDGE} after:right-0 [@container_scroll-state(scrollable:left)]:after:opacity-100`
const LEFT_EDGE = `${EDGE} after:left-0 [@container_scroll-state(scrollable:right)]:after:opacity-100`

/** For the last column where its buttons are what the table is for. */
export const STAYS_AT_END = `right-0 ${STAYS} ${LEFT_EDGE}`

interface TableProps {
  /** The box that selects all; without one, the rows have no boxes either. */
  selectAll?: ReactNode
  /** A header cell for each column. */
  header: ReactNode
  /** One `<tbody>` or several, of `TableRow`s. */
  children: ReactNode
}

/**
 * Its columns are as wide as what they hold, and one takes the room that they leave. Where there is
 * none, check box and name stay at the left and the rest scrolls.
 */
export function Table({ selectAll, header, children }: TableProps) {
  return (
    <table
      // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: its rows take the focus
      role="grid"
      onFocus={showWhole}
      className={cn(
        'w-full border-separate border-spacing-0 [--name-left:0px] [--widest-name:max(17rem,55cqw)]',
        selectAll && '[--name-left:3rem]',
      )}
    >
      <thead className="sticky top-0 z-10 bg-surface [--row:var(--color-surface)]">
        <tr className="h-8 [&>th]:border-b">
          {selectAll && <th className={cn('left-0 w-12 min-w-12 pl-5', STAYS)}>{selectAll}</th>}
          {header}
        </tr>
      </thead>
      {children}
    </table>
  )
}

/** For the keyboard: the browser leaves a control where it is of which only the edge can be seen. */
function showWhole({ target }: FocusEvent<HTMLElement>) {
  const cell = target.closest('th, td')
  if (!cell || !target.matches(':focus-visible')) return
  if (getComputedStyle(cell).position === 'sticky') return // it stays in sight
  target.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/**
 * What a table scrolls in, in a `@container`. What the keyboard reaches is scrolled out from beneath
 * the cells that stay.
 */
export const TABLE_SCROLLER =
  'overflow-auto [container-type:scroll-state] scroll-pt-8 scroll-pl-[calc(3rem+min(18rem,55cqw))]'

export interface HeaderCellProps extends ComponentProps<'th'> {
  /** It names the rows, and stays in sight. */
  isName?: boolean | undefined
  takesRoom?: boolean | undefined
  /** In pixels; by default, the column fits what it holds. */
  width?: number | undefined
}

export function HeaderCell({ isName, takesRoom, width, className, ...props }: HeaderCellProps) {
  const isFitting = !takesRoom && width === undefined
  return (
    <th
      ref={isFitting ? keepWidest : undefined}
      style={columnStyle(width)}
      className={cn(
        'relative px-3 text-left text-caption font-medium whitespace-nowrap text-text-2',
        isName && [STAYS, RIGHT_EDGE, 'left-(--name-left) first:pl-5'],
        takesRoom &&
          width === undefined && ['w-full', isName ? 'min-w-[min(18rem,55cqw)]' : 'min-w-36'],
        className,
      )}
      {...props}
    />
  )
}

function columnStyle(width: number | undefined): CSSProperties | undefined {
  return width === undefined ? undefined : { width, minWidth: width, maxWidth: width }
}

/**
 * A column that has been wide once stays so: else all columns would move with each page, and with
 * each letter of a search.
 */
function keepWidest(cell: HTMLTableCellElement) {
  const sizes = new ResizeObserver(([size]) => {
    const width = size?.borderBoxSize[0]?.inlineSize
    // The opening of a screen has no time for it.
    requestIdleCallback(() => {
      // Names got more in a wider window than there may be now.
      cell.style.minWidth = `min(${width}px, var(--widest-name))`
    })
  })
  sizes.observe(cell)
  return () => sizes.disconnect()
}

/** A text that is too long for its column is cut. */
export function TableCell({ className, ...props }: ComponentProps<'td'>) {
  return <td dir="auto" className={cn('max-w-56 truncate px-3', className)} {...props} />
}

/** The cell that names the row. It asks for no room of its own. */
export function NameCell({ className, ...props }: ComponentProps<'td'>) {
  return (
    <td
      dir="auto"
      className={cn(
        'left-(--name-left) max-w-0 truncate px-3 font-medium text-text first:pl-5',
        STAYS,
        RIGHT_EDGE,
        className,
      )}
      {...props}
    />
  )
}
