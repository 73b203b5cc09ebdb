// How documents and chat replies are rendered. Unlike block text, HTML in them stays HTML,
// within the sanitiser's limits, and a single line break is none.

import { Marked } from 'marked'
import { parseFrontMatterEntries } from './frontMatter.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const documentMarked = new Marked({
  gfm: true,
  breaks: false,
  renderer: {
    image: ({ text }) => `<span data-md-image-alt="">${escapeHtml(text.trim() || 'image')}</span>`,
    checkbox: ({ checked }) => (checked ? '☑ ' : '☐ '),
  },
})

/** Not yet sanitised. */
export function documentHtml(markdown: string): string {
  return unlessTooDeep(
    () => documentMarked.parse(markdown, { async: false }),
    `<p>${escapeHtml(markdown)}</p>`,
  )
}

/** Built from escaped text alone. */
export function frontMatterHtml(frontMatter: string): string {
  const entries = parseFrontMatterEntries(frontMatter)
  const content = entries
    ? `<dl>${entries.map(({ key, value }) => `<dt>${escapeHtml(key)}</dt><dd>${escapeHtml(value)}</dd>`).join('')}</dl>`
    : `<pre>${escapeHtml(frontMatter)}</pre>`
  return `<div class="md-front-matter" data-front-matter=""><div class="md-front-matter-label">Front matter</div>${content}</div>`
}

function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
