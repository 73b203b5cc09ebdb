import { useRef } from 'react'
import { useLinesInSight } from '../../foundation/longLists/useLinesInSight.ts'
import type { LeadingItems } from '../contracts.ts'
import { LIST_ROW_HEIGHT } from './ListRow.tsx'

/** What stands before the entries of the table. */
export function LeadingRows({ items: { count, rowAt } }: { items: LeadingItems }) {
  const run = useRef<HTMLTableSectionElement>(null)
  const { first, end } = useLinesInSight(run, count, LIST_ROW_HEIGHT)
  return (
    <tbody ref={run}>
      <Gap lines={first} />
      {indexes(first, end).map(rowAt)}
      <Gap lines={count - end} />
    </tbody>
  )
}

/** Stands for the rows that are out of sight. */
function Gap({ lines }: { lines: number }) {
  return lines > 0 && <tr style={{ height: lines * LIST_ROW_HEIGHT }} />
}

export function indexes(first: number, end: number): number[] {
  return Array.from({ length: end - first }, (_, offset) => first + offset)
}
