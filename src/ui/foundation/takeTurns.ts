/**
 * Gives a function that runs one job after the other, in the order in which they were handed in. A
 * job that fails is its caller's concern; the next one goes on.
 */
export function takeTurns() {
  let last: Promise<unknown> = Promise.resolve()
  return <Result>(job: () => Promise<Result>): Promise<Result> => {
    const done = last.then(job)
    last = done.catch(() => {})
    return done
  }
}
