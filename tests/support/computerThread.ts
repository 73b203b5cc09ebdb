/** The inside of a `Computer`: carries out its tasks, one after another. */

import { parentPort, workerData } from 'node:worker_threads'
import { setTime } from './ownWorld.ts'

const tasks = await import(workerData.tasks)
parentPort!.on('message', async ({ name, args, now }) => {
  setTime(now)
  try {
    parentPort!.postMessage({ result: await tasks[name](...args) })
  } catch (error) {
    parentPort!.postMessage({ error })
  }
})
