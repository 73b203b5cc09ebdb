/*
 * Holds the three.js objects of the graph: one instanced mesh for the nodes, thin lines for the
 * links, and thicker lines for the links of the active node. `setPicture` brings places and `mark`
 * brings colours and the active node, in either order; colouring waits until both are there.
 * Spheres are made anew when the links array is another one, while a picture with the same links
 * just moves them. The geometries and materials hold memory of the graphics card, so they are
 * disposed of by hand.
 */
import {
  BufferAttribute,
  BufferGeometry,
  Color,
  Group,
  InstancedBufferAttribute,
  InstancedMesh,
  LineBasicMaterial,
  LineSegments,
  MeshLambertMaterial,
  SphereGeometry,
} from 'three'
import { LineMaterial } from 'three/examples/jsm/lines/LineMaterial.js'
import { LineSegments2 } from 'three/examples/jsm/lines/LineSegments2.js'
import { LineSegmentsGeometry } from 'three/examples/jsm/lines/LineSegmentsGeometry.js'
import { DIMMED_OPACITY } from '../graphNodes.ts'
import type { Picture } from '../layout/GraphLayout.ts'
import type { ThemeColors } from './themeColors.ts'

export interface SpaceMarks {
  activeKey: string | null
  activeKeys: ReadonlySet<string> | null
  /** Where the keyboard is. */
  reachedKey: string | null
  colors: ThemeColors
}

const LINK_OPACITY = 0.6
const HIGHLIGHT_WIDTH = 1.5
/** Above so many, spheres have fewer faces. */
const MANY_NODES = 1000

