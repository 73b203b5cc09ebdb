import { getWebGLSupport } from './webGl.ts'

export const IDLE_MS = 1000
const CONTINUOUS_FRAME_MS = 30
const CONTINUOUS_FRAME_MS_SOFTWARE = 60

interface FramePumpOptions {
  draw: () => void
  /** Between two frames of a movement that only decorates. */
  continuousMs?: number
  /** Whether the person is holding the pointer down on the drawing. */
  holding?: () => boolean
  now?: () => number
  requestFrame?: (callback: (time: number) => void) => number
  cancelFrame?: (request: number) => void
}

export function continuousFrameMs(): number {
  return getWebGLSupport() === 'software' ? CONTINUOUS_FRAME_MS_SOFTWARE : CONTINUOUS_FRAME_MS
}

/** Draws frames while something moves, and asks for none while nothing does. */
export function createFramePump({
  draw,
  continuousMs = CONTINUOUS_FRAME_MS,
  holding = () => false,
  now = () => performance.now(),
  requestFrame = (callback) => requestAnimationFrame(callback),
  cancelFrame = (request) => cancelAnimationFrame(request),
}: FramePumpOptions) {
  let awakeUntil = 0
  let isContinuous = false
  let step: ((time: number) => boolean) | null = null
  let request: number | null = null
  let isDestroyed = false
  let lastDrawn = Number.NEGATIVE_INFINITY

  function ask() {
    if (request === null && !isDestroyed) request = requestFrame(answerFrame)
  }
  function answerFrame(time: number) {
    request = null
    if (isDestroyed) return
    if (holding()) awakeUntil = Math.max(awakeUntil, time + IDLE_MS)
    const isAwake = time < awakeUntil
    if (!isAwake && isContinuous && time - lastDrawn < continuousMs) return ask()

    const hasStepped = isContinuous && step?.(time)
    if (isAwake || hasStepped) {
      draw()
      lastDrawn = time
    }
    if (isAwake || isContinuous) ask()
  }

  return {
    /** Draws every frame of the display for so long. */
    wake(duration = IDLE_MS) {
      awakeUntil = Math.max(awakeUntil, now() + duration)
      ask()
    },
    setContinuous(on: boolean) {
      isContinuous = on
      if (on) ask()
    },
    /** Moves the decoration on, and says whether anything has changed. */
    setStep(next: ((time: number) => boolean) | null) {
      step = next
    },
    destroy() {
      isDestroyed = true
      if (request !== null) cancelFrame(request)
    },
  }
}
