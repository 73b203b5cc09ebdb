/** What a slip of the fingers may have meant: a dictionary knows all words, but not how common they are. */

/** The words that people write most, the commonest first. */
const COMMON_WORDS =
  `the be to of and a in that have I it for not on with he as you do at this but his by
from they we say her she or an will my one all would there their what so up out if about who get which go
me when make can like time no just him know take people into year your good some could them see other than
then now look only come its over think also back after use two how our work first well way even new want
because any these give day most us is are was were been has had did does said made more very should here
where why before while must may might through still always never every much many such own same right help
need please thanks thank sorry read write wrote written send sent text word words line list name mail
question answer customer example each both between during without under again against until since
don't can't won't isn't aren't wasn't weren't doesn't didn't hasn't haven't hadn't couldn't wouldn't
shouldn't I'm I've I'll I'd you're you've you'll they're they've we're we've that's there's what's let's
it's he's she's`.split(/\s+/)

/** The common words that are one slip away: swapped letters first, then a missing, an extra, a wrong one. */
export function commonSlips(word: string): string[] {
  const typed = word.toLowerCase()
  return COMMON_WORDS.map((meant) => ({ meant, slip: slipBetween(typed, meant.toLowerCase()) }))
    .filter(({ slip }) => slip !== null)
    .sort((a, b) => a.slip! - b.slip!)
    .map(({ meant }) => inCapitalsOf(word, meant))
}

function slipBetween(typed: string, meant: string): number | null {
  let start = 0
  while (start < typed.length && typed[start] === meant[start]) start++
  const [rest, wanted] = [typed.slice(start), meant.slice(start)]
  if (rest.length > 1 && rest[1]! + rest[0]! + rest.slice(2) === wanted) return 0
  if (rest === wanted.slice(1)) return 1
  if (rest.slice(1) === wanted) return 2
  return rest.slice(1) === wanted.slice(1) ? 3 : null
}

function inCapitalsOf(typed: string, meant: string): string {
  if (typed.length > 1 && typed === typed.toUpperCase()) return meant.toUpperCase()
  const [first = ''] = typed
  return first === first.toLowerCase() ? meant : meant[0]!.toUpperCase() + meant.slice(1)
}
