import { type ComponentProps, type ReactNode, useRef } from 'react'
import { useLinesInSight } from './useLinesInSight.ts'

interface LineRunProps<Line> extends Omit<ComponentProps<'div'>, 'children'> {
  lines: readonly Line[]
  lineHeight: number
  /** Draws a line, with a `key`. */
  children: (line: Line, index: number) => ReactNode
}

/** A run of lines, however long: only those in sight are drawn. */
export function LineRun<Line>({ lines, lineHeight, children, ...props }: LineRunProps<Line>) {
  const run = useRef<HTMLDivElement>(null)
  const { first, end } = useLinesInSight(run, lines.length, lineHeight)
  return (
    <div
      ref={run}
      style={{ height: lines.length * lineHeight, paddingTop: first * lineHeight }}
      {...props}
    >
      {lines.slice(first, end).map((line, offset) => children(line, first + offset))}
    </div>
  )
}
