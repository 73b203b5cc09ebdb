/** Where a drag lands on the canvas, and how it shows: by hand, since 100 cards may lie there. */
import type { EntityType } from '../../../shared/items.ts'
import type { Point } from '../../foundation/dragging/DragArea.tsx'
import { type Extent, insertIndexAt, moveIndexAt } from './landing.ts'

export type DraggedCard = { name: string } & (
  | { from: 'palette'; kind: EntityType; id: string }
  | { from: 'canvas'; instanceId: string }
)

/** The place of a drop, once a card of the canvas is taken out; null where nothing can land. */
export function landingIndex(
  canvas: HTMLElement | null,
  dragged: DraggedCard,
  point: Point,
): number | null {
  if (!canvas?.contains(document.elementFromPoint(point.x, point.y))) return null
  const list = canvas.querySelector(':scope > ol')
  if (!list) return 0
  const cards = cardsIn(canvas)
  const extents = cards.map(extentOf)
  const y = point.y - list.getBoundingClientRect().top
  if (dragged.from === 'palette') return insertIndexAt(extents, y)
  const from = cards.findIndex((card) => card.dataset.canvasEntry === dragged.instanceId)
  return from === -1 ? null : moveIndexAt(extents, from, y)
}

/** Shows where a drag would land, and gives what takes that back. */
export function markLanding(
  canvas: HTMLElement | null,
  dragged: DraggedCard,
  point: Point,
): () => void {
  if (!canvas) return () => {}
  // Before anything is measured: its room below the cards must not come and go.
  if (dragged.from === 'palette') canvas.setAttribute('data-offers-end', '')
  const index = landingIndex(canvas, dragged, point)
  if (index !== null) {
    canvas.setAttribute('data-drop-over', '')
    if (dragged.from === 'palette') markInsertion(canvas, index)
    else makeRoom(cardsIn(canvas), dragged.instanceId, index)
  }
  return () => {
    for (const mark of ['data-offers-end', 'data-drop-over', 'data-drop-last', 'data-drop-line']) {
      canvas.removeAttribute(mark)
    }
    for (const card of cardsIn(canvas)) card.style.translate = ''
  }
}

function markInsertion(canvas: HTMLElement, index: number) {
  const extents = cardsIn(canvas).map(extentOf)
  if (index === extents.length) canvas.setAttribute('data-drop-last', '')
  if (extents.length === 0) return
  const above = extents[index - 1]
  const below = extents[index]
  const end = above ? above.top + above.height : 0
  canvas.setAttribute('data-drop-line', '')
  canvas.style.setProperty('--drop-line', `${below ? (end + below.top) / 2 : end + 4}px`)
}

/** The cards between the old place and the new one move aside. */
function makeRoom(cards: readonly HTMLElement[], instanceId: string, to: number) {
  const from = cards.findIndex((card) => card.dataset.canvasEntry === instanceId)
  const extents = cards.map(extentOf)
  const order = cards
    .map((_, index) => index)
    .toSpliced(from, 1)
    .toSpliced(to, 0, from)
  const gap = cards.length > 1 ? extents[1].top - extents[0].height : 0
  let top = 0
  for (const index of order) {
    cards[index].style.translate = `0 ${top - extents[index].top}px`
    top += extents[index].height + gap
  }
}

function cardsIn(canvas: HTMLElement): HTMLElement[] {
  return [...canvas.querySelectorAll<HTMLElement>('[data-canvas-entry]')]
}

/** Unlike its place in the window, this one doesn't change when the card moves aside. */
function extentOf({ offsetTop, offsetHeight }: HTMLElement): Extent {
  return { top: offsetTop, height: offsetHeight }
}
