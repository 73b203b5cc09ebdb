// Words in documents and chat replies that look like markup. Who writes these puts no backslashes, as the
// block editor does: a sign that nobody meant would vanish, and a number become another one.

import { seal } from '../../shared/markdown/sealedText.ts'
import { sealTags } from './documentTags.ts'
import { sealSigns } from './meantMarkup.ts'
import { sealBars } from './tableBars.ts'

export function sealWords(markdown: string): string {
  let text = markdown.replace(/\r\n?/g, '\n')
  if (text.includes('<')) text = sealTags(text)
  if (/[\\$]/.test(text)) text = text.replace(FORMULA, seal).replace(PATH, seal)
  text = sealSigns(text)
  if (/[*_]/.test(text)) text = text.replace(STARS, seal)
  if (text.includes(']')) text = withNamedLines(text)
  return /-+:? *\||\| *:?-/.test(text) ? sealBars(text) : text
}

/** In "\(2\,000\)", "\," is no comma. */
const FORMULA =
  /(?<![\w\\])\\\(.+?\\\)|\\\[\s+(?=[^\s\\]|\\\w)(?:(?!\n\s*\n)[^`])+?\\\]|\$\$(?:(?!\n\s*\n)[^$`])+\$\$|(?<![\\$\w])\$(?![\s{])[^$\n]*\\[a-z,;{%][^$\n]*\$/g

/** "C:\_new" and "\\server\_new" have no escaped signs, nor has a shrug. */
const PATH =
  /(?<=¯)\\_|(?<![\w\\])(?:[a-z]:\\|\\\\(?=[\w.$-]{2,}(?:\\(?!\\)|[^\w.$\\{-]|$)))(?:\*(?=[\w.])|[^\s"<>|*?`)])*/gi

/** Letters of languages that have spaces between words. */
export const LETTER = '[\\p{sc=Latn}\\p{sc=Grek}\\p{sc=Cyrl}\\p{Nd}]'

/** Stars and underscores that neither begin nor end anything. */
const STARS = new RegExp(
  `(?<!\\\\)(?=[*_])(?:${[
    // 60*40*30, Länge*Breite, Schüler*innen, but not *n*th
    `(?<=${LETTER})(?<!(?<!${LETTER})\\*${LETTER}+)\\*(?=${LETTER})(?!${LETTER}+\\*(?!${LETTER}))`,
    '(?<=\\b\\w|[\\d)])\\*+(?=\\d)', // x**2
    '_{3,}(?! *$)|(?<=[<>^~])_(?=[<>^~])', // Name___, >_<
    '(?<=([^\\s\\p{L}\\p{N}\\p{Ps}\\p{Pe}*_`]))[*_]+(?=\\1)', // "___", /**/, ^_^
    '(?<=[\\p{Ps}\\p{Pi}])[*_]+(?=[\\p{Pe}\\p{Pf}“])', // (___), (*)
    '(?<![\\p{L}\\p{N}*_])(?:_+(?:[^\\P{P}*_]_+)+|\\*(?:[^\\P{P}*]\\*)+)(?![\\p{L}\\p{N}*_])', // __/__, *.*
    '(?<![\\p{L}\\p{N}*])\\*(?=\\.\\p{L})|(?<=[/:]|\\b\\w\\w?\\.)\\*(?=[.,;:)"])|(?<=\\s)\\*(?=/(?:\\s|$))', // *.ts, text/*, t.*
    '(?<=@)_', // @_anna_
    '__(?=(?:init|main|name|repr|dict|pycache|tests|mocks|[a-z]+_\\w+)__)|(?<=\\b__[a-z]+)__(?=[./(]\\w)', // __init__
  ].join('|')})`,
  'gmu',
)

export const LABEL = /\[((?:[^[\]\\]|\\.)+)\]/gs
/** Of a link. "[//]: # (…)" is a hidden note. */
const DEFINITION =
  /(?<=^ {0,3})\[((?:[^[\]\\\n]|\\.)+)\]:(?! *(?:#|<>)) *<?([^\s>]+)>?(?: +(?:".*"|'.*'|\(.*\)))? *$/gm
const DEFINITIONS = new RegExp(`(?:${DEFINITION.source}(?:\n+|$))+`, 'gm')
/** The number of a source, as in "2020[1]": as a link, it would lose its brackets. */
const SOURCE = /(?<!(?<!\[\^?\d+)\])\[(?=(\d+|\^[^\s\]]+)\](?![(:]))/g

/** "[Hotel]: …" is a line to read, unless a link goes by that name, or by one of those beside it. */
function withNamedLines(markdown: string): string {
  const cited = new Set<string>()
  const text = markdown.replace(SOURCE, (sign, name: string) => {
    cited.add(name)
    return seal(sign)
  })
  if (!text.includes(']:')) return text
  const links = text.replace(DEFINITION, '').matchAll(LABEL)
  const linked = new Set(Array.from(links, ([, label]) => nameOf(label)))
  const definitions: string[] = []
  const shown = text.replace(DEFINITIONS, (group) => {
    const lines = Array.from(group.matchAll(DEFINITION), ([line, name, address]) => {
      const isLink = !leadsNowhere(address)
      return {
        line,
        isLink,
        isLinked: isLink && linked.has(nameOf(name)),
        isCited: cited.has(name),
      }
    })
    const isList = lines.some(({ isLinked }) => isLinked)
    const toRead = lines.filter(({ isLink, isCited }) => !isLink || isCited || !isList)
    if (toRead.length === 0) return group
    definitions.push(...lines.filter(({ isLinked }) => isLinked).map(({ line }) => line))
    return `${toRead.map(({ line }) => line.replace(']:', `${seal(']')}:`)).join('  \n')}\n`
  })
  return definitions.length > 0 ? `${shown}\n\n${definitions.join('\n')}` : shown
}

/** As in "[Customer](company)"; "[MIT](LICENSE)" leads to a file. */
export function leadsNowhere(address: string): boolean {
  return /^(?!licen[cs]e$|[A-Z_]+$)[\p{L}\p{M}\p{N}_-]*$/u.test(address)
}

export const nameOf = (label: string) =>
  label.trim().replace(/\s+/g, ' ').toUpperCase().toLowerCase()
