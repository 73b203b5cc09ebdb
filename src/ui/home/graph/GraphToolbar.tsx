import type { ReactNode } from 'react'
import type { GraphData } from './graphNodes.ts'
import { isLargeGraph } from './layout/layoutMessages.ts'

interface GraphToolbarProps {
  data: GraphData
  /** What the picture shows: the former graph, until the new one is laid out. */
  drawn: GraphData | undefined
  children: ReactNode
}

export function GraphToolbar({ data, drawn, children }: GraphToolbarProps) {
  return (
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1 px-3 text-text-2">
      {children}
      {/* A small one is there before anybody could read it. */}
      {drawn !== data && isLargeGraph(data.nodes.length) && (
        <span role="status" className="text-text-3">
          Loading…
        </span>
      )}
    </div>
  )
}
