// How block and prompt text is read: GitHub's markdown with line breaks kept, but no HTML.
// Tags are text, in prompts they mark parts.

import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked'
import { findFences } from '../../shared/markdown/fences.ts'
import { isTableRow, isTagLine, tableColumns } from '../../shared/markdown/lineKinds.ts'
import { sealLiterals } from '../../shared/markdown/literals.ts'
import { seal, unseal } from '../../shared/markdown/sealedText.ts'
import { emStrong } from './emphasis.ts'
import { joinParts } from './joinParts.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

/** No text goes on behind it. */
const TO_NEXT_SIGN = /^(?:`+|~+|.)[^\\<![`*~_\n]*.?/s

/** The first line that may end a text. */
const TEXT_END = /\n(?:(?<border>[ \t>]*\|?(?: *:?-+:? *\|))|[ \t]*(?:\n|$)| {0,3}[-+*_=>#`~\d])/

const { defaults } = new Marked({
  gfm: true,
  breaks: true,
  tokenizer: {
    emStrong,
    html: () => undefined,
    def: () => undefined,
    list(source) {
      const marker = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?!\S) */.exec(source)?.[0]
      if (!marker) return undefined
      return Tokenizer.prototype.list.call(this, beforeTagLine(source, marker.length))
    },
    // Text right below a quote or table is no part of it, and neither is another table.
    blockquote(source) {
      const quote = /^(?: {0,3}>.*(?:\n|$))+/.exec(source)
      return quote ? Tokenizer.prototype.blockquote.call(this, quote[0]) : undefined
    },
    table(source) {
      return Tokenizer.prototype.table.call(this, source.slice(0, tableEnd(source)))
    },
    // The library would look for a heading's underline below the next tables, too: at each text.
    lheading(source) {
      const end = TEXT_END.exec(source)
      const text = end?.groups?.border ? source.slice(0, end.index) : source
      return Tokenizer.prototype.lheading.call(this, text)
    },
    // For an email address, the library would look through all of a long word, at each sign in it.
    inlineText(source) {
      const text = source.includes('@') ? source : TO_NEXT_SIGN.exec(source)![0]
      return Tokenizer.prototype.inlineText.call(this, text)
    },
    url(source) {
      if (!source.includes('@') && !/^(?:https?:|ftp:|www\.)/i.test(source)) return undefined
      // Behind an address, a backtick begins code.
      const end = Tokenizer.prototype.url.call(this, source)?.raw.search(/\\*`/) ?? -1
      const address = end < 0 ? source : source.slice(0, end)
      const link = Tokenizer.prototype.url.call(this, address)
      return link && withEscapes(link, source)
    },
  },
})

/** What markdown mustn't touch is sealed in them. */
export function readBlocks(markdown: string): Token[] {
  return createLexer().lex(sealed(markdown))
}

/** Cuts a text into parts that, rendered one by one, give the same as the whole. */
export function blockParts(markdown: string): string[] {
  return unlessTooDeep(
    () => joinParts(createLexer().blockTokens(sealed(markdown)), () => false),
    [markdown],
  )
}

/** Three make a rule. More are a line to sign on, or a blank to fill in. */
const BLANK = /(?<!\\)_{4,}/g

/** Seals what is text, whatever it looks like. A fence that isn't closed would take in all below. */
function sealed(markdown: string): string {
  const text = sealLiterals(markdown.replace(/\r\n?/g, '\n')).replace(BLANK, seal)
  let whole = ''
  let position = 0
  for (const { start, end, isClosed } of findFences(text, linesInLists)) {
    const code = text.slice(start, end)
    whole += sealBars(text.slice(position, start))
    whole += isClosed ? code : code.replace(/`+|~+/, seal)
    position = end
  }
  return whole + sealBars(text.slice(position))
}

/** A fence may begin right behind the marker of a list's entry. */
function linesInLists(text: string): string[] {
  return text.replace(/^ *(?:(?:[-+*]|\d{1,9}[.)]) +)+(?=```|~~~)/gm, '').split('\n')
}

/** Seals the bars in tables that part no cells: typed behind a backslash, or more than there are. */
function sealBars(markdown: string): string {
  if (!markdown.includes('|')) return markdown
  let columns = 0
  const lines = markdown.split('\n')
  return lines
    .map((line, index) => {
      const begun = tableColumns(line, lines[index + 1] ?? '')
      if (begun > 0 || !isTableRow(line)) columns = begun
      return columns > 0 ? sealRowBars(line, begun > 0 ? Number.POSITIVE_INFINITY : columns) : line
    })
    .join('\n')
}

function sealRowBars(row: string, columns: number): string {
  const first = row.search(/[^\s>]/)
  const last = row.trimEnd().length - 1
  let cells = 1
  return row.replace(/\\\\\||\\.|\|/g, (found, index) => {
    if (found === '\\\\|') return seal('|')
    if (found !== '|' || index === first || index === last) return found
    cells += 1
    return cells > columns ? seal(found) : found
  })
}

function createLexer() {
  const lexer = new Lexer(defaults)
  const { other, block, inline } = lexer.tokenizer.rules
  // Otherwise a paragraph loses the spaces before its lines, and JSON its shape.
  lexer.tokenizer.rules = {
    block,
    other: { ...other, leadingSpaceTabGlobal: /(?!)/g },
    inline: { ...inline, br: /^(?: *|\\)\n(?!\s*$)/ },
  }
  return lexer
}

/** Where a table ends that the source begins with: before text, or before another table. */
function tableEnd(source: string): number | undefined {
  const lineAt = (start: number) => {
    const end = source.indexOf('\n', start)
    return source.slice(start, end < 0 ? undefined : end)
  }
  const beginsAt = (start: number) => {
    const header = lineAt(start)
    return tableColumns(header, lineAt(start + header.length + 1)) > 0
  }
  if (!beginsAt(0)) return undefined
  let end = lineAt(0).length + 1
  do end += lineAt(end).length + 1
  while (end < source.length && isTableRow(unseal(lineAt(end))) && !beginsAt(end))
  return end
}

/** A line that holds only a tag ends the list or quote above it, unless it's indented into it. */
function beforeTagLine(source: string, width: number): string {
  let isBelowBlank = false
  for (let start = source.indexOf('\n') + 1; start > 0; start = source.indexOf('\n', start) + 1) {
    const end = source.indexOf('\n', start)
    const line = source.slice(start, end < 0 ? undefined : end)
    const indent = line.search(/\S/)
    if (indent >= 0 && indent < width && isTagLine(unseal(line))) return source.slice(0, start)
    // No list or quote goes on behind this.
    if (isBelowBlank && /^(?!(?:[-+*]|\d{1,9}[.)])(?!\S))\S/.test(line)) return source
    isBelowBlank = indent < 0
  }
  return source
}

/**
 * In stored addresses stand backslashes of the block editor, which end one for the renderer
 * when they stand behind it.
 */
function withEscapes(link: Tokens.Link, source: string): Tokens.Link {
  const endsEscaped = /\\$/.test(link.raw) && /^[*_&\\]/.test(source.slice(link.raw.length))
  const raw = source.slice(0, link.raw.length + Number(endsEscaped))
  const text = raw.replace(/\\([*_&\\])/g, '$1')
  const href = link.href.replace(link.raw, () => text)
  return { ...link, raw, text, href, tokens: [{ type: 'text', raw: text, text }] }
}
