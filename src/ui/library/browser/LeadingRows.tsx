/*
 * Draws only the leading rows in sight, with blank rows of equal height in place of the others, so
 * that the scroll length stays the same.
 */
import { useRef } from 'react'
import { useLinesInSight } from '../../foundation/longLists/useLinesInSight.ts'
import { TABLE_ROW_HEIGHT } from '../../foundation/table/TableRow.tsx'
import type { LeadingItems } from '../contracts.ts'

/** What stands before the entries of the table. */
export function LeadingRows({ items: { count, rowAt } }: { items: LeadingItems }) {
  const run = useRef<HTMLTableSectionElement>(null)
  const { first, end } = useLinesInSight(run, count, TABLE_ROW_HEIGHT)
  // With 100 rows, first 20 and end 35, rows 20 to 34 are drawn between gaps of 20 and 65 lines.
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
  return lines > 0 && <tr style={{ height: lines * TABLE_ROW_HEIGHT }} />
}

/**
 * End is left out: 3 and 6 give 3, 4, 5.
 */
export function indexes(first: number, end: number): number[] {
  return Array.from({ length: end - first }, (_, offset) => first + offset)
}
