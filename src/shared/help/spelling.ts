/** Reads the words of a question as the guides write them, where somebody slipped on the keys or wrote "pass word". */

/** Shorter words have too many neighbours. */
const SHORTEST = 5

export function createSpelling(known: ReadonlySet<string>) {
  const all = [...known]

  function nearest(term: string): string {
    if (term.length < SHORTEST || known.has(term)) return term
    return all.find((other) => other[0] === term[0] && isOneSlip(term, other)) ?? term
  }

  return (terms: readonly string[]): string[] =>
    terms.flatMap((term, place) => {
      const before = terms[place - 1] ?? ''
      const isHalf = known.has(before + term) && !(known.has(before) && known.has(term))
      return before && isHalf ? [nearest(term), before + term] : nearest(term)
    })
}

/** Whether one letter is missing, too many, another, or changed places with the next. */
function isOneSlip(a: string, b: string): boolean {
  if (Math.abs(a.length - b.length) > 1 || b.length < SHORTEST - 1) return false
  let start = 0
  while (start < a.length && a[start] === b[start]) start++
  const [restA, restB] = [a.slice(start), b.slice(start)]
  return (
    restA.slice(1) === restB ||
    restA === restB.slice(1) ||
    restA.slice(1) === restB.slice(1) ||
    (restA.slice(2) === restB.slice(2) && restA[0] === restB[1] && restA[1] === restB[0])
  )
}
