/*
 * Shows the graph as an SVG drawing that can be moved, zoomed and rearranged by dragging. New data
 * goes to a GraphLayout, which hands back pictures through state. Each render derives a view,
 * chosen by hand or fitted to the picture, and a layout effect passes both to FlatDrawing. Pointer
 * events run through one gesture state from press to release, which ends as a click, a move of the
 * background or a dragged node. Zooming and moving only replace the manual view, while dragging a
 * node also goes back to the layout, which answers with new pictures.
 */
import {
  type KeyboardEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { ZoomButtons } from '../../charts/ZoomButtons.tsx'
import { FitButton } from '../FitButton.tsx'
import { GraphToolbar } from '../GraphToolbar.tsx'
import type { GraphViewProps } from '../graphView.ts'
import { GraphLayout, type Picture, stepsBeforeGrowth } from '../layout/GraphLayout.ts'
import { answerNodeKey, nodeTowards } from '../nodeKeys.ts'
import { FlatDrawing } from './FlatDrawing.ts'
import {
  boundsOf,
  type FlatView,
  fitView,
  type Point,
  placeAt,
  ZOOM_MAX,
  ZOOM_MIN,
  zoomAround,
} from './flatView.ts'

const ZOOM_STEP = 1.25
const DRAG_THRESHOLD_PX = 3

interface Gesture {
  /** Null on the background. */
  nodeKey: string | null
  /**
   * In pixels from the top left corner of the svg, as pointOf gives them.
   */
  from: Point
  view: FlatView
  /**
   * Once true it stays so, so that a drag that returns to its start doesn't end as a click.
   */
  hasMoved: boolean
}

/** The library as a flat network: it can be moved, zoomed, and its nodes dragged. */
export function Graph2DView({
  data,
  activeKey,
  activeKeys,
  focusedKey,
  onHover,
  onNodeClick,
  onNodeFocus,
  onNodeOpen,
  fitKey,
  toolbarEnd,
}: GraphViewProps) {
  const svg = useRef<SVGSVGElement>(null)
  const drawing = useRef<FlatDrawing>(null)
  const { picture, hold } = useFlatLayout(data)
  const size = useSizeOf(svg)
  // What the person has chosen; without it, the whole graph shows, also after it has changed.
  const [manual, setManual] = useState<FlatView | null>(null)
  const [fittedFor, setFittedFor] = useState(fitKey)
  const [gesture, setGesture] = useState<Gesture | null>(null)

  // Setting state while rendering makes React render again before it commits, so the old view
  // isn't drawn for the new fitKey.
  if (fitKey !== fittedFor) {
    setFittedFor(fitKey)
    setManual(null)
  }
  // Without a manual view this fits anew on each render, so it follows a growing layout and a
  // resized svg.
  const view = manual ?? fitView(picture && boundsOf(picture), size.width, size.height)
  // Direction 1 multiplies the zoom by 1.25 and -1 by 0.8. Without a point, the middle of the svg
  // stays in place.
  const zoomBy = (direction: number, point = { x: size.width / 2, y: size.height / 2 }) =>
    setManual(zoomAround(view, ZOOM_STEP ** direction, point))

  // This has to stand before the drawing effect below: effects run in their order, and the first
  // draw needs the FlatDrawing made here.
  useLayoutEffect(() => {
    const made = new FlatDrawing(svg.current!)
    drawing.current = made
    return () => made.remove()
  }, [])
  // Has no dependency list on purpose, so it draws after each render that has a picture.
  useLayoutEffect(() => {
    if (picture) drawing.current?.draw({ picture, view, size, activeKey, activeKeys, focusedKey })
  })

  // The listener is added once, yet through the effect event it reads the view of the latest
  // render.
  const answerWheel = useEffectEvent((event: WheelEvent) => {
    // A plain wheel goes on scrolling the page. Browsers report a pinch on a trackpad as a wheel
    // with ctrlKey.
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    zoomBy(event.deltaY < 0 ? 1 : -1, pointOf(event, svg.current!))
  })
  useEffect(() => {
    const element = svg.current!
    const listener = (event: WheelEvent) => answerWheel(event)
    // React's own listener could not keep the page from zooming.
    element.addEventListener('wheel', listener, { passive: false })
    return () => element.removeEventListener('wheel', listener)
  }, [])

  // A key that isn't in the picture becomes index -1, which yields undefined.
  const nodeOf = (key: string | null) => picture?.data.nodes[picture.indexOf.get(key ?? '') ?? -1]

  function startGesture(event: PointerEvent<SVGSVGElement>) {
    if (event.button !== 0 || !event.isPrimary) return
    // Moves keep arriving when the pointer leaves the svg. Captured events have the svg as their
    // target, so the node's key must be read now, at the press.
    event.currentTarget.setPointerCapture(event.pointerId)
    const from = pointOf(event, event.currentTarget)
    setGesture({ nodeKey: nodeKeyOf(event.target), from, view, hasMoved: false })
  }
  function followPointer(event: PointerEvent<SVGSVGElement>) {
    if (!gesture) return
    const { nodeKey, from, view } = gesture
    const to = pointOf(event, event.currentTarget)
    if (!gesture.hasMoved) {
      // A shaky click stays a click: 2 px right and 2 px down are about 2.8 px, below the
      // threshold.
      if (Math.hypot(to.x - from.x, to.y - from.y) < DRAG_THRESHOLD_PX) return
      setGesture({ ...gesture, hasMoved: true })
    }
    if (nodeKey === null) {
      // Counts from the view at the press, not from the last move: with view.x 40, a pointer going
      // from 100 to 130 gives 70.
      setManual({ k: view.k, x: view.x + to.x - from.x, y: view.y + to.y - from.y })
    } else {
      // Pins the view. A fitted one would change with the bounds as the node moves, and the graph
      // would slip away under the pointer.
      setManual(view)
      const { x, y } = placeAt(view, to)
      hold(nodeKey, [x, y])
    }
  }
  // Serves pointercancel too: a held node is let go then as well, but no click is reported.
  function endGesture(event: PointerEvent) {
    if (!gesture) return
    setGesture(null)
    const node = nodeOf(gesture.nodeKey)
    if (gesture.hasMoved) {
      if (gesture.nodeKey !== null) hold(gesture.nodeKey, null)
    } else if (node && event.type === 'pointerup') onNodeClick(node)
  }

  function answerKey(event: KeyboardEvent) {
    const node = nodeOf(nodeKeyOf(event.target))
    if (!node || !picture) return
    answerNodeKey(event, {
      open: () => onNodeOpen(node),
      focus: () => onNodeFocus(node),
      move(key) {
        const next = nodeTowards(picture.positions, picture.indexOf.get(node.key)!, key)
        if (next !== null) drawing.current?.focusNode(next)
      },
    })
  }

  return (
    <>
      <GraphToolbar data={data} drawn={picture?.data}>
        <ZoomButtons zoom={view.k} min={ZOOM_MIN} max={ZOOM_MAX} onZoom={zoomBy} />
        <FitButton disabled={manual === null} onFit={() => setManual(null)} />
        {toolbarEnd}
      </GraphToolbar>
      {/* biome-ignore lint/a11y/useSemanticElements: no fieldset can be drawn in */}
      <svg
        ref={svg}
        role="group"
        aria-label="Graph of your library"
        onPointerDown={startGesture}
        onPointerMove={followPointer}
        onPointerUp={endGesture}
        onPointerCancel={endGesture}
        onPointerOver={(event) => !gesture && onHover(nodeKeyOf(event.target))}
        onPointerLeave={() => !gesture && onHover(null)}
        onFocus={(event) =>
          event.target.matches(':focus-visible') && onHover(nodeKeyOf(event.target))
        }
        onBlur={() => onHover(null)}
        onKeyDown={answerKey}
        className="min-h-0 w-full flex-1 cursor-grab touch-none select-none active:cursor-grabbing"
      />
    </>
  )
}

function useFlatLayout(data: GraphViewProps['data']) {
  const layout = useRef<GraphLayout>(null)
  const [picture, setPicture] = useState<Picture | null>(null)
  useEffect(() => {
    const made = new GraphLayout({
      dimensions: 2,
      // The radius grows with the root of the degree: 2.5 without links, 7.1 with four.
      radiusOf: (degree) => 2.5 + 2.3 * Math.sqrt(degree),
      hiddenSteps: stepsBeforeGrowth,
      stepsPerPicture: 8,
      onPicture: setPicture,
    })
    layout.current = made
    return () => made.close()
  }, [])
  // Runs after the effect above on mount, so the layout is there for the first data.
  useEffect(() => layout.current?.setData(data), [data])
  return {
    picture,
    hold: (key: string, at: readonly number[] | null) => layout.current?.hold(key, at),
  }
}

/**
 * Width and height are 0 until the observer first reports; fitView has an answer for that.
 */
function useSizeOf(element: { current: Element | null }) {
  const [size, setSize] = useState({ width: 0, height: 0 })
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      setSize({ width, height })
    })
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return size
}

function pointOf(event: { clientX: number; clientY: number }, area: Element): Point {
  const { left, top } = area.getBoundingClientRect()
  return { x: event.clientX - left, y: event.clientY - top }
}

/**
 * Looks at the target alone, not at its parents, so an element has to carry data-node itself to
 * count as a node.
 */
function nodeKeyOf(target: EventTarget): string | null {
  return (target instanceof SVGElement && target.dataset.node) || null
}
