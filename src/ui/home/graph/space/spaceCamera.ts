import { type PerspectiveCamera, Vector3 } from 'three'
import type { Picture } from '../layout/GraphLayout.ts'

/** At the top and at the bottom. */
const FIT_PADDING_PX = 16
/** For the label under a node. */
const LABEL_ROOM = 4.5

/** Where a camera that keeps its direction sees the whole graph; null without nodes. */
export function fitCamera(
  { positions, radii }: Picture,
  camera: PerspectiveCamera,
  target: Vector3,
  height: number,
): { position: Vector3; target: Vector3 } | null {
  if (radii.length === 0) return null
  const center = new Vector3()
  const place = new Vector3()
  for (let node = 0; node < radii.length; node++) {
    center.add(place.fromArray(positions, 3 * node))
  }
  center.divideScalar(radii.length)
  let radius = 0
  for (let node = 0; node < radii.length; node++) {
    const reach = place.fromArray(positions, 3 * node).distanceTo(center)
    radius = Math.max(radius, reach + radii[node]! + LABEL_ROOM)
  }

  const room = Math.max(0.2, 1 - (2 * FIT_PADDING_PX) / Math.max(1, height))
  const vertical = ((camera.fov / 2) * Math.PI * room) / 180
  const horizontal = Math.atan(Math.tan(vertical) * camera.aspect)
  const distance = radius / Math.sin(Math.min(vertical, horizontal))
  const direction = camera.position.clone().sub(target)
  if (direction.lengthSq() < 1e-9) direction.set(0, 0, 1)
  return { position: direction.setLength(distance).add(center), target: center }
}

/** Mostly across the line of sight: the graph then turns rather than rolls. */
export function randomAxis(viewDirection: Vector3): Vector3 {
  const axis = new Vector3().random().subScalar(0.5)
  axis.addScaledVector(viewDirection, -0.8 * axis.dot(viewDirection))
  return axis.lengthSq() <= 1e-6 ? axis.set(0, 1, 0) : axis.normalize()
}
