/** A layout of thousands of nodes takes seconds, in which the page goes on. */
import type { LayoutAnswer, LayoutRequest } from './layoutMessages.ts'
import { type Simulation, startSimulation } from './simulation.ts'

/** Then it looks for news: a newer graph ends the layout of an older one. */
const SLICE_MS = 30
/** Between two pictures of a layout that the person watches. */
const PICTURE_MS = 16

let round = 0
let simulation: Simulation | null = null
let hiddenSteps = 0
let stepsPerPicture = 1
let isScheduled = false

addEventListener('message', ({ data }: MessageEvent<LayoutRequest>) => {
  if ('node' in data) {
    if (data.round !== round || !simulation) return
    simulation.hold(data.node, data.at)
  } else {
    round = data.round
    simulation = startSimulation(data)
    ;({ hiddenSteps, stepsPerPicture } = data)
  }
  if (!isScheduled) goOnIn(0)
})

function goOn() {
  isScheduled = false
  if (!simulation) return
  const start = performance.now()
  while (hiddenSteps > 0 && !simulation.isSettled()) {
    simulation.step()
    hiddenSteps--
    if (performance.now() - start > SLICE_MS) {
      return goOnIn(0)
    }
  }
  hiddenSteps = stepsPerPicture - 1
  simulation.step()
  const isSettled = simulation.isSettled()
  const answer: LayoutAnswer = { round, positions: simulation.positions(), isSettled }
  postMessage(answer, { transfer: [answer.positions.buffer] })
  if (!isSettled) goOnIn(start + PICTURE_MS - performance.now())
}

function goOnIn(delay: number) {
  isScheduled = true
  setTimeout(goOn, delay)
}
