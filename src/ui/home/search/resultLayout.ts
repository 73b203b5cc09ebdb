// Where each row of the results stands. All heights are known, so only what is in sight has
// to be drawn: a key press replaces a dozen rows and not a thousand.

import type { SearchGroup } from './searchGroups.ts'

export const HEADING_HEIGHT = 28
export const HIT_HEIGHT = 46
/** The room around all rows. */
export const EDGE = 6
/** The most that can be in sight. */
export const SIGHT_HEIGHT = 512
/** A row is drawn some steps before it comes into sight, so that most scrolling draws nothing. */
const STEP = 4 * HIT_HEIGHT

export interface PlacedGroup extends SearchGroup {
  /** How far its first hit lies below the start of the list. */
  top: number
  /** The position of its first hit among those of all groups. */
  firstIndex: number
}

export function placeGroups(groups: readonly SearchGroup[]): PlacedGroup[] {
  let top = EDGE
  let firstIndex = 0
  return groups.map((group) => {
    const placed = { ...group, top: top + HEADING_HEIGHT, firstIndex }
    top = placed.top + group.hits.length * HIT_HEIGHT
    firstIndex += group.hits.length
    return placed
  })
}

/** How far the list is scrolled, in whole steps. */
export function scrolledSteps(scrollTop: number): number {
  return Math.floor(scrollTop / STEP) * STEP
}

/** The hits of a group to draw: from `first` up to, not including, `end`. */
export function hitsToDraw({ top, hits }: PlacedGroup, scrolled: number) {
  const rowAt = (distance: number) =>
    Math.max(0, Math.min(hits.length, Math.ceil((distance - top) / HIT_HEIGHT)))
  return { first: rowAt(scrolled - STEP), end: rowAt(scrolled + STEP + SIGHT_HEIGHT) }
}

/** Where to scroll to so that a hit shows, as near as possible; with a group's first its heading. */
export function scrollToHit(
  groups: readonly PlacedGroup[],
  index: number,
  scrollTop: number,
  sightHeight: number,
): number {
  const group = groups.findLast(({ firstIndex }) => firstIndex <= index)
  if (!group) return scrollTop
  const row = index - group.firstIndex
  const top = group.top + row * HIT_HEIGHT
  const highest = top - EDGE - (row === 0 ? HEADING_HEIGHT : 0)
  const lowest = top + HIT_HEIGHT + EDGE - sightHeight
  return Math.max(lowest, Math.min(highest, scrollTop))
}
