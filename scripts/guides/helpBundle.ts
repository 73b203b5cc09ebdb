/** The guides as pages, with the prompt by which an AI chat elsewhere can help with each. */
import { Marked } from 'marked'
import { guideWebUrl } from '../../src/shared/help/addresses.ts'
import type { HelpBundle, HelpGuide } from '../../src/shared/help/bundle.ts'
import { GUIDE_SECTIONS, WHATS_NEW_SLUG } from '../../src/shared/help/sections.ts'
import { type Guide, headingId, SHOT_THEMES, shotFile, targetOf } from './readGuides.ts'

const HOME = {
  title: 'Brindlewick guides',
  lead: 'Short guides to everything in Brindlewick. If you are new here, begin with',
  startGuide: 'getting-started',
} as const

const HELP_PROMPT_BOX = {
  heading: 'Get help from an AI',
  intro:
    'Copy this prompt into any AI chat. It brings the whole guide along, so the AI can answer your questions about it.',
  copy: 'Copy prompt',
  copied: 'Copied',
  note: 'The prompt holds only this guide, nothing from your library.',
}

const ABOUT =
  'Brindlewick is a desktop application for people who write prompts for AI models. It keeps reusable blocks, prompts, variables, documents and Skills in a library on the person’s own computer, helps to write them, and shares them through any folder that syncs.'

const HOW_TO_HELP = `How to help:
- Answer from the guide above. If it doesn’t say something, say so instead of guessing.
- Name buttons and settings exactly as the guide does.
- Give one step at a time when I am in the middle of something.
- Ask me what I see on the screen when that would help.`

export function helpBundle(guides: readonly Guide[], version: string): HelpBundle {
  return {
    home: HOME,
    sections: GUIDE_SECTIONS,
    guides: guides.map((guide) => helpGuide(guide, guides, version)),
    helpPromptBox: HELP_PROMPT_BOX,
  }
}

function helpGuide(guide: Guide, guides: readonly Guide[], version: string): HelpGuide {
  const { slug, title, description, ask, headings, markdown } = guide
  // Here `guides` is the section's own list of slugs, not the parameter. A guide that no section
  // names, as its overview or in that list, makes `find` give undefined, and reading `section.id`
  // below then throws. So a new guide needs its place in GUIDE_SECTIONS before the interface can
  // be built.
  const section = GUIDE_SECTIONS.find(
    ({ overview, guides }) => overview === slug || (guides as readonly string[]).includes(slug),
  )!
  // A guide without `ask` still gets a prompt: the short one is empty, and the full one then
  // starts with two line breaks.
  const short = ask ?? ''
  return {
    slug,
    title,
    description,
    section: section.id,
    overview: section.overview === slug,
    html: pageOf(guide, guides),
    headings,
    ...(slug === WHATS_NEW_SLUG
      ? { release: { version, draft: false, matched: true } }
      : { helpPrompt: { short, full: fullPrompt(short, title, markdown) } }),
  }
}

function fullPrompt(ask: string, title: string, markdown: string): string {
  // Images go first, because the link pattern also fits the end of an image: `![Tour](a)` would be
  // left as `!Tour`. Links keep their words, so `see [Build](b)` becomes `see Build`.
  const text = markdown
    .replace(/!\[[^\]]*\]\([^)]*\)\n*/g, '')
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
  return [
    ask,
    ABOUT,
    `This is its guide “${title}”:`,
    `---\n${text.trim()}\n---`,
    HOW_TO_HELP,
  ].join('\n\n')
}

/**
 * Sets up a parser for each guide, since the renderers need `from` to tell what an address in that
 * guide points to.
 */
function pageOf({ slug: from, markdown }: Guide, guides: readonly Guide[]): string {
  const pages = new Marked({
    renderer: {
      heading({ depth, text, tokens }) {
        // Marked hands its parser over as `this`, so these renderers have to be methods; arrow
        // functions would lose it.
        const inside = this.parser.parseInline(tokens)
        return `<h${depth} id="${headingId(text)}">${inside}</h${depth}>\n`
      },
      link({ href, tokens }) {
        const text = this.parser.parseInline(tokens)
        // An address outside the guides opens in a new tab. A link to a written guide gets its web
        // address, with slug and anchor as data beside it. Any other link shrinks to its text.
        const { slug, anchor = '', address } = targetOf(href, from)
        if (address) return `<a href="${address}" target="_blank" rel="noreferrer">${text}</a>`
        // Its guide isn't written yet.
        if (!slug || !guides.some((guide) => guide.slug === slug)) return text
        const marks = `data-help-slug="${slug}" data-help-anchor="${anchor}"`
        return `<a href="${guideWebUrl(slug, anchor)}" ${marks}>${text}</a>`
      },
      image({ href, text }) {
        const { shot = '' } = targetOf(href, from)
        // Both themes' pictures go into the page, each marked with its theme in `data-shot`. The
        // path has to match the one under which guidesPlugin emits the shots.
        return SHOT_THEMES.map(
          (theme) =>
            `<img src="help/images/docs/${shotFile(shot, theme)}" alt="${text}" data-shot="${theme}" data-screenshot="" loading="lazy">`,
        ).join('')
      },
    },
  })
  // With `async: false`, the result is a string and not a promise.
  return pages.parse(markdown, { async: false })
}
