/** What ends with the window before it is finished: closing the window asks about it. */

let running = 0

export async function untilDone<Result>(work: Promise<Result>): Promise<Result> {
  running += 1
  try {
    return await work
  } finally {
    running -= 1
  }
}

export function isWorkRunning(): boolean {
  return running > 0 || Boolean(window.brindleWick?.downloadsRunning)
}
