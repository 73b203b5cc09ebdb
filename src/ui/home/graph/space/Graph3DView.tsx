/*
 * Shows the graph in 3D and joins three parts: a `GraphLayout` that reckons places, a `SpaceScene`
 * that draws them, and React, which keeps the marks and the keyboard. Data goes to the layout,
 * whose pictures go to the scene and, as `drawn`, back into the state. Scene and layout live in a
 * ref from the first effect until unmounting, and the later effects pass changes on to them. A
 * button without a look of its own lies over the canvas and gives the keyboard a place to be.
 */
import { Minus, Plus } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { IconButton } from '../../../foundation/controls/IconButton.tsx'
import { FitButton } from '../FitButton.tsx'
import { GraphToolbar } from '../GraphToolbar.tsx'
import { type GraphData, type GraphNode, nodeTitle } from '../graphNodes.ts'
import type { GraphViewProps } from '../graphView.ts'
import { GraphLayout, stepsBeforeGrowth } from '../layout/GraphLayout.ts'
import { answerNodeKey } from '../nodeKeys.ts'
import { SpaceScene } from './SpaceScene.ts'
import { useThemeColors } from './themeColors.ts'

interface Graph3DViewProps extends GraphViewProps {
  /** How fast it turns by itself; null: it doesn't. */
  speed: number | null
  /** The computer draws nothing in space after all. */
  onUnavailable: () => void
}

/**
 * Zooming out uses the inverse, 0.8, so that one click each way leads back to the same distance.
 */
const ZOOM_STEP = 1.25

/** The library as a network in space. */
export function Graph3DView({
  data,
  activeKey,
  activeKeys,
  onHover,
  onNodeClick,
  onNodeFocus,
  onNodeOpen,
  fitKey,
  toolbarEnd,
  speed,
  onUnavailable,
}: Graph3DViewProps) {
  const host = useRef<HTMLDivElement>(null)
  // Null before the first effect, after closing, and when the scene couldn't be made; hence the
  // optional calls below.
  const space = useRef<{ scene: SpaceScene; layout: GraphLayout }>(null)
  // The data of the last picture, which may lag behind `data` while a new layout is reckoned. The
  // keyboard goes by this one, since these are the nodes on the screen.
  const [drawn, setDrawn] = useState<GraphData>()
  const colors = useThemeColors()
  // The node that the Tab key leads to; the arrow keys go on from there.
  const [stopKey, setStopKey] = useState<string | null>(null)
  const [hasKeyboard, setHasKeyboard] = useState(false)
  // Falls back to the first node when none was chosen or the chosen one has left the graph.
  // Undefined before the first picture and for an empty graph, and then there is no button.
  const stop = drawn?.nodes.find(({ key }) => key === stopKey) ?? drawn?.nodes[0]
  // Null without the focus, so the ring goes away while the chosen stop is kept.
  const reachedKey = hasKeyboard && stop ? stop.key : null

  // An effect event, so that the effect that opens the scene can run once and needn't depend on
  // the callbacks. `onHold` names `layout` before its declaration, which works because it is
  // called later.
  const open = useEffectEvent(() => {
    const scene = new SpaceScene(host.current!, {
      onHover: (key) => hover(key),
      onNodeClick: (node) => click(node),
      onHold: (key, at) => layout.hold(key, at),
    })
    const layout = new GraphLayout({
      dimensions: 3,
      // The cube root lets the volume grow with the degree: 0 gives a radius of 4, 7 gives 8, and
      // 26 gives 12.
      radiusOf: (degree) => 4 * Math.cbrt(1 + degree),
      hiddenSteps: stepsBeforeGrowth,
      stepsPerPicture: 1,
      onPicture(picture) {
        scene.setPicture(picture)
        setDrawn(picture.data)
      },
    })
    return { scene, layout }
  })
  const hover = useEffectEvent(onHover)
  const click = useEffectEvent(onNodeClick)
  const giveUp = useEffectEvent(onUnavailable)

  // Must stay the first of the effects that use `space`: React runs them in order, and those below
  // would find null on mounting.
  useEffect(() => {
    try {
      space.current = open()
    } catch {
      // The ref stays null, so the other effects do nothing while the parent is told.
      giveUp()
      return
    }
    const { scene, layout } = space.current
    // The layout ends before the scene that its pictures are drawn in.
    return () => {
      space.current = null
      layout.close()
      scene.close()
    }
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is picked is shown whole
  useEffect(() => space.current?.scene.followGraph(0), [fitKey])
  useEffect(() => space.current?.layout.setData(data), [data])
  useEffect(
    () => space.current?.scene.mark({ activeKey, activeKeys, reachedKey, colors }),
    [activeKey, activeKeys, reachedKey, colors],
  )
  // Under the arrow keys, the graph holds still.
  const isSpinning = speed !== null && !hasKeyboard
  // `spin` gives back what ends it, and React calls that as the cleanup before a new speed or when
  // the keyboard comes.
  useEffect(() => (isSpinning ? space.current?.scene.spin(speed) : undefined), [isSpinning, speed])

  // Runs when the button gets the focus, by Tab or through `autoFocus` after an arrow key. It
  // treats the node as if the pointer were on it, so its neighbours are marked too.
  function reach(node: GraphNode) {
    setHasKeyboard(true)
    onHover(node.key)
    space.current?.scene.bringInSight(node)
  }
  function leave() {
    setHasKeyboard(false)
    onHover(null)
  }
  function answerKey(event: KeyboardEvent, node: GraphNode) {
    answerNodeKey(event, {
      open: () => onNodeOpen(node),
      focus: () => onNodeFocus(node),
      // A new stop key gives the button another `key`, so React mounts a new one; that takes the
      // focus, and its `onFocus` calls `reach`. Without a node on that side everything stays.
      move(key) {
        const next = space.current?.scene.nodeTowards(node, key)
        if (next) setStopKey(next.key)
      },
    })
  }
  const zoomBy = (factor: number) => space.current?.scene.zoomBy(factor)
  return (
    <>
      <GraphToolbar data={data} drawn={drawn}>
        <div className="flex items-center">
          <IconButton label="Zoom out" size="icon-row" onClick={() => zoomBy(1 / ZOOM_STEP)}>
            <Minus aria-hidden />
          </IconButton>
          <IconButton label="Zoom in" size="icon-row" onClick={() => zoomBy(ZOOM_STEP)}>
            <Plus aria-hidden />
          </IconButton>
          <FitButton onFit={() => space.current?.scene.followGraph()} />
        </div>
        {toolbarEnd}
      </GraphToolbar>
      <div className="relative min-h-0 flex-1 overflow-hidden rounded-b-card">
        <div
          ref={host}
          role="img"
          aria-label="3D graph of your library"
          className="absolute inset-0 cursor-grab touch-none select-none active:cursor-grabbing"
        />
        {stop && (
          <button
            // One for each node, so that a screen reader says where the keyboard has come.
            key={stop.key}
            type="button"
            // biome-ignore lint/a11y/noAutofocus: it takes over from the node before
            autoFocus={hasKeyboard}
            aria-label={nodeTitle(stop)}
            onFocus={() => reach(stop)}
            onBlur={leave}
            onKeyDown={(event) => answerKey(event, stop)}
            className="pointer-events-none absolute inset-0 outline-none"
          />
        )}
      </div>
    </>
  )
}
