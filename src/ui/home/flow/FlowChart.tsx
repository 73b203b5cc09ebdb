import { type KeyboardEvent, useMemo } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { RovingRows, useRovingRow } from '../../foundation/table/RovingRows.tsx'
import { useSingleClick } from '../../foundation/useSingleClick.ts'
import { labelMaxChars, truncate } from './flowTexts.ts'
import { type Band, layoutFlow, NODE_WIDTH, type PlacedNode } from './layoutFlow.ts'
import type { SankeyData, SankeyNode } from './sankeyData.ts'

interface FlowChartProps {
  data: SankeyData
  name: string
  width: number
  height: number
  /** By block id. */
  colors: ReadonlyMap<string, string>
  /** All that isn't linked with it fades. */
  activeId: string | null
  onHover: (id: string | null) => void
  onFocus: (id: string) => void
  onOpen: (node: SankeyNode) => void
}

const PROMPT_COLOR = 'var(--color-control)'
const LABEL_HEIGHT = 13

/** Blocks and prompts in two columns, with a band for each use. The arrow keys go from bar to bar. */
export function FlowChart(props: FlowChartProps) {
  const { data, name, width, height, colors, activeId, onHover, onFocus, onOpen } = props
  const { nodes, bands } = useMemo(() => layoutFlow(data, { width, height }), [data, width, height])
  const { afterSingleClick, cancelClick } = useSingleClick()
  const bright = activeNodeIds(data, activeId)
  const isFaded = ({ id }: SankeyNode) => bright.size > 0 && !bright.has(id)
  const labelled = nodesWithLabel(nodes, isFaded)
  const maxChars = labelMaxChars(width)

  return (
    <RovingRows role="group" aria-label={name} className="size-full">
      {/* biome-ignore lint/a11y/noSvgWithoutTitle: the group is named, and a title would follow the pointer */}
      <svg width={width} height={height} className="block text-caption">
        {bands.map((band) => {
          const { source, target } = band.link
          const isDimmed = activeId !== null && source.id !== activeId && target.id !== activeId
          const color = colors.get(source.id) ?? colors.get(target.id) ?? PROMPT_COLOR
          return (
            <path
              key={`${source.id} ${target.id}`}
              d={curve(band)}
              fill="none"
              stroke={color}
              strokeWidth={band.width}
              strokeOpacity={isDimmed ? 0.075 : 0.45}
            />
          )
        })}
        {nodes.map((placed) => (
          <FlowNode
            key={placed.node.id}
            placed={placed}
            isLeft={placed.x < width / 2}
            color={colors.get(placed.node.id) ?? PROMPT_COLOR}
            label={labelled.has(placed) ? truncate(placed.node.name, maxChars) : ''}
            isFaded={isFaded(placed.node)}
            onHover={onHover}
            onClick={() => afterSingleClick(() => onFocus(placed.node.id))}
            onOpen={() => {
              cancelClick()
              onOpen(placed.node)
            }}
          />
        ))}
      </svg>
    </RovingRows>
  )
}

interface FlowNodeProps {
  placed: PlacedNode
  isLeft: boolean
  color: string
  label: string
  isFaded: boolean
  onHover: (id: string | null) => void
  onClick: () => void
  onOpen: () => void
}

function FlowNode({
  placed: { node, x, y, height },
  isLeft,
  color,
  label,
  isFaded,
  onHover,
  onClick,
  onOpen,
}: FlowNodeProps) {
  function answerKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    if (event.key === 'Enter') onOpen()
    else onClick()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing has no buttons
    <g
      role="button"
      aria-label={`${node.name}, ${node.kind}`}
      onPointerEnter={() => onHover(node.id)}
      onPointerLeave={() => onHover(null)}
      onClick={onClick}
      onDoubleClick={onOpen}
      onKeyDown={answerKey}
      className={cn('cursor-pointer not-focus-visible:outline-none', isFaded && 'opacity-15')}
      {...useRovingRow(node.id)}
    >
      <title>{node.name}</title>
      <rect x={x} y={y} width={NODE_WIDTH} height={Math.max(height, 1)} rx={2} fill={color} />
      <text
        x={isLeft ? x + NODE_WIDTH + 6 : x - 6}
        y={y + height / 2}
        textAnchor={isLeft ? 'start' : 'end'}
        dominantBaseline="central"
        className="fill-text stroke-card stroke-3 [paint-order:stroke]"
      >
        {label}
      </text>
    </g>
  )
}

function curve({ from, to }: Band): string {
  const middle = (from.x + to.x) / 2
  return `M${from.x} ${from.y}C${middle} ${from.y} ${middle} ${to.y} ${to.x} ${to.y}`
}

/** The active node and all that it is linked with; none without one. */
function activeNodeIds({ links }: SankeyData, activeId: string | null): ReadonlySet<string> {
  if (activeId === null) return new Set()
  const joined = links.filter(({ source, target }) => [source.id, target.id].includes(activeId))
  return new Set([activeId, ...joined.flatMap(({ source, target }) => [source.id, target.id])])
}

/** Where bars stand too close for all labels, those that aren't faded choose first. */
function nodesWithLabel(
  nodes: readonly PlacedNode[],
  isFaded: (node: SankeyNode) => boolean,
): ReadonlySet<PlacedNode> {
  const labelled = new Set<PlacedNode>()
  const middleOf = ({ y, height }: PlacedNode) => y + height / 2
  for (const placed of nodes.toSorted(
    (a, b) => Number(isFaded(a.node)) - Number(isFaded(b.node)),
  )) {
    const isFree = [...labelled].every(
      (other) =>
        other.x !== placed.x || Math.abs(middleOf(other) - middleOf(placed)) >= LABEL_HEIGHT,
    )
    if (isFree) labelled.add(placed)
  }
  return labelled
}
