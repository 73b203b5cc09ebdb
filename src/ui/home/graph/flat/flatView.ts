import type { Picture } from '../layout/GraphLayout.ts'

/** A place (px, py) of the layout is drawn at (px * k + x, py * k + y). */
export interface FlatView {
  k: number
  x: number
  y: number
}

export interface Point {
  x: number
  y: number
}

interface Bounds {
  minX: number
  minY: number
  maxX: number
  maxY: number
}

export const ZOOM_MIN = 0.1
export const ZOOM_MAX = 4
/** So that a small graph isn't blown up. */
const FIT_MAX = 1.5
const FIT_PADDING = 28

function clampZoom(k: number): number {
  return Math.min(Math.max(k, ZOOM_MIN), ZOOM_MAX)
}

/** Shows the whole graph in the middle. */
export function fitView(bounds: Bounds | null, width: number, height: number): FlatView {
  if (!bounds || width === 0 || height === 0) return { k: 1, x: width / 2, y: height / 2 }
  const k = clampZoom(
    Math.min(
      (width - 2 * FIT_PADDING) / Math.max(1, bounds.maxX - bounds.minX),
      (height - 2 * FIT_PADDING) / Math.max(1, bounds.maxY - bounds.minY),
      FIT_MAX,
    ),
  )
  return {
    k,
    x: width / 2 - ((bounds.minX + bounds.maxX) / 2) * k,
    y: height / 2 - ((bounds.minY + bounds.maxY) / 2) * k,
  }
}

/** What lies under the point stays there. */
export function zoomAround(view: FlatView, factor: number, point: Point): FlatView {
  const k = clampZoom(view.k * factor)
  return {
    k,
    x: point.x - ((point.x - view.x) / view.k) * k,
    y: point.y - ((point.y - view.y) / view.k) * k,
  }
}

/** Where a point of the drawing lies in the layout. */
export function placeAt(view: FlatView, point: Point): Point {
  return { x: (point.x - view.x) / view.k, y: (point.y - view.y) / view.k }
}

/** Holds every node's circle; null without any. */
export function boundsOf({ radii, positions }: Picture): Bounds | null {
  if (radii.length === 0) return null
  const bounds = {
    minX: Number.POSITIVE_INFINITY,
    minY: Number.POSITIVE_INFINITY,
    maxX: Number.NEGATIVE_INFINITY,
    maxY: Number.NEGATIVE_INFINITY,
  }
  for (const [index, radius] of radii.entries()) {
    const x = positions[2 * index]!
    const y = positions[2 * index + 1]!
    bounds.minX = Math.min(bounds.minX, x - radius)
    bounds.minY = Math.min(bounds.minY, y - radius)
    bounds.maxX = Math.max(bounds.maxX, x + radius)
    bounds.maxY = Math.max(bounds.maxY, y + radius)
  }
  return bounds
}
