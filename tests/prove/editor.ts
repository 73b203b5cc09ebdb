import assert from 'node:assert/strict'
import type { JSONContent } from '@tiptap/core'
import { commentSpans } from '../../src/shared/text/comments.ts'
import { VARIABLE_TOKEN_RE } from '../../src/shared/text/variables.ts'
import { readText } from '../../src/ui/editors/readText.ts'
import { writeText } from '../../src/ui/editors/writeText.ts'
import { chance, pick } from './hostileRequests.ts'

const WORDS = [
  'the',
  'answer',
  'snake_case_name',
  'Zürich',
  '内容',
  '「重点」',
  '👍',
  'l’été',
  '5',
  'x',
]
const SIGNS = [
  '\\ ',
  ...'*_~&#<>[](){}!|=+-.:"',
  '**',
  '__',
  '***',
  '{{',
  '}}',
  '\\*',
  '\\_',
  '&amp;',
  '&foo;',
  '&#42;',
  ' * ',
  '- ',
]
const PIECES = [
  '*italic*',
  '**bold**',
  '_it_',
  '__init__',
  '***both***',
  '**a *b* c**',
  'f(*args, **kwargs)',
  '2 * 3 = 6',
  '[x](y_z)',
  '<summary>',
  'C:\\path\\name',
  '(see)',
  '**(now)**',
]
const CODES = ['`a_b_c`', '`*`', '`` a`b ``', '`f(*args)`', '`\\`']
const TOKENS = [
  '{{name}}',
  '{{_tone}}',
  '{{ customer name }}',
  '{{a*b*c}}',
  '{{\n  "a": "\\"_b_\\"",\n\n  "c": 1\n}}',
  '{{! to *do* }}',
  '{{!\n- one\n\n- two\n}}',
]
const LINE_STARTS = [
  '- ',
  '* ',
  '+ ',
  '-   ',
  '1. ',
  '2) ',
  '10. ',
  '# ',
  '> ',
  '    ',
  '  ',
  '\t',
  ' - ',
  '  - ',
  '    - ',
  '- - ',
  '- 1. ',
]
const LINES = [
  '- - -',
  '***',
  '---',
  '',
  '',
  '</example>',
  '<rules>',
  '  </x>',
  '| a | b |',
  '\n-',
  '\n1.',
]
/** Lines that stand in fences only. */
const FENCED = [
  'g(*a, **k)',
  '__all__ = "_x_"',
  '- * no list',
  'if a_b_: # &lt;',
  'a\\_b\\*c',
  '````',
]

/** Reads and writes random texts as the block editor does. */
export async function proveEditor(texts: number) {
  for (let count = 0; count < texts; count += 1) checkText(randomText())
}

export function checkText(text: string) {
  const document = readText(text)
  const written = writeText(document)
  assert.deepEqual(withoutLayout(readText(written)), withoutLayout(document), report(text, written))
  assert.deepEqual(tokensOf(written), tokensOf(text), report(text, written))
  for (const code of [...CODES, ...FENCED]) {
    assert.equal(written.split(code).length, text.split(code).length, report(text, written))
  }
}

function report(text: string, written: string): string {
  return `\n${JSON.stringify(text)} was written as\n${JSON.stringify(written)}`
}

function randomText(): string {
  return Array.from({ length: 1 + Math.floor(Math.random() * 12) }, randomLine).join('\n')
}

function randomLine(): string {
  if (chance(0.2)) return pick(LINES)
  const start = chance(0.4) ? pick(LINE_STARTS) : ''
  if (chance(0.1)) return `\n${fence(start.replace(/[\t#]/, '  '))}\n`
  const length = 1 + Math.floor(Math.random() * 8)
  const parts = Array.from({ length }, () =>
    pick(pick([WORDS, WORDS, SIGNS, PIECES, CODES, TOKENS])),
  )
  return start + parts.map((part) => part + (part.endsWith('`') || chance(0.7) ? ' ' : '')).join('')
}

/** Indented like the text behind its line's start. */
function fence(start: string): string {
  const code = Array.from({ length: Math.floor(Math.random() * 5) }, () => pick(['', ...FENCED]))
  const lines = ['~~~~~py', ...code, '~~~~~']
  return start + lines.join(`\n${start === '> ' ? start : ' '.repeat(start.length)}`)
}

function withoutLayout({ attrs, content, ...node }: JSONContent): JSONContent {
  const { layout, ...kept } = attrs ?? {}
  return { ...node, attrs: kept, ...(content && { content: content.map(withoutLayout) }) }
}

function tokensOf(text: string): string[] {
  const comments = commentSpans(text).map(({ start, end }) => text.slice(start, end))
  return [...Array.from(text.matchAll(VARIABLE_TOKEN_RE), ([token]) => token), ...comments]
}
