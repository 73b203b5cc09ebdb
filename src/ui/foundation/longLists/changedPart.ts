/**
 * Where a list that is never changed in place differs from its last state: in the new one, from
 * `start` up to, not including, `end`. It compares places only, which costs next to nothing.
 */
export function changedPart(last: readonly unknown[], next: readonly unknown[]) {
  const growth = next.length - last.length
  const shorter = Math.min(last.length, next.length)
  let start = 0
  while (start < shorter && next[start] === last[start]) start += 1
  let end = next.length
  const firstEnd = start + Math.max(growth, 0)
  while (end > firstEnd && next[end - 1] === last[end - 1 - growth]) end -= 1
  return { start, end }
}
