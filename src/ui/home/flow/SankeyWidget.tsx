/*
 * Draws which blocks go into which prompts as a home widget, with search, zoom and a stepper for
 * how many items the left column may have. The saved config holds direction and limit; what is
 * picked, focused or hovered is local state, kept as ids and looked up again in the current data
 * at each render. A pick replaces the limited chart by the whole one narrowed to that item, while
 * focus and hover only decide which node is active.
 */
import { useMemo, useState } from 'react'
import { SizeStepper } from '../../foundation/controls/SizeStepper.tsx'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { ArtifactSearch } from '../charts/ArtifactSearch.tsx'
import { FocusChip } from '../charts/FocusChip.tsx'
import { ZoomButtons } from '../charts/ZoomButtons.tsx'
import { ZoomedArea } from '../charts/ZoomedArea.tsx'
import { EmptyWidget } from '../EmptyWidget.tsx'
import { type HomeLibrary, useHomeLibrary } from '../useHomeLibrary.ts'
import { WidgetHeaderSlot } from '../WidgetHeaderSlot.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { FlowChart } from './FlowChart.tsx'
import {
  computeSankeyData,
  filterSankeyThroughNode,
  nodesOf,
  type SankeyData,
} from './sankeyData.ts'

const LIMIT_MAX = 100
const ZOOM_MAX = 3
const ZOOM_STEP = 0.5
/**
 * Index 0 gives --color-chart-1 and index 7 gives --color-chart-8.
 */
const PALETTE = Array.from({ length: 8 }, (_, index) => `var(--color-chart-${index + 1})`)

// The search goes through the whole chart, also where only its top is shown.
const wholeChart = cachedPer((library: HomeLibrary) => computeSankeyData(library))
/**
 * An undefined limit falls back to the default of infinity, so no linked prompt is cut off.
 */
const wholeReversedChart = cachedPer((library: HomeLibrary) =>
  computeSankeyData(library, undefined, true),
)
const searchItems = cachedPer((data: SankeyData) =>
  nodesOf(data).map(({ id, name, skill, kind, libraryId }) => ({
    key: id,
    name,
    skill,
    typeLabel: kind === 'block' ? 'Block' : 'Prompt',
    libraryId,
  })),
)

/** Which blocks flow into which prompts. */
export function SankeyWidget({ widget, onConfigChange }: WidgetProps) {
  const { limit, sankeyReversed: reversed } = widget.config
  const library = useHomeLibrary()
  const { loading } = useAppData()
  const { openItem } = useNavigation()
  const [pickedId, setPickedId] = useState<string | null>(null)
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const [hoveredId, setHoveredId] = useState<string | null>(null)
  const [zoom, setZoom] = useState(1)

  // Pointing, focusing and zooming render again too; the memo spares them this computation.
  const top = useMemo(() => computeSankeyData(library, limit, reversed), [library, limit, reversed])
  // A function, so that the whole chart is computed only when a pick or the search calls for it.
  const whole = () => (reversed ? wholeReversedChart : wholeChart)(library)
  // It may have gone since; then the chart is as without it, until it comes back.
  const picked =
    pickedId === null ? undefined : searchItems(whole()).find(({ key }) => key === pickedId)
  // Narrowed from the whole chart, since the picked item may rank below the limit and be missing
  // from top.
  const data = picked ? filterSankeyThroughNode(whole(), picked.key) : top
  // Undefined once the node has left the chart; focusedId stays set, so the chip shows '…' and can
  // still clear it.
  const focused = nodesOf(data).find(({ id }) => id === focusedId)
  // A bar that goes from under the pointer doesn't tell.
  const hovered = nodesOf(data).find(({ id }) => id === hoveredId)

  // A focus kept across a pick could point at a node that the narrowed chart lacks. Null ends the
  // pick and brings the limited chart back.
  function pick(id: string | null) {
    setFocusedId(null)
    setPickedId(id)
  }
  // Each step starts from the latest factor, so quick steps add up. At 3 another step in gives 3.5
  // and is held at 3; at 1 a step out stays at 1.
  const zoomBy = (direction: 1 | -1) =>
    setZoom((factor) => Math.min(Math.max(factor + direction * ZOOM_STEP, 1), ZOOM_MAX))

  // For the active node, focus goes before hover and hover before the pick; focusing the same node
  // again clears it. During loading an empty chart shows no message, as usage may still arrive.
  return (
    <>
      <WidgetHeaderSlot>
        <ArtifactSearch items={() => searchItems(whole())} picked={picked ?? null} onPick={pick} />
      </WidgetHeaderSlot>
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 px-3 text-text-2">
        <ZoomButtons zoom={zoom} min={1} max={ZOOM_MAX} onZoom={zoomBy} />
        {focusedId !== null && (
          <FocusChip name={focused?.name ?? '…'} onClear={() => setFocusedId(null)} />
        )}
        <div className="ml-auto [&_label]:mr-1">
          <SizeStepper
            id={`${widget.id}-top`}
            label={reversed ? 'Top prompts' : 'Top blocks'}
            noun={reversed ? 'top prompts' : 'top blocks'}
            value={limit}
            min={1}
            max={LIMIT_MAX}
            onChange={(next) =>
              onConfigChange((latest) => ({ ...latest, limit: Math.min(next, LIMIT_MAX) }))
            }
          />
        </div>
      </div>
      {data.links.length > 0 ? (
        <ZoomedArea zoom={zoom} onZoom={zoomBy}>
          {(size) => (
            <FlowChart
              data={data}
              name={`${reversed ? 'Prompts to Blocks' : 'Blocks to Prompts'} flow chart`}
              colors={blockColors(top, picked ? whole() : top)}
              activeId={focusedId ?? hovered?.id ?? picked?.key ?? null}
              onHover={setHoveredId}
              onFocus={(id) => setFocusedId((last) => (last === id ? null : id))}
              onOpen={({ kind, id }) => openItem(kind, id)}
              {...size}
            />
          )}
        </ZoomedArea>
      ) : (
        !loading && (
          <EmptyWidget>
            No block usage yet — reference a block in a Dynamic prompt to see it here.
          </EmptyWidget>
        )
      )}
    </>
  )
}

/** A block keeps its colour when the chart narrows to what is picked. */
function blockColors(top: SankeyData, whole: SankeyData): ReadonlyMap<string, string> {
  // The limited chart goes first and settles its blocks' colours; the whole one only adds blocks
  // not yet in the map. Otherwise a block could change colour on a pick, as its index may differ
  // between the two. The ninth block has index 8, and 8 % 8 = 0 starts the palette again.
  const colors = new Map<string, string>()
  for (const data of [top, whole]) {
    const blocks = nodesOf(data).filter(({ kind }) => kind === 'block')
    for (const [index, { id }] of blocks.entries()) {
      if (!colors.has(id)) colors.set(id, PALETTE[index % PALETTE.length]!)
    }
  }
  return colors
}