/** The nodes and lines of a graph, in three drawing calls however many there are. */
export class SpaceGraph {
  readonly object = new Group()
  readonly #nodes = new MeshLambertMaterial()
  readonly #lines = new LineSegments(
    new BufferGeometry(),
    new LineBasicMaterial({ transparent: true, opacity: LINK_OPACITY }),
  )
  /**
   * Drawn with `LineSegments2` because plain WebGL lines are mostly one pixel wide, whatever width
   * is asked for.
   */
  readonly #brightLines = new LineSegments2(
    new LineSegmentsGeometry(),
    new LineMaterial({ linewidth: HIGHLIGHT_WIDTH, transparent: true, opacity: LINK_OPACITY }),
  )
  #spheres: InstancedMesh | null = null
  #picture: Picture | null = null
  #marks: SpaceMarks | null = null

  constructor() {
    this.object.add(this.#lines, this.#brightLines)
    // They move all the time, and where they are isn't reckoned anew.
    for (const lines of this.object.children) lines.frustumCulled = false
  }

  setPicture(picture: Picture) {
    // The identity of the links array tells a new graph from new places of the same one. Whoever
    // hands in other nodes must hand in another array.
    const isNew = this.#picture?.links !== picture.links
    this.#picture = picture
    if (isNew) this.#makeSpheres(picture)
    this.#placeSpheres(picture)

    // The ends of the lines are the nodes themselves.
    const geometry = new BufferGeometry()
    // The positions serve as corners and the links as the index: a link of 3 and 7 draws from
    // corner 3 to corner 7. Nothing is copied, so neither array may be changed afterwards.
    geometry.setAttribute('position', new BufferAttribute(picture.positions, 3))
    geometry.setIndex(new BufferAttribute(picture.links, 1))
    // Dropping the reference wouldn't free the buffers on the graphics card, and pictures come
    // many times a second.
    this.#lines.geometry.dispose()
    this.#lines.geometry = geometry
    this.#lines.visible = picture.links.length > 0
    // New spheres have no colours yet; for mere movement the old ones still hold.
    if (isNew) this.#color()
    this.#drawBrightLines()
  }

  mark(marks: SpaceMarks) {
    this.#marks = marks
    this.#color()
    this.#drawBrightLines()
  }

  dispose() {
    this.#removeSpheres()
    this.#nodes.dispose()
    for (const lines of [this.#lines, this.#brightLines]) {
      lines.geometry.dispose()
      lines.material.dispose()
    }
  }

  #makeSpheres({ radii }: Picture) {
    this.#removeSpheres()
    // A radius of 1, which the matrix of each node stretches to its own. Exactly 1000 nodes still
    // get the finer sphere.
    const sphere =
      radii.length > MANY_NODES ? new SphereGeometry(1, 8, 6) : new SphereGeometry(1, 24, 16)
    // The number of instances is fixed here, hence a new mesh for a new graph.
    this.#spheres = new InstancedMesh(sphere, this.#nodes, radii.length)
    this.#spheres.frustumCulled = false
    // All zeros, which is black, until `#color` fills it.
    this.#spheres.instanceColor = new InstancedBufferAttribute(
      new Float32Array(3 * radii.length),
      3,
    )
    this.object.add(this.#spheres)
  }

  /**
   * The material stays, because the next mesh uses it again; `dispose` frees it at the end.
   */
  #removeSpheres() {
    this.#spheres?.removeFromParent()
    this.#spheres?.geometry.dispose()
    this.#spheres?.dispose()
  }

  #placeSpheres({ positions, radii }: Picture) {
    const { instanceMatrix } = this.#spheres!
    for (const [node, r] of radii.entries()) {
      const [x, y, z] = positions.subarray(3 * node, 3 * node + 3) as unknown as number[]
      // A 4 × 4 matrix, column by column: the radius on the diagonal scales, and the last column
      // moves. Each takes 16 numbers, so node 2 begins at 32.
      instanceMatrix.array.set([r, 0, 0, 0, 0, r, 0, 0, 0, 0, r, 0, x!, y!, z!, 1], 16 * node)
    }
    instanceMatrix.needsUpdate = true
  }

  #color() {
    // Whichever of `setPicture` and `mark` comes first ends here, and the second one colours.
    if (!this.#picture || !this.#marks || !this.#spheres) return
    const { activeKey, activeKeys, colors } = this.#marks
    const card = new Color(colors.card)
    const node = new Color(colors.node)
    const line = new Color(colors.line)
    const dimmedNode = fade(node, card)
    const dimmedLine = fade(line, card)
    for (const [index, { key }] of this.#picture.data.nodes.entries()) {
      // Null dims nothing, whereas a set dims whatever isn't in it.
      const isDimmed = activeKeys !== null && !activeKeys.has(key)
      this.#spheres.setColorAt(index, isDimmed ? dimmedNode : node)
    }
    this.#spheres.instanceColor!.needsUpdate = true
    // With an active node the other links step back, and its own are drawn once more on top by the
    // bright lines.
    this.#lines.material.color = activeKey === null ? line : dimmedLine
    this.#brightLines.material.color = new Color(colors.text)
  }

  #drawBrightLines() {
    if (!this.#picture) return
    const { links, positions, indexOf } = this.#picture
    const active = indexOf.get(this.#marks?.activeKey ?? '')
    const ends: number[] = []
    // Without an active node the loop doesn't start, `ends` stays empty and the bright lines are
    // hidden.
    for (let link = 0; active !== undefined && link < links.length; link += 2) {
      const [from, to] = [links[link]!, links[link + 1]!]
      if (from !== active && to !== active) continue
      // Six numbers for each link, copied from the positions. That is why the bright lines are
      // drawn anew with every picture, not just with new marks.
      for (const node of [from, to]) ends.push(...positions.subarray(3 * node, 3 * node + 3))
    }
    this.#brightLines.visible = ends.length > 0
    if (ends.length === 0) return
    // A new geometry, since another node has another number of links.
    this.#brightLines.geometry.dispose()
    this.#brightLines.geometry = new LineSegmentsGeometry().setPositions(ends)
  }
}

/** As style sheets would mix them: mixed as light, the colour would be lost. */
function fade(color: Color, card: Color): Color {
  // three.js keeps colours linear, so both are turned to sRGB, mixed there and turned back. The
  // clones keep the colours that were passed in as they are.
  const mixed = card.clone().convertLinearToSRGB()
  return mixed.lerp(color.clone().convertLinearToSRGB(), DIMMED_OPACITY).convertSRGBToLinear()
}
