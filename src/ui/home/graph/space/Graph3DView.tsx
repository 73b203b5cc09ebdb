import { Minus, Plus } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { IconButton } from '../../../foundation/controls/IconButton.tsx'
import { FitButton } from '../FitButton.tsx'
import { GraphToolbar } from '../GraphToolbar.tsx'
import type { GraphData } from '../graphNodes.ts'
import type { GraphViewProps } from '../graphView.ts'
import { GraphLayout, stepsBeforeGrowth } from '../layout/GraphLayout.ts'
import { SpaceScene } from './SpaceScene.ts'
import { useThemeColors } from './themeColors.ts'

interface Graph3DViewProps extends GraphViewProps {
  /** How fast it turns by itself; null: it doesn't. */
  speed: number | null
  /** The computer draws nothing in space after all. */
  onUnavailable: () => void
}

const ZOOM_STEP = 1.25
/** The library as a network in space. */
export function Graph3DView({
  data,
  activeKey,
  activeKeys,
  onHover,
  onNodeClick,
  fitKey,
  toolbarEnd,
  speed,
  onUnavailable,
}: Graph3DViewProps) {
  const host = useRef<HTMLDivElement>(null)
  const space = useRef<{ scene: SpaceScene; layout: GraphLayout }>(null)
  const [drawn, setDrawn] = useState<GraphData>()
  const colors = useThemeColors()

  const open = useEffectEvent(() => {
    const scene = new SpaceScene(host.current!, {
      onHover: (key) => hover(key),
      onNodeClick: (node) => click(node),
      onHold: (key, at) => layout.hold(key, at),
    })
    const layout = new GraphLayout({
      dimensions: 3,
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

  useEffect(() => {
    try {
      space.current = open()
    } catch {
      giveUp()
      return
    }
    const { scene, layout } = space.current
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
    () => space.current?.scene.mark({ activeKey, activeKeys, colors }),
    [activeKey, activeKeys, colors],
  )
  useEffect(() => (speed === null ? undefined : space.current?.scene.spin(speed)), [speed])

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
      <div
        ref={host}
        role="img"
        aria-label="3D graph of your library"
        className="relative min-h-0 flex-1 cursor-grab touch-none overflow-hidden rounded-b-card select-none active:cursor-grabbing"
      />
    </>
  )
}
