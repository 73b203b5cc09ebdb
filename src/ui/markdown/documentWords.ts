// Words in documents and chat replies that look like markup. Who writes these puts no backslashes, as the
// block editor does: a sign that nobody meant would vanish, and a number become another one.

import { sealSlashes } from '../../shared/markdown/meantSlashes.ts'
import { hasSealedSigns, seal } from '../../shared/markdown/sealedText.ts'
import { sealTags } from './documentTags.ts'
import { sealLineSigns } from './lineSigns.ts'
import { outsideCode } from './outsideCode.ts'
import { sealBars } from './tableBars.ts'

export function sealWords(markdown: string): string {
  if (hasSealedSigns(markdown)) return markdown // as a part of a longer text
  const whole = sealTags(markdown.replace(/\r\n?/g, '\n'))
  const names = whole.includes(']:') ? readNames(whole) : null
  return outsideCode(
    whole,
    (text) => sealBars(sealLineSigns(sealSlashes(names ? withNamedLines(text, names) : text))),
    // "~~~ Happy New Year ~~~" begins no code.
    (fence) => fence.replace(/~+(?=.*~ *$)/, seal),
  )
}

export const LABEL = /\[((?:[^[\]\\]|\\.)+)\]/gs
/** Of a link. "[//]: # (…)" is a hidden note. */
const DEFINITION =
  /(?<=^ {0,3})\[((?:[^[\]\\\n]|\\.)+)\]:(?! *(?:#(?!\S)|<>)) *<?([^\s>]+)>?(?: +(?:".*"|'.*'|\(.*\)))? *$/gm
/** Below a line of text, they are text. */
const DEFINITIONS = new RegExp(
  `(?<!^(?! {0,3}#).*\\S.*\n {0,3})(?:${DEFINITION.source}(?:\n+|$))+`,
  'gm',
)
/** The number of a source, as in "2020[1]": as a link, it would lose its brackets. */
const SOURCE = /(?<!(?<!\[\^?\d+)\])\[(?=(\d+|\^[^\s\]]+)\](?![(:]))/g

type Names = Record<'sources' | 'links', Set<string>>

/** Which names stand in a text, beside the lines that tell what they mean. */
function readNames(markdown: string): Names {
  const links = markdown.replace(SOURCE, '').replace(DEFINITION, '').matchAll(LABEL)
  return {
    sources: new Set(Array.from(markdown.matchAll(SOURCE), ([, name]) => name)),
    links: new Set(Array.from(links, ([, label]) => nameOf(label))),
  }
}

/** "[Hotel]: …" is a line to read, unless a link goes by that name, or by one of those beside it. */
function withNamedLines(text: string, names: Names): string {
  return text.replace(SOURCE, seal).replace(DEFINITIONS, (group) => {
    const lines = [...group.matchAll(DEFINITION)]
    const ofLinks = lines.filter(
      ([, name, address]) => names.links.has(nameOf(name)) && !leadsNowhere(address),
    )
    if (ofLinks.length > 0 && !lines.some(([, name]) => names.sources.has(name))) return group
    const shown = group.replaceAll(']:', `${seal(']')}:`).replace(/(?<=.)\n(?!\n)/g, '  \n')
    const hidden = ofLinks.map(([line]) => `\n${line}`).join('')
    return hidden ? `${shown}\n${hidden}\n\n` : shown
  })
}

/** "[Customer](company)" and "callbacks[0](event)" do, but not "[MIT](LICENSE)" or "[Help](get-help)". */
export function leadsNowhere(address: string): boolean {
  return /^(?![A-Z]+$)[^/.#?:-]*$/.test(address)
}

export const nameOf = (label: string) =>
  label.trim().replace(/\s+/g, ' ').toUpperCase().toLowerCase()
