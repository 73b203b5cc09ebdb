// Rendered markdown comes from other people's texts. Nothing in it may run, load a picture
// or change the page; links open outside the window.

import DOMPurify, { type Config } from 'dompurify'
import { hasRightToLeft, setDirections, withoutMarks } from './directions.ts'
import { OPENABLE_LINK } from './reader.ts'

const BLOCK_RULES: Config = {
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: [
    ...['style', 'form', 'input', 'button', 'select', 'textarea', 'option', 'img', 'picture'],
    ...['source', 'video', 'audio', 'svg', 'math', 'iframe', 'frame', 'object', 'embed', 'link'],
    ...['meta', 'base', 'dialog', 'template'],
  ],
  FORBID_ATTR: [
    ...['id', 'name', 'action', 'formaction', 'src', 'srcset', 'poster', 'background'],
    ...['download', 'ping', 'popover', 'popovertarget', 'popovertargetaction'],
  ],
}

const DOCUMENT_RULES: Config = {
  USE_PROFILES: { html: true },
  FORBID_TAGS: [
    ...['style', 'img', 'picture', 'source', 'video', 'audio', 'track', 'iframe', 'frame'],
    ...['frameset', 'object', 'embed', 'form', 'input', 'button', 'select', 'textarea'],
    ...['link', 'meta', 'base'],
  ],
  FORBID_ATTR: [
    ...['style', 'class', 'id', 'name', 'download', 'ping', 'src', 'srcset', 'poster', 'action'],
    ...['background', 'formaction', 'popover', 'popovertarget', 'popovertargetaction'],
  ],
}

const blockPurifier = createPurifier()
const copyPurifier = createPurifier()
for (const purifier of [blockPurifier, copyPurifier]) {
  purifier.addHook('uponSanitizeAttribute', (_, attribute) => {
    const { attrName: name, attrValue: value } = attribute
    const isOurs = value === 'runtime-slot' || value === 'block-header'
    if (name === 'style' || (name === 'class' && !isOurs)) attribute.keepAttr = false
  })
}
const documentPurifier = createPurifier()

// What has its marks or columns at one side runs in the direction of its own words, whatever the
// text around it begins with.
for (const purifier of [blockPurifier, documentPurifier]) {
  purifier.addHook('afterSanitizeAttributes', (element) => {
    const hasSides = element.matches(':is(ul, ol, table, blockquote, pre):not([dir])')
    if (hasSides && /\p{L}/u.test(element.textContent)) element.setAttribute('dir', 'auto')
  })
}

// Other programs draw no lines by themselves, so that two cells read like one number.
copyPurifier.addHook('afterSanitizeAttributes', (element) => {
  if (element instanceof HTMLTableElement) {
    Object.assign(element, { border: '1', cellSpacing: '0', cellPadding: '4' })
  }
})

export function sanitizeBlockHtml(html: string): string {
  return sanitize(blockPurifier, html, BLOCK_RULES)
}

/** For other programs. */
export function sanitizeCopiedHtml(html: string): string {
  return withoutMarks(sanitize(copyPurifier, html, BLOCK_RULES))
}

export function sanitizeDocumentHtml(html: string): string {
  return sanitize(documentPurifier, html, DOCUMENT_RULES)
}

/** Our own guides: their headings keep their ids, and their links the places that they lead to. */
export function sanitizeGuideHtml(html: string): string {
  return DOMPurify.sanitize(html, { ADD_ATTR: ['target', 'loading'] })
}

function sanitize(purifier: typeof copyPurifier, html: string, rules: Config): string {
  if (!hasRightToLeft(html)) return purifier.sanitize(html, rules)
  const text = purifier.sanitize(html, { ...rules, RETURN_DOM: true })!
  setDirections(text, purifier === copyPurifier)
  return text.innerHTML
}

function createPurifier() {
  const purifier = DOMPurify(window)
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (element.localName !== 'a') return
    if (!OPENABLE_LINK.test(element.getAttribute('href')?.trim() ?? '')) {
      for (const name of ['href', 'target', 'rel']) element.removeAttribute(name)
    } else {
      element.setAttribute('target', '_blank')
      element.setAttribute('rel', 'noopener noreferrer')
    }
  })
  return purifier
}

interface HtmlPolicy {
  createHTML(html: string): string
}
interface TrustedTypesWindow {
  trustedTypes?: { createPolicy(name: string, rules: HtmlPolicy): HtmlPolicy }
}
const policy = (window as TrustedTypesWindow).trustedTypes?.createPolicy('markdown', {
  createHTML: (html) => html,
})

/** For `dangerouslySetInnerHTML`, only with what was sanitised here: the page's own policy would strip it again. */
export function asMarkup(html: string): { __html: string } {
  return { __html: policy?.createHTML(html) ?? html }
}
