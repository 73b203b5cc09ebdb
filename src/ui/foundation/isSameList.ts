/** Whether two lists hold the very same values in the same order. */
export function isSameList(last: readonly unknown[], next: readonly unknown[]): boolean {
  return last.length === next.length && last.every((value, index) => Object.is(value, next[index]))
}
