import { useLayoutEffect, useRef, useState } from 'react'

/**
 * Always the same function, which does what the given one would do now: for a part that isn't to
 * be drawn anew with every key. Only for what happens after the drawing, such as a click.
 */
export function useLatestCallback<Args extends unknown[], Result>(
  callback: (...args: Args) => Result,
): (...args: Args) => Result {
  const latest = useRef(callback)
  useLayoutEffect(() => {
    latest.current = callback
  })
  const [same] = useState(
    () =>
      (...args: Args) =>
        latest.current(...args),
  )
  return same
}
