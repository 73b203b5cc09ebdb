// How block and prompt text is read: GitHub's markdown with line breaks kept, but no HTML.
// Tags are text, in prompts they mark parts.

import { Marked, type Token, Tokenizer, type Tokens } from 'marked'
import { sealLiterals } from '../../shared/markdown/literals.ts'
import { seal } from '../../shared/markdown/sealedText.ts'
import { joinParts } from './joinParts.ts'
import { sealLineSigns } from './lineSigns.ts'
import { createLexer, meantMarkup } from './meantMarkup.ts'
import { outsideCode } from './outsideCode.ts'
import { sealBars } from './tableBars.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

/** No text goes on behind it. */
const TO_NEXT_SIGN = /^(?:`+|~+|.)[^\\<![`*~_\n]*.?/s

const { defaults } = new Marked({
  gfm: true,
  breaks: true,
  tokenizer: {
    ...meantMarkup,
    html: () => undefined,
    def: () => undefined,
    // Text right below a quote is no part of it.
    blockquote(source) {
      const quote = /^(?: {0,3}>.*(?:\n|$))+/.exec(source)
      return quote ? Tokenizer.prototype.blockquote.call(this, quote[0]) : undefined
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
  return createLexer(defaults).lex(sealed(markdown))
}

/** Cuts a text into parts that, rendered one by one, give the same as the whole. */
export function blockParts(markdown: string): string[] {
  return unlessTooDeep(
    () => joinParts(createLexer(defaults).blockTokens(sealed(markdown)), () => false),
    [markdown],
  )
}

/** Seals what is text, whatever it looks like. A fence that isn't closed would take in all below. */
function sealed(markdown: string): string {
  return outsideCode(
    sealLiterals(markdown.replace(/\r\n?/g, '\n')),
    (text) => sealBars(sealLineSigns(text)),
    (fence) => fence.replace(/`+|~+/, seal),
  )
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
