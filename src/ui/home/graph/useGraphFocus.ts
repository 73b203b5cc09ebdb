import { useMemo, useRef, useState } from 'react'
import { useSingleClick } from '../../foundation/useSingleClick.ts'
import { type GraphData, type GraphNode, NOT_OPENABLE, neighborKeys } from './graphNodes.ts'

/**
 * Which node of a graph is active: the one that a click has focused, else the picked one, else the
 * one under the pointer. One that has gone doesn't count, until it comes back.
 */
export function useGraphFocus(
  data: GraphData,
  pickedKey: string | null,
  openNode: (node: GraphNode) => void,
) {
  const [focusKey, setFocusKey] = useState<string | null>(null)
  const [hoverKey, setHoverKey] = useState<string | null>(null)
  const { afterSingleClick, cancelClick } = useSingleClick()
  /** Waits for a second click. */
  const clicked = useRef<string>(null)

  const nodeOf = (key: string | null) =>
    key === null ? undefined : data.nodes.find((node) => node.key === key)
  const clickFocus = nodeOf(focusKey)
  const focusedKey = clickFocus?.key ?? pickedKey
  const activeKey = focusedKey ?? nodeOf(hoverKey)?.key ?? null

  const activeKeys = useMemo(
    () => (activeKey === null ? null : neighborKeys(data, activeKey)),
    [data, activeKey],
  )

  const toggleFocus = ({ key }: GraphNode) => setFocusKey((last) => (last === key ? null : key))

  function open(node: GraphNode) {
    cancelClick()
    clicked.current = null
    if (NOT_OPENABLE.has(node.kind)) toggleFocus(node)
    else openNode(node)
  }
  function click(node: GraphNode) {
    if (clicked.current === node.key) return open(node)
    clicked.current = node.key
    afterSingleClick(() => {
      clicked.current = null
      toggleFocus(node)
    })
  }
  return {
    /** By a click, not by the search. */
    clickFocus,
    focusedKey,
    activeKey,
    activeKeys,
    onHover: setHoverKey,
    onNodeClick: click,
    onNodeFocus: toggleFocus,
    onNodeOpen: open,
    clearFocus() {
      setFocusKey(null)
      setHoverKey(null)
    },
  }
}
