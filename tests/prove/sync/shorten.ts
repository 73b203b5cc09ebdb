/**
 * Leaves out steps as long as what remains still fails: first halves, then single ones. Gives the
 * shortest way to the fault that it finds, and that failure.
 */
export async function shorten<Step, Failure>(
  steps: readonly Step[],
  failure: Failure,
  failureOf: (steps: readonly Step[]) => Promise<Failure | null>,
): Promise<{ steps: readonly Step[]; failure: Failure }> {
  let shortest = { steps, failure }
  for (let size = steps.length >> 1; size >= 1; size = Math.min(size >> 1, shortest.steps.length)) {
    for (let from = 0; from < shortest.steps.length; ) {
      const fewer = shortest.steps.toSpliced(from, size)
      const found = await failureOf(fewer)
      if (found) shortest = { steps: fewer, failure: found }
      else from += size
    }
  }
  return shortest
}
