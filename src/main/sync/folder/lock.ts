/** The last piece of work of each library. */
const tails = new Map<string, Promise<unknown>>()

/**
 * One operation on a library after another, whether the one before succeeded or failed. What runs
 * in here must not ask for the same lock: it would wait for itself.
 */
export async function withLock<Result>(
  libraryId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const before = tails.get(libraryId) ?? Promise.resolve()
  const result = before.then(work)
  const tail = result.catch(() => {})
  tails.set(libraryId, tail)
  try {
    return await result
  } finally {
    if (tails.get(libraryId) === tail) tails.delete(libraryId)
  }
}
