/** Reads the guides' Markdown files and refuses what readers would stumble over. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { marked, type Token, type Tokens } from 'marked'
import { parse } from 'yaml'
import type { HelpHeading } from '../../src/shared/help/bundle.ts'
import { GUIDE_SLUGS, type GuideSlug, WHATS_NEW_SLUG } from '../../src/shared/help/sections.ts'

export type Guide = {
  slug: GuideSlug
  title: string
  /** One sentence, under the title and in lists. */
  description: string
  /** What a person would ask an AI about it. */
  ask: string | undefined
  source: string
  markdown: string
  tokens: Token[]
  headings: HelpHeading[]
  /** What people ask who don't know its headings, by section; "" for the guide itself. */
  asked: Record<string, string[]>
}

/**
 * A file for each guide with what people ask who haven't read it, in their own words, by `guide#section`.
 * Where the search doesn't find the section for a question, its like belongs there.
 */
const ASKED_FOLDER = 'asked'

/** Screens and notices link to these. */
const LINKED_ANCHORS: Partial<Record<GuideSlug, readonly string[]>> = {
  'mcp-server': ['connect-another-ai-app-by-hand'],
  'second-pc': ['take-one-computer-off-your-personal-library'],
  'sync-problems': ['a-computer-is-on-an-older-brindlewick', 'a-newer-brindlewick-is-in-use'],
}

/** A page's own names: its sanitiser takes away the ids that would hide them. */
const TAKEN_IDS = new Set(
  'links images title name location open remove style forms body head cookie domain children close write target method action length elements submit reset scripts anchors dir hidden lang text attributes prefix'.split(
    ' ',
  ),
)

/** In reading order. Guides that aren't written yet are left out. */
export function readGuides(folder: string): Guide[] {
  const files = existsSync(folder) ? readdirSync(folder).filter((file) => file.endsWith('.md')) : []
  for (const file of files) {
    if (!GUIDE_SLUGS.some((slug) => file === `${slug}.md`)) refuse(file, 'is no guide')
  }
  const guides = GUIDE_SLUGS.filter((slug) => files.includes(`${slug}.md`)).map((slug) =>
    readGuide(slug, readFileSync(join(folder, `${slug}.md`), 'utf8')),
  )
  const asked = join(folder, ASKED_FOLDER)
  for (const file of existsSync(asked) ? readdirSync(asked) : []) {
    readAsked(guides, file, readFileSync(join(asked, file), 'utf8'))
  }
  checkLinks(guides, join(folder, 'shots'))
  return guides
}

/** Each picture shows the same in both. */
export const SHOT_THEMES = ['light', 'dark'] as const

export function shotFile(shot: string, theme: (typeof SHOT_THEMES)[number]): string {
  return `${shot}-${theme}.webp`
}

/** `guide#section`, `#section`, `shot:name`, or an address elsewhere. */
export function targetOf(href: string, from: GuideSlug) {
  const shot = /^shot:(.+)$/.exec(href)?.[1]
  if (shot) return { shot }
  if (/^[a-z]+:/i.test(href)) return { address: href }
  const [slug = '', anchor = ''] = href.split('#')
  return { slug: slug || from, anchor }
}

function readGuide(slug: GuideSlug, source: string): Guide {
  const [, head = '', markdown = ''] = /^---\n(.*?)\n---\n(.*)$/s.exec(source) ?? []
  const { title, description, ask } = parse(head) ?? {}
  if (!title || !description) refuse(slug, 'needs a title and a description at its head')
  if (!ask && slug !== WHATS_NEW_SLUG) refuse(slug, 'needs an "ask" at its head')
  // A search, a chat or an AI app shows one section alone.
  const pointer = /\bin the same place\b|\bas described above\b/i.exec(markdown)?.[0]
  if (pointer) refuse(slug, `says "${pointer}" where only one section may be in sight`)
  const tokens = marked.lexer(markdown)
  const headings = tokens.filter(isHeading).map(({ depth, text }) => {
    if (depth !== 2 && depth !== 3) refuse(slug, `has the heading "${text}" of level ${depth}`)
    return { depth, id: headingId(text), text: plain(text) } as HelpHeading
  })
  const ids = headings.map(({ id }) => id)
  for (const [index, id] of ids.entries()) {
    if (TAKEN_IDS.has(id)) refuse(slug, `can't have a heading that is only "${id}"`)
    if (ids.indexOf(id) < index) refuse(slug, `has the heading "${id}" twice`)
  }
  return { slug, title, description, ask, source, markdown, tokens, headings, asked: {} }
}

function readAsked(guides: readonly Guide[], file: string, source: string) {
  for (const [section, questions] of Object.entries<string>(parse(source))) {
    const [slug, anchor = ''] = section.split('#')
    const guide = guides.find((guide) => guide.slug === slug)
    if (!guide || (anchor && !guide.headings.some(({ id }) => id === anchor))) {
      refuse(file, `names "${section}", which isn't there`)
    }
    guide.asked[anchor] = questions.split('; ')
  }
}

function checkLinks(guides: readonly Guide[], shots: string) {
  const hasSection = (slug: string, anchor: string) => {
    const guide = guides.find((guide) => guide.slug === slug)
    return !guide || anchor === '' || guide.headings.some(({ id }) => id === anchor)
  }
  for (const { slug, tokens } of guides) {
    marked.walkTokens(tokens, (token) => {
      if (token.type !== 'link' && token.type !== 'image') return
      const { shot, slug: other, anchor = '' } = targetOf(token.href, slug)
      if (shot && !token.text) refuse(slug, `needs words for who can't see "${shot}"`)
      if (shot && !SHOT_THEMES.every((theme) => existsSync(join(shots, shotFile(shot, theme))))) {
        refuse(slug, `shows the picture "${shot}", which isn't there`)
      }
      if (other === undefined) return
      const isKnown = GUIDE_SLUGS.some((known) => known === other)
      if (!isKnown || !hasSection(other, anchor))
        refuse(slug, `links to nothing at "${token.href}"`)
    })
    for (const anchor of LINKED_ANCHORS[slug] ?? []) {
      if (!hasSection(slug, anchor))
        refuse(slug, `lacks the section "${anchor}", which screens link to`)
    }
  }
}

export function headingId(text: string): string {
  return plain(text)
    .toLowerCase()
    .replace(/[^\p{L}\p{N} -]/gu, '')
    .replaceAll(' ', '-')
}

export function isHeading(token: Token): token is Tokens.Heading {
  return token.type === 'heading'
}

/** A heading without its marks. */
function plain(text: string): string {
  return text.replace(/[*_`]/g, '')
}

function refuse(guide: string, problem: string): never {
  throw new Error(`The guide "${guide}" ${problem}.`)
}
