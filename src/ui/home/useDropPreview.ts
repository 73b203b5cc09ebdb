import { type RefObject, useRef } from 'react'
import { clampDropPos, placeWithCascade } from '../../shared/home/moves.ts'
import { cellKey, cellsFor } from '../../shared/home/places.ts'
import { footprintOf, type GridPos, type WidgetType } from '../../shared/home/widgets.ts'
import type { Point } from '../foundation/dragging/DragArea.tsx'
import { gridArea } from './gridArea.ts'
import type { HomeLayout } from './useHomeLayout.ts'

/** A widget that the pointer has taken hold of. */
export interface HeldWidget {
  id: string
  type: WidgetType
  card: HTMLElement
  /** From the card's corner to the pointer. */
  grip: Point
}

/** Shows by hand, without drawing Home anew, where a dragged widget is and where it would land. */
export function useDropPreview(area: RefObject<HTMLElement | null>, { widgets, grid }: HomeLayout) {
  const outline = useRef<HTMLDivElement>(null)
  const lastTry = useRef({ on: '', widgets, hasRoom: false })

  const cellElements = () => [...(area.current?.querySelectorAll<HTMLElement>('[data-cell]') ?? [])]

  /** The cell that a cell at the card's corner covers most; null beside the grid. */
  function cellAt({ grip }: HeldWidget, { x, y }: Point): GridPos | null {
    let most = 0
    let found = -1
    for (const [index, element] of cellElements().entries()) {
      const { left, top, width, height } = element.getBoundingClientRect()
      const coveredWidth = width - Math.abs(left - (x - grip.x))
      const coveredHeight = height - Math.abs(top - (y - grip.y))
      const covered = coveredWidth > 0 && coveredHeight > 0 ? coveredWidth * coveredHeight : 0
      if (covered > most) [most, found] = [covered, index]
    }
    if (found < 0) return null
    return { row: Math.floor(found / grid.columns), col: found % grid.columns }
  }

  /** Tried once for each cell that the widget comes to, not for each step of the pointer. */
  function hasRoom(id: string, cell: GridPos): boolean {
    const on = `${id} ${cellKey(cell)}`
    if (lastTry.current.on !== on || lastTry.current.widgets !== widgets) {
      const hasRoom = placeWithCascade(widgets, id, cell, grid) !== null
      lastTry.current = { on, widgets, hasRoom }
    }
    return lastTry.current.hasRoom
  }

  function markLanding(held: HeldWidget, point: Point | null) {
    const { id, card, grip } = held
    const frame = outline.current
    card.style.removeProperty('translate')
    for (const element of cellElements()) delete element.dataset.dropTarget
    delete frame?.dataset.dropPreview
    if (!point) return

    const { left, top } = card.getBoundingClientRect()
    card.style.translate = `${point.x - grip.x - left}px ${point.y - grip.y - top}px`
    const widget = widgets.find((widget) => widget.id === id)
    const cell = cellAt(held, point)
    if (!widget || !cell || !frame) return

    const state = hasRoom(id, cell) ? 'valid' : 'invalid'
    const size = footprintOf(widget, grid.columns)
    const corner = clampDropPos(cell, size, grid)
    const covered = new Set(cellsFor(corner, size).map(cellKey))
    const marked = cellElements().filter((element) => covered.has(element.dataset.cell!))
    for (const element of marked) element.dataset.dropTarget = state
    frame.dataset.dropPreview = state
    frame.style.gridArea = gridArea(corner, size)
  }

  return { outline, cellAt, markLanding }
}
