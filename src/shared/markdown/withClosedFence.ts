import MarkdownIt, { type Token } from 'markdown-it'

const parser = new MarkdownIt('commonmark')

/**
 * What follows a text that breaks off inside code would be read as code, too. In a list or quote,
 * the code ends with that.
 */
export function withClosedFence(text: string): string {
  const last = blocksIn(text).at(-1)
  if (last?.type !== 'fence' || last.level > 0) return text
  const [start, end] = last.map!
  const closer = new RegExp(`^ {0,3}${last.markup[0]}{${last.markup.length},}[ \\t]*$`)
  const isClosed = end - 1 > start && closer.test(text.split('\n')[end - 1])
  return isClosed ? text : `${text.trimEnd()}\n${last.markup}`
}

/** Paragraphs, code and all other blocks, as Markdown has them. */
export function blocksIn(text: string): Token[] {
  const tokens: Token[] = []
  parser.block.parse(text, parser, {}, tokens)
  return tokens
}
