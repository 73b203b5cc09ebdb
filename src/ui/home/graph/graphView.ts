import type { ReactNode } from 'react'
import type { GraphData, GraphNode } from './graphNodes.ts'

/** What the flat and the spatial view are given. */
export interface GraphViewProps {
  data: GraphData
  /** The node that is focused or pointed at. */
  activeKey: string | null
  /** It and all that it is linked with. */
  activeKeys: ReadonlySet<string> | null
  focusedKey: string | null
  onHover: (key: string | null) => void
  onNodeClick: (node: GraphNode) => void
  /** By keyboard, where no second click is waited for. */
  onNodeFocus: (node: GraphNode) => void
  onNodeOpen: (node: GraphNode) => void
  /** When it changes, the view shows the whole graph again. */
  fitKey: string
  toolbarEnd: ReactNode
}
