export interface Box {
  left: number
  top: number
  width: number
  height: number
}

const GAP = 6
/** From the edges of the window. */
const EDGE = 8

/**
 * Where a hint about something covers nothing of what has to stay readable: under it, over it, or
 * beside all that stand at its height. Null where there is no such place.
 */
export function freePlace(
  { width, height }: Pick<Box, 'width' | 'height'>,
  about: Box,
  readable: readonly Box[],
  room: Pick<Box, 'width' | 'height'>,
): Box | null {
  const within = (at: number, size: number, end: number) =>
    Math.max(EDGE, Math.min(at, end - size - EDGE))
  const left = within(about.left, width, room.width)
  const top = within(about.top, height, room.height)
  const atItsHeight = readable.filter((box) => box.top < top + height && top < box.top + box.height)
  const beside = Math.max(...[about, ...atItsHeight].map((box) => box.left + box.width)) + GAP
  const places = [
    { left, top: about.top + about.height + GAP },
    { left, top: about.top - height - GAP },
    { left: beside, top },
  ].map((place) => ({ ...place, width, height }))
  const isInside = (place: Box) =>
    place.top >= EDGE &&
    place.left + width <= room.width - EDGE &&
    place.top + height <= room.height - EDGE
  return places.find((it) => isInside(it) && !readable.some((box) => overlap(it, box))) ?? null
}

function overlap(a: Box, b: Box): boolean {
  return (
    a.left < b.left + b.width &&
    b.left < a.left + a.width &&
    a.top < b.top + b.height &&
    b.top < a.top + a.height
  )
}
