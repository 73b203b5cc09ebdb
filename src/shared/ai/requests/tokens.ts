/** The variables and comments of a text, which a rewrite has to keep. */
import { commentSpans } from '../../text/comments.ts'
import { VARIABLE_TOKEN_RE, variableTokenName } from '../../text/variables.ts'

/** What a request reminds the model of: each as written, once, in the order of the text. */
export function distinctTokens(text: string): string[] {
  const comments = commentSpans(text)
  const isInComment = (index: number) =>
    comments.some(({ start, end }) => start <= index && index < end)
  const variables = [...text.matchAll(VARIABLE_TOKEN_RE)].filter(({ index }) => !isInComment(index))
  const found = [
    ...comments.map(({ start, end }) => ({ start, raw: text.slice(start, end) })),
    ...variables.map(({ index, 0: raw }) => ({ start: index, raw })),
  ]
  return [...new Set(found.sort((a, b) => a.start - b.start).map(({ raw }) => raw))]
}

/** What an answer lost of the text that it rewrites, the variables before the comments. */
export function findMissingTokens(input: string, output: string): string[] {
  const kept = new Set(extractTokens(output).map(({ key }) => key))
  const missing = new Map<string, string>()
  for (const { key, raw } of extractTokens(input)) {
    if (!kept.has(key) && !missing.has(key)) missing.set(key, raw)
  }
  return [...missing.values()]
}

/** Two tokens with one key mean the same. Here a variable counts inside a comment, too. */
function extractTokens(text: string): { key: string; raw: string }[] {
  const variables = [...text.matchAll(VARIABLE_TOKEN_RE)].map(([raw, inner]) => ({
    key: `var:${variableTokenName(inner)}`,
    raw,
  }))
  const comments = commentSpans(text).map(({ start, end }) => {
    const raw = text.slice(start, end)
    return { key: `comment:${raw.slice('{{!'.length, -'}}'.length).trim()}`, raw }
  })
  return [...variables, ...comments]
}
