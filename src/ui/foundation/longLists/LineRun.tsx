import { type ComponentProps, type ReactNode, useMemo, useRef } from 'react'
import { useLinesInSight } from './useLinesInSight.ts'

interface LineRunProps<Line> extends Omit<ComponentProps<'div'>, 'children'> {
  lines: readonly Line[]
  /** Where it is a function, it and `lines` should stay the same while nothing changes. */
  lineHeight: number | ((line: Line) => number)
  /** Draws a line, with a `key`. */
  children: (line: Line, index: number) => ReactNode
}

/** A run of lines, however long: only those in sight are drawn. */
export function LineRun<Line>({ lines, lineHeight, children, ...props }: LineRunProps<Line>) {
  const run = useRef<HTMLDivElement>(null)
  const tops = useMemo(() => topsOf(lines, lineHeight), [lines, lineHeight])
  const heights = typeof lineHeight === 'number' ? lineHeight : tops
  const { first, end } = useLinesInSight(run, lines.length, heights)
  return (
    <div ref={run} style={{ height: tops.at(-1), paddingTop: tops[first] }} {...props}>
      {lines.slice(first, end).map((line, offset) => children(line, first + offset))}
    </div>
  )
}

/** Where each line begins, and where the last one ends. */
function topsOf<Line>(
  lines: readonly Line[],
  lineHeight: LineRunProps<Line>['lineHeight'],
): number[] {
  let top = 0
  const bottoms = lines.map((line) => {
    top += typeof lineHeight === 'number' ? lineHeight : lineHeight(line)
    return top
  })
  return [0, ...bottoms]
}
