/*
 * Checks the drawing helpers without a screen: the frame pump runs on a hand-driven clock, the
 * watch for input on mocked timers, and the WebGL check on a fake context. The counts of frames
 * follow from the 10 ms step of that clock, so a change to the step changes them all.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFramePump } from './framePump.ts'
import { watchInput } from './watchInput.ts'
import { detectWebGLSupport } from './webGl.ts'

/** A display that repaints every 10 ms, while somebody asks for it. */
function startDisplay(options: { holding?: () => boolean } = {}) {
  let time = 0
  let next: ((time: number) => void) | null = null
  const drawn: number[] = []
  const pump = createFramePump({
    ...options,
    draw: () => drawn.push(time),
    now: () => time,
    requestFrame(callback) {
      // The pump may have one request open at a time; a second would overwrite the first here.
      assert.equal(next, null, 'two frames are asked for')
      next = callback
      return 1
    },
    cancelFrame() {
      next = null
    },
  })
  /** Gives when frames were drawn meanwhile. */
  function run(duration: number): number[] {
    drawn.length = 0
    for (const end = time + duration; time < end; ) {
      time += 10
      const callback = next
      // Cleared before the call, since the callback may ask for the next frame while it runs.
      next = null
      callback?.(time)
    }
    return [...drawn]
  }
  return { pump, run, isAsked: () => next !== null }
}

test('frames are drawn while the pump is awake, and then none is asked for', () => {
  const { pump, run, isAsked } = startDisplay()
  pump.wake(800)
  pump.wake(250)
  // 79 frames at 10 ms each reach to 790 ms: the later, shorter wake doesn't cut the 800 ms short.
  assert.equal(run(2000).length, 79)
  assert.ok(!isAsked())
  pump.destroy()
  pump.wake()
  assert.deepEqual(run(100), [])
})

test('a decoration moves at a third of the rate, and draws nothing while it holds still', () => {
  const { pump, run, isAsked } = startDisplay()
  let moves = true
  pump.setStep(() => moves)
  pump.setContinuous(true)
  // One repaint in three is drawn, 30 ms apart.
  assert.deepEqual(run(100), [10, 40, 70, 100])
  moves = false
  assert.deepEqual(run(100), [])
  pump.setContinuous(false)
  // Lets a frame that was already asked for go by before the check that none follows.
  run(20)
  assert.ok(!isAsked())
})

test('frames go on for as long as the pointer is held', () => {
  let isHeld = true
  const { pump, run } = startDisplay({ holding: () => isHeld })
  pump.wake(10)
  // A wake of 10 ms alone would be over at once; it is the held pointer that keeps all 500
  // repaints drawing.
  assert.equal(run(5000).length, 500)
  isHeld = false
  // After the release, drawing goes on for 990 ms and then stops.
  assert.equal(run(5000).length, 99)
})

test('somebody who does nothing for two minutes is away until the next input', (t) => {
  // `Date` is mocked along with the timers, because `watchInput` reads the time through the
  // `Date.now` it is given.
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const target = new EventTarget()
  const heard: boolean[] = []
  const stop = watchInput(target, 120_000, (isPresent) => heard.push(isPresent), Date.now)
  t.mock.timers.tick(100_000)
  // Input at 100 s starts the two minutes anew, so absence is told at 220 s and not at 120 s.
  target.dispatchEvent(new Event('keydown'))
  t.mock.timers.tick(119_999)
  assert.deepEqual(heard, [])
  t.mock.timers.tick(1)
  assert.deepEqual(heard, [false])
  target.dispatchEvent(new Event('pointermove'))
  assert.deepEqual(heard, [false, true])
  stop()
  t.mock.timers.tick(200_000)
  assert.deepEqual(heard, [false, true])
})

// A renderer's name can make it software even when a fast context is given, but "Warpdrive" shows
// that WARP inside a longer word doesn't count.
for (const [renderer, isFast, expected] of [
  ['ANGLE (NVIDIA GeForce)', true, 'hardware'],
  ['ANGLE (NVIDIA GeForce)', false, 'software'],
  ['Google SwiftShader', true, 'software'],
  ['Microsoft Basic Render Driver', true, 'software'],
  ['ANGLE (WARP, D3D11)', true, 'software'],
  ['Warpdrive 3000', true, 'hardware'],
  [null, true, 'none'],
] as const) {
  test(`WebGL drawn by ${renderer}, ${isFast ? 'fast' : 'slowly'}: ${expected}`, () => {
    let released = 0
    const context = {
      getExtension: (name: string) =>
        name === 'WEBGL_lose_context' ? { loseContext: () => released++ } : {},
      getParameter: () => renderer,
    } as unknown as WebGLRenderingContext
    // A slow display refuses only the request that must be fast, which leads to "software"; with
    // no renderer both requests fail, which leads to "none".
    const support = detectWebGLSupport((mustBeFast) =>
      renderer === null || (mustBeFast && !isFast) ? null : context,
    )
    assert.equal(support, expected)
    // The context made for the check is let go of exactly once, whatever the verdict.
    assert.equal(released, renderer === null ? 0 : 1)
  })
}
