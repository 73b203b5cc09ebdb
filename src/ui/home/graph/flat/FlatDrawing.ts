import { nodeTitle, truncateLabel } from '../graphNodes.ts'
import type { Picture } from '../layout/GraphLayout.ts'
import type { FlatView } from './flatView.ts'
import { type Labelled, placeLabels } from './placeLabels.ts'

interface FlatScene {
  picture: Picture
  view: FlatView
  size: { width: number; height: number }
  /** The node that is pointed at or focused; all that isn't linked with it fades. */
  activeKey: string | null
  activeKeys: ReadonlySet<string> | null
  focusedKey: string | null
}

const RADIUS_MIN = 2
const LABEL_MIN_RADIUS = 9
/** So small a graph has room for all of them. */
const LABELLED_WHOLE = 12
const LABELS_MAX = 300
const OUTLINE = 3 // half of it lies under the dot

/**
 * The graph as SVG, drawn by hand: React would need seconds for thousands of nodes. All that is
 * bright while the rest fades lies in layers of its own, so that pointing at a node changes little.
 */
export class FlatDrawing {
  readonly #svg: SVGSVGElement
  readonly #world = make('g', '')
  readonly #lines = make('path', 'fill-none stroke-text-3')
  readonly #dots = make('g', 'cursor-pointer fill-accent stroke-card [paint-order:stroke]')
  readonly #brightLines = make('path', 'pointer-events-none fill-none stroke-text opacity-80')
  readonly #brightDots = make(
    'g',
    'pointer-events-none fill-accent stroke-card [paint-order:stroke]',
  )
  readonly #labels = make(
    'g',
    'pointer-events-none fill-text stroke-card stroke-3 text-caps [paint-order:stroke]',
  )
  /** Follows the pointer, in the dot that is active. */
  readonly #title = make('title', '')
  /** The dot that the Tab key leads to; the arrow keys go on from there. */
  #stop: SVGElement | null = null
  #last: FlatScene | null = null

  constructor(svg: SVGSVGElement) {
    this.#svg = svg
    this.#world.append(this.#lines, this.#dots, this.#brightLines, this.#brightDots)
    svg.append(this.#world, this.#labels)
  }

  draw(scene: FlatScene) {
    const { picture, view, activeKey } = scene
    const last = this.#last
    this.#last = scene
    if (last?.picture.data !== picture.data) this.#makeDots(picture)
    if (last?.picture !== picture) this.#place(picture)
    if (last?.picture !== picture || last.view.k !== view.k) this.#size(picture, view)

    this.#world.setAttribute('transform', `translate(${view.x} ${view.y}) scale(${view.k})`)
    const isActive = activeKey !== null && picture.indexOf.has(activeKey)
    this.#lines.style.opacity = isActive ? '0.075' : '0.35'
    this.#dots.style.opacity = isActive ? '0.15' : ''
    this.#drawBright(scene)
    this.#drawLabels(scene)
  }

  remove() {
    this.#svg.replaceChildren()
  }

  /** By keyboard; from then on the Tab key leads to this one. */
  focusNode(index: number) {
    const dot = this.#dots.children[index]
    if (!(dot instanceof SVGElement)) return
    this.#stop?.setAttribute('tabindex', '-1')
    dot.setAttribute('tabindex', '0')
    dot.focus({ preventScroll: true })
    this.#stop = dot
  }

  #makeDots({ data, indexOf }: Picture) {
    const stop = this.#stop
    const hadFocus = stop !== null && stop === document.activeElement
    const dots = data.nodes.map((node) => {
      const dot = make('circle', 'outline-none')
      dot.dataset.node = node.key
      dot.setAttribute('role', 'button')
      dot.setAttribute('aria-label', nodeTitle(node))
      dot.setAttribute('tabindex', '-1')
      return dot
    })
    this.#dots.replaceChildren(...dots)
    this.#stop = dots[indexOf.get(stop?.dataset.node ?? '') ?? 0] ?? null
    this.#stop?.setAttribute('tabindex', '0')
    if (hadFocus) this.#stop?.focus({ preventScroll: true })
  }

  #place({ positions, links }: Picture) {
    for (const [index, dot] of [...this.#dots.children].entries()) {
      dot.setAttribute('cx', positions[2 * index]!.toFixed(1))
      dot.setAttribute('cy', positions[2 * index + 1]!.toFixed(1))
    }
    const all = Array.from({ length: links.length / 2 }, (_, index) => index)
    this.#lines.setAttribute('d', pathOf(this.#last!.picture, all))
  }

  /** Lines and edges are as wide at any zoom, and the smallest dots can still be seen. */
  #size({ radii }: Picture, { k }: FlatView) {
    for (const [index, dot] of [...this.#dots.children].entries()) {
      const r = Math.max(radii[index]!, RADIUS_MIN / k).toFixed(2)
      if (dot.getAttribute('r') !== r) dot.setAttribute('r', r)
    }
    for (const layer of [this.#lines, this.#brightLines]) {
      layer.setAttribute('stroke-width', String(1 / k))
    }
    for (const layer of [this.#dots, this.#brightDots]) {
      layer.setAttribute('stroke-width', String(OUTLINE / k))
    }
  }

  #drawBright({ picture, view: { k }, activeKey, activeKeys, focusedKey }: FlatScene) {
    const { links, indexOf } = picture
    const active = indexOf.get(activeKey ?? '')
    const touching: number[] = []
    for (let index = 0; active !== undefined && index < links.length / 2; index++) {
      if (links[2 * index] === active || links[2 * index + 1] === active) touching.push(index)
    }
    this.#brightLines.setAttribute('d', pathOf(picture, touching))

    this.#title.textContent = active === undefined ? '' : nodeTitle(picture.data.nodes[active]!)
    if (active !== undefined) this.#dots.children[active]!.append(this.#title)

    const bright: SVGElement[] = []
    const addRing = (dot: Element, gap: number, width: number, className: string) => {
      const ring = circle(dot, Number(dot.getAttribute('r')) + gap / k)
      ring.setAttribute('class', `fill-none ${className}`)
      ring.setAttribute('stroke-width', String(width / k))
      bright.push(ring)
    }
    for (const key of active === undefined ? [] : (activeKeys ?? [])) {
      const dot = this.#dots.children[indexOf.get(key) ?? -1]
      if (!dot) continue
      const copy = circle(dot, Number(dot.getAttribute('r')))
      bright.push(copy)
      if (key !== focusedKey) continue
      copy.setAttribute('class', 'stroke-none')
      addRing(dot, 3, 1.5, 'stroke-text')
    }
    // Its own outline would be faded together with it.
    if (this.#stop?.matches(':focus-visible')) addRing(this.#stop, 5, 2, 'stroke-accent')
    this.#brightDots.replaceChildren(...bright)
  }

  #drawLabels({ picture, view, size, activeKeys, focusedKey }: FlatScene) {
    const { data, degrees, radii, positions } = picture
    // Counted from the layout's middle, so that moving the graph leaves each label at its node.
    const inSight = data.nodes.flatMap((node, index) => {
      const x = positions[2 * index]! * view.k
      const y = positions[2 * index + 1]! * view.k
      const r = Math.max(RADIUS_MIN, radii[index]! * view.k)
      const isInSight =
        x + view.x > -r &&
        x + view.x < size.width + r &&
        y + view.y > -r &&
        y + view.y < size.height + r
      const isBright = !activeKeys || activeKeys.has(node.key)
      return isInSight && isBright ? [{ node, x, y, r, degree: degrees[index]! }] : []
    })
    const showsAll = activeKeys !== null || data.nodes.length <= LABELLED_WHOLE
    const labelled = inSight
      .filter(({ r }) => showsAll || r >= LABEL_MIN_RADIUS)
      .sort(
        (a, b) =>
          Number(b.node.key === focusedKey) - Number(a.node.key === focusedKey) ||
          b.degree - a.degree,
      )
      .slice(0, LABELS_MAX)
      .map(({ node, x, y, r }): Labelled => ({ text: truncateLabel(node.name), x, y, r }))

    this.#labels.setAttribute('transform', `translate(${view.x} ${view.y})`)
    this.#labels.replaceChildren(
      ...placeLabels(labelled, inSight).map(({ text, x, y }) => {
        const label = make('text', '')
        label.setAttribute('x', x.toFixed(1))
        label.setAttribute('y', y.toFixed(1))
        label.setAttribute('text-anchor', 'middle')
        label.setAttribute('dominant-baseline', 'central')
        label.textContent = text
        return label
      }),
    )
  }
}

function make<Name extends 'g' | 'path' | 'circle' | 'text' | 'title'>(
  name: Name,
  className: string,
): SVGElementTagNameMap[Name] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name)
  if (className) element.setAttribute('class', className)
  return element
}

function circle(like: Element, radius: number): SVGCircleElement {
  const copy = make('circle', '')
  for (const name of ['cx', 'cy']) copy.setAttribute(name, like.getAttribute(name)!)
  copy.setAttribute('r', radius.toFixed(2))
  return copy
}

/** All lines are one path: thousands of elements would take far longer. */
function pathOf({ positions, links }: Picture, indexes: readonly number[]): string {
  const place = (node: number) =>
    `${positions[2 * node]!.toFixed(1)} ${positions[2 * node + 1]!.toFixed(1)}`
  return indexes
    .map((index) => `M${place(links[2 * index]!)}L${place(links[2 * index + 1]!)}`)
    .join('')
}
