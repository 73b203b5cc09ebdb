import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

// biome-ignore lint/suspicious/noExplicitAny: any function can be a task
type Tasks = Record<string, (...args: any[]) => unknown>

/**
 * A computer of its own: a thread with its own modules, and so with a back end, a clock and a data
 * folder that it shares with nobody. Its tasks are the functions that a module exports.
 */
export class Computer<Module extends Tasks> {
  readonly #thread: Worker
  /** By how much its clock is wrong. */
  clockAhead = 0

  /** `tasks` is the address of the module. */
  constructor(tasks: URL) {
    const thread = new URL('./computerThread.ts', import.meta.url)
    this.#thread = new Worker(thread, { workerData: { tasks: tasks.href } })
  }

  /** One task at a time; `now` is the right time. */
  async run<Name extends keyof Module & string>(
    now: number,
    name: Name,
    ...args: Parameters<Module[Name]>
  ): Promise<Awaited<ReturnType<Module[Name]>>> {
    this.#thread.postMessage({ name, args, now: now + this.clockAhead })
    const [{ error, result }] = await once(this.#thread, 'message')
    if (error) throw error
    return result
  }

  async stop() {
    await this.#thread.terminate()
  }
}
