const SLICE_MS = 8

/** Long work that may rest at each `yield`. */
export type Slices<Result> = Generator<void, Result>

/**
 * Lets the page answer the person in between; gives what ends it. What takes no longer than one
 * slice is done at once.
 */
export function doInSlices<Result>(
  work: Slices<Result>,
  finish: (result: Result) => void,
): () => void {
  let timer: number | undefined
  function goOn() {
    const end = performance.now() + SLICE_MS
    let step = work.next()
    while (!step.done && performance.now() < end) step = work.next()
    if (step.done) finish(step.value)
    else timer = window.setTimeout(goOn)
  }
  goOn()
  return () => clearTimeout(timer)
}

/** For whoever can't go on without the result. */
export function doAtOnce<Result>(work: Slices<Result>): Result {
  let step = work.next()
  while (!step.done) step = work.next()
  return step.value
}
