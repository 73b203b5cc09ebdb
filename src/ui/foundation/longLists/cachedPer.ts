/**
 * Computes something once for each list or record, and forgets it together with that. The
 * library's lists are never changed in place: a changed list is another one.
 */
export function cachedPer<Source extends object, Result>(
  compute: (source: Source) => Result,
): (source: Source) => Result {
  const results = new WeakMap<Source, Result>()
  return (source) => {
    const known = results.get(source)
    if (known !== undefined) return known
    const result = compute(source)
    results.set(source, result)
    return result
  }
}
