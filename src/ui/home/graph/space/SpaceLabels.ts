/*
 * Writes names on a 2D canvas that lies over the 3D one, and rings the node with the keyboard.
 * `choose` picks and orders the names when the picture or the marks change; `draw` runs with each
 * frame, projects the chosen nodes through the camera and skips names that would cover an earlier
 * one. The order from `choose` thus decides who gets the room. `draw` needs the camera's matrices
 * up to date, so it comes after the scene was rendered.
 */
import { type PerspectiveCamera, Vector3 } from 'three'
import { isHub, truncateLabel } from '../graphNodes.ts'
import type { Picture } from '../layout/GraphLayout.ts'
import type { SpaceMarks } from './SpaceGraph.ts'

/**
 * Bounds the work of a frame, as each name is compared with those already placed.
 */
const LABELS_MAX = 300
const LINE_HEIGHT = 16

/**
 * The names under the nodes, as large at any distance, and the ring around the one that the
 * keyboard has reached: on a flat canvas above the others.
 */
export class SpaceLabels {
  readonly canvas = document.createElement('canvas')
  readonly #context = this.canvas.getContext('2d')!
  #shown: { text: string; node: number }[] = []

  constructor() {
    this.canvas.className = 'pointer-events-none absolute inset-0 size-full'
  }

  /** Those of the active node and its neighbours, else those that gather many items. */
  choose({ data, degrees, indexOf }: Picture, { activeKey, activeKeys }: SpaceMarks) {
    const active = indexOf.get(activeKey ?? '')
    // The active node comes first, then the others by falling degree. The cut at the end and
    // `draw` both favour the front of the list.
    this.#shown = data.nodes
      .flatMap((node, index) =>
        (activeKeys ? activeKeys.has(node.key) : isHub(node))
          ? [{ text: truncateLabel(node.name), node: index }]
          : [],
      )
      .sort(
        (a, b) =>
          Number(b.node === active) - Number(a.node === active) ||
          degrees[b.node]! - degrees[a.node]!,
      )
      .slice(0, LABELS_MAX)
  }

  draw(
    { positions, radii, indexOf }: Picture,
    { colors, reachedKey }: SpaceMarks,
    camera: PerspectiveCamera,
  ) {
    // The canvas is measured in device pixels; after the scaling below, everything is in CSS
    // pixels.
    const { width, height } = this.canvas
    const scale = devicePixelRatio
    const context = this.#context
    // The scaling of the frame before is still set and would otherwise multiply with the new one.
    context.setTransform(1, 0, 0, 1, 0, 0)
    context.clearRect(0, 0, width, height)
    context.scale(scale, scale)
    context.font = `600 12px ${getComputedStyle(this.canvas).fontFamily}`
    context.textAlign = 'center'
    context.textBaseline = 'middle'
    context.lineJoin = 'round'
    context.lineWidth = 3
    context.strokeStyle = colors.card
    context.fillStyle = colors.text

    const taken: { x: number; y: number; width: number }[] = []
    const place = new Vector3()
    // How many pixels one unit takes at a distance of 1; 360 because half the angle is needed, in
    // radians. With 600 pixels and 50 degrees it is about 643, so a radius of 4 at a distance of
    // 500 is drawn about 5 pixels large.
    const pixelsPerUnit = height / scale / 2 / Math.tan((camera.fov * Math.PI) / 360)
    const circleOf = (node: number) => {
      // Measured before `project`, which overwrites `place` with screen coordinates.
      const distance = place.fromArray(positions, 3 * node).distanceTo(camera.position)
      place.project(camera)
      if (place.z > 1) return null // behind the camera
      return {
        x: ((place.x + 1) / 2) * (width / scale),
        y: ((1 - place.y) / 2) * (height / scale),
        r: (radii[node]! * pixelsPerUnit) / distance,
      }
    }
    for (const { text, node } of this.#shown) {
      const circle = circleOf(node)
      if (!circle) continue
      const { x } = circle
      const below = circle.y + circle.r + 10
      // Depends on the font set above, so that must come first.
      const { width: textWidth } = context.measureText(text)
      // Nobody could read either.
      const isCovered = taken.some(
        (other) =>
          Math.abs(other.y - below) < LINE_HEIGHT / 2 &&
          Math.abs(other.x - x) < (other.width + textWidth) / 2,
      )
      if (isCovered) continue
      taken.push({ x, y: below, width: textWidth })
      // The outline in the colour of the card goes first, so that it parts the letters from the
      // lines behind them without covering the letters.
      context.strokeText(text, x, below)
      context.fillText(text, x, below)
    }

    const reached = indexOf.get(reachedKey ?? '')
    // Reckoned apart from the names, so the ring shows even if the node has no name on the canvas.
    const ringed = reached === undefined ? null : circleOf(reached)
    if (!ringed) return
    context.beginPath()
    context.arc(ringed.x, ringed.y, ringed.r + 4, 0, 2 * Math.PI)
    context.lineWidth = 2
    context.strokeStyle = colors.text
    context.stroke()
  }
}
