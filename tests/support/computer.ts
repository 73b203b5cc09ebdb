import { Worker } from 'node:worker_threads'

// biome-ignore lint/suspicious/noExplicitAny: any function can be a task
type Tasks = Record<string, (...args: any[]) => unknown>

/** The computer went off in the middle of a task. */
export class SwitchedOff extends Error {}

/**
 * A computer of its own: a thread with its own modules, and so with a back end, a clock and a data
 * folder that it shares with nobody. Its tasks are the functions that a module exports. A task that
 * ends the thread switches it off; with the next one it is on again, and remembers nothing.
 */
export class Computer<Module extends Tasks> {
  readonly #tasks: URL
  #thread: Worker | null = null
  /** By how much its clock is wrong. */
  clockAhead = 0

  /** `tasks` is the address of the module. */
  constructor(tasks: URL) {
    this.#tasks = tasks
  }

  /** One task at a time; `now` is the right time. */
  run<Name extends keyof Module & string>(
    now: number,
    name: Name,
    ...args: Parameters<Module[Name]>
  ): Promise<Awaited<ReturnType<Module[Name]>>> {
    this.#thread ??= new Worker(new URL('./computerThread.ts', import.meta.url), {
      workerData: { tasks: this.#tasks.href },
    })
    const thread = this.#thread
    return new Promise((resolve, reject) => {
      const switchOff = () => {
        this.#thread = null
        reject(new SwitchedOff())
      }
      thread.once('exit', switchOff)
      thread.once('message', ({ error, result }) => {
        thread.off('exit', switchOff)
        if (error) reject(error)
        else resolve(result)
      })
      thread.postMessage({ name, args, now: now + this.clockAhead })
    })
  }

  async stop() {
    await this.#thread?.terminate()
  }
}
