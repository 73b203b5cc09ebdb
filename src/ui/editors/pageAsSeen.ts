import type { EditorView } from '@tiptap/pm/view'

/**
 * For the browser, a page is as high as the element that has the keyboard: here all of the text, not
 * what one sees of it. While Page Down acts, what is more than that is the element's margin.
 */
export function pageAsSeen({ dom }: EditorView, { key }: KeyboardEvent) {
  if (key !== 'PageDown' && key !== 'PageUp') return
  const seen = dom.parentElement!.clientHeight
  const more = dom.offsetHeight - seen
  if (more <= 0) return
  Object.assign(dom.style, { height: `${seen}px`, marginBottom: `${more}px` })
  requestAnimationFrame(() => Object.assign(dom.style, { height: '', marginBottom: '' }))
}
