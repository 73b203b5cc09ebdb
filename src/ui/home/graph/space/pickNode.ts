/*
 * Measures the ray against every node as a sphere and keeps the hit whose center lies nearest
 * along it.
 */
import { type Ray, Vector3 } from 'three'
import type { Picture } from '../layout/GraphLayout.ts'

/** The first node that a ray meets; null when it meets none. */
export function pickNode(
  ray: Ray,
  { positions, radii }: Pick<Picture, 'positions' | 'radii'>,
): number | null {
  let picked: number | null = null
  let nearest = Number.POSITIVE_INFINITY
  const center = new Vector3()
  for (let node = 0; node < radii.length; node++) {
    center.fromArray(positions, 3 * node).sub(ray.origin)
    const along = center.dot(ray.direction)
    // Pythagoras gives the squared distance from the ray's line, which holds only for a direction
    // of length 1.
    const aside = center.lengthSq() - along ** 2
    if (along < 0 || along > nearest || aside > radii[node]! ** 2) continue
    picked = node
    nearest = along
  }
  return picked
}
