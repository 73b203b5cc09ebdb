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
  // At the beginning of a long list, the pointer is still where it scrolls: above the canvas.
  if (!canvas?.parentElement?.contains(document.elementFromPoint(point.x, point.y))) return null
  const list = canvas.querySelector('ol')
  if (!list) return 0
  const cards = cardsIn(canvas)
  const extents = cards.map(extentOf)
  const y = point.y - list.getBoundingClientRect().top
  if (dragged.from === 'palette') return insertIndexAt(extents, y)
  const from = cards.findIndex((card) => card.dataset.canvasEntry === dragged.instanceId)
  return from === -1 ? null : moveIndexAt(extents, from, y)
}

/**
 * Shows where a drag would land; null: it is over. Only what looks different from before is
 * touched, or the browser would lay out every card again at each move.
 */
export function markLanding(
  canvas: HTMLElement | null,
  dragged: DraggedCard,
  point: Point | null,
): void {
  if (!canvas) return
  // Before anything is measured: its room below the cards must not come and go.
  canvas.toggleAttribute('data-offers-end', point !== null && dragged.from === 'palette')
  const index = point && landingIndex(canvas, dragged, point)
  canvas.toggleAttribute('data-drop-over', index !== null)
  if (dragged.from === 'palette') markInsertion(canvas, index)
  else makeRoom(cardsIn(canvas), dragged.instanceId, index)
}

function markInsertion(canvas: HTMLElement, index: number | null) {
  const extents = cardsIn(canvas).map(extentOf)
  canvas.toggleAttribute('data-drop-last', index === extents.length)
  canvas.toggleAttribute('data-drop-line', index !== null && extents.length > 0)
  if (index === null || extents.length === 0) return
  const above = extents[index - 1]
  const below = extents[index]
  const end = above ? above.top + above.height : 0
  canvas.style.setProperty('--drop-line', `${below ? (end + below.top) / 2 : end + 4}px`)
}

/** The cards between the old place and the new one move aside; null: each is where it belongs. */
function makeRoom(cards: readonly HTMLElement[], instanceId: string, to: number | null) {
  const from = cards.findIndex((card) => card.dataset.canvasEntry === instanceId)
  const extents = cards.map(extentOf)
  const order = cards.map((_, index) => index)
  if (from !== -1 && to !== null) order.splice(to, 0, ...order.splice(from, 1))
  const gap = cards.length > 1 ? extents[1].top - extents[0].height : 0
  let top = 0
  for (const index of order) {
    const shift = top - extents[index].top
    const translate = shift === 0 ? '' : `0px ${shift}px`
    if (cards[index].style.translate !== translate) cards[index].style.translate = translate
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
