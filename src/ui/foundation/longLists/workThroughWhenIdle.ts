/** Does something with each item while the page has nothing else to do; gives what stops it. */
export function workThroughWhenIdle<Item>(
  items: readonly Item[],
  work: (item: Item) => void,
): () => void {
  const waiting = items.values()
  let request = requestIdleCallback(goOn)

  function goOn(deadline: IdleDeadline) {
    for (const item of waiting) {
      work(item)
      if (deadline.timeRemaining() < 1) {
        request = requestIdleCallback(goOn)
        return
      }
    }
  }
  return () => cancelIdleCallback(request)
}
