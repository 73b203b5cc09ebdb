import { type PerspectiveCamera, Quaternion, Vector3 } from 'three'
import { randomAxis } from './spaceCamera.ts'

const DEGREES_PER_SECOND = 2
const AXIS_CHANGE_MS = 8000
const AXIS_DRIFT = 0.25

interface SpinOptions {
  camera: PerspectiveCamera
  target: Vector3
  speed: number
  /** While the person looks at something, or the camera is moving already. */
  holdsStill: () => boolean
}

/** The step of a slow turn about an axis that drifts: says whether the camera has moved. */
export function createIdleSpin({ camera, target, speed, holdsStill }: SpinOptions) {
  const lookDirection = () => camera.getWorldDirection(new Vector3())
  const axis = randomAxis(lookDirection())
  let goal = axis.clone()
  let nextGoalAt = Number.NEGATIVE_INFINITY
  let last: number | null = null

  return (time: number): boolean => {
    const seconds = Math.min(time - (last ?? time), 100) / 1000
    last = time
    if (holdsStill()) return false
    if (time >= nextGoalAt) {
      goal = randomAxis(lookDirection())
      nextGoalAt = time + AXIS_CHANGE_MS
    }
    axis.lerp(goal, Math.min(1, AXIS_DRIFT * seconds)).normalize()
    const angle = (DEGREES_PER_SECOND * speed * seconds * Math.PI) / 180
    const turn = new Quaternion().setFromAxisAngle(axis, angle)
    camera.position.sub(target).applyQuaternion(turn).add(target)
    camera.up.applyQuaternion(turn)
    camera.lookAt(target)
    return true
  }
}
