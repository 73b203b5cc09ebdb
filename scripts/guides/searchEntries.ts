/*
 * Walks a guide's tokens in order: a heading opens an entry, and whatever follows gathers in the
 * latest one. Tables become lists on the way, while pictures and links are dealt with last, on
 * each entry's whole text.
 */
import type { Tokens } from 'marked'
import type { HelpSearchEntry } from '../../src/shared/help/entries.ts'
import { type Guide, isHeading, targetOf } from './readGuides.ts'

/** What the search and AI models read: a guide's beginning, then the text under each heading. */
export function searchEntries(guide: Guide): HelpSearchEntry[] {
  const { slug, title, description, tokens, headings, asked } = guide
  const entries: HelpSearchEntry[] = [
    { slug, guideTitle: title, heading: title, anchor: '', text: '', description },
  ]
  let parent: string | undefined
  for (const token of tokens) {
    if (isHeading(token)) {
      // The guide's own entry comes first, so with three entries this is `headings[2]`, the third
      // heading. Any other entry pushed here would shift them all.
      const heading = headings[entries.length - 1]!
      if (heading.depth === 2) parent = heading.text
      entries.push({
        slug,
        guideTitle: title,
        heading: heading.text,
        anchor: heading.id,
        ...(heading.depth === 3 && parent !== undefined && { parent }),
        text: '',
      })
    } else {
      const last = entries.at(-1)!
      last.text += token.type === 'table' ? tableAsList(token as Tokens.Table) : token.raw
    }
  }
  return entries.map((entry) => ({
    ...entry,
    text: withSiteLinks(entry.text, guide),
    asked: [entry.heading, ...(asked[entry.anchor] ?? [])],
  }))
}

/** A row's first cell, then each further one after its column's name. */
function tableAsList({ header, rows }: Tokens.Table): string {
  const items = rows.map((row) =>
    row
      .map(({ text }, column) => (column === 0 ? text : `${header[column]?.text}: ${text}`))
      .join('; '),
  )
  // The blank line keeps the next paragraph out of the last item.
  return `${items.map((item) => `- ${item}`).join('\n')}\n\n`
}

function withSiteLinks(markdown: string, { slug }: Guide): string {
  return markdown
    .replace(/!\[[^\]]*\]\([^)]*\)\n?/g, '')
    .replace(/\]\(([^)\s]+)\)/g, (link, href: string) => {
      const target = targetOf(href, slug)
      // Addresses elsewhere have no slug and stay as written.
      if (target.slug === undefined) return link
      const section = target.anchor && `#${target.anchor}`
      // In `second-pc`, `#x` stays `#x`, while `sync-problems#x` becomes `/docs/sync-problems#x`.
      return target.slug === slug ? `](${section})` : `](/docs/${target.slug}${section})`
    })
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
