import assert from 'node:assert/strict'
import type { JSONContent } from '@tiptap/core'
import { plainText } from '../../src/shared/markdown/plainText.ts'
import { readText } from '../../src/shared/markdown/readText.ts'
import { asEdited } from '../../src/shared/markdown/testing/asEdited.ts'
import { inlineNodes, markedTextOf } from '../../src/shared/markdown/textDocument.ts'
import { ESCAPED } from '../../src/shared/markdown/textGrammar.ts'
import { writeText } from '../../src/shared/markdown/writeText.ts'
import { commentSpans } from '../../src/shared/text/comments.ts'
import { VARIABLE_TOKEN_RE } from '../../src/shared/text/variables.ts'
import { Random } from '../support/random.ts'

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
  'C:\\{{name}}\\x',
  'https://*.b.org/*.js',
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
export function proveEditor(texts: number, seed = 1) {
  const random = new Random(seed)
  for (let count = 0; count < texts; count += 1) {
    checkText(randomText(random))
    checkEdit(randomText(random), random)
    checkTypedText(randomLine(random).replaceAll('{{!', '{{'))
  }
}

function checkText(text: string) {
  const document = readText(text)
  const isBlank = text.trim() === ''
  assert.equal(withoutBlanks(writeText(document)), isBlank ? '' : withoutBlanks(text), 'untouched')

  const written = writeText(asEdited(document))
  assert.deepEqual(inSight(readText(written)), inSight(document), report(text, written))
  assert.deepEqual(tokensOf(written), tokensOf(text), report(text, written))
  for (const code of [...CODES, ...FENCED]) {
    assert.equal(written.split(code).length, text.split(code).length, report(text, written))
  }
}

/** Beside an edited paragraph, the others mean what they did. */
function checkEdit(text: string, random: Random) {
  const document = readText(text)
  const paragraphs = paragraphsIn(document)
  const paragraph = random.pick(paragraphs)
  const { text: before, marks } = markedTextOf(paragraph)
  if (/\{\{|~~~/.test(before)) return // without its end, code or a comment takes in the next ones
  const typed = random.pick([...WORDS, ...PIECES, '*', '- ', '1. ', '# ', '|', '\\', '`'])
  const position = random.below(before.length + 1)
  const content = inlineNodes({
    text: before.slice(0, position) + typed + before.slice(position),
    marks: Uint8Array.from([
      ...marks.slice(0, position),
      ...new Uint8Array(typed.length),
      ...marks.slice(position),
    ]),
  })
  const edited = replaceNode(document, paragraph, { ...paragraph, content })
  const written = writeText(edited)
  const inOwnWords = writeText(asEdited(edited))
  assert.deepEqual(inSight(readText(written)), inSight(readText(inOwnWords)), report(text, written))
}

function paragraphsIn(node: JSONContent): JSONContent[] {
  return node.type === 'paragraph' ? [node] : node.content!.flatMap(paragraphsIn)
}

/** All nodes but those around the replaced one stay the same objects. */
function replaceNode(node: JSONContent, old: JSONContent, replacement: JSONContent): JSONContent {
  if (node === old) return replacement
  if (node.type === 'paragraph') return node
  const content = node.content!.map((child) => replaceNode(child, old, replacement))
  return content.every((child, index) => child === node.content![index])
    ? node
    : { ...node, content }
}

/** What is typed is copied as it was typed, also when its paragraph has been edited since. */
function checkTypedText(text: string) {
  const content = inlineNodes({ text, marks: new Uint8Array(text.length) })
  const stored = writeText({ content: [{ type: 'paragraph', content }] })
  for (const written of [stored, writeText(asEdited(readText(stored)))]) {
    assert.deepEqual(textLines(plainText(written)), textLines(text), report(text, written))
  }
}

function textLines(text: string): string[] {
  return text
    .split(/\s*\n/)
    .map((line) => line.trimEnd())
    .filter(Boolean)
}

/** Spaces in an empty line are nobody's text. */
function withoutBlanks(text: string): string {
  return text.replace(/^[ \t]+$/gm, '')
}

function report(text: string, written: string): string {
  return `\n${JSON.stringify(text)} was written as\n${JSON.stringify(written)}`
}

function randomText(random: Random): string {
  return Array.from({ length: 1 + random.below(12) }, () => randomLine(random)).join('\n')
}

function randomLine(random: Random): string {
  if (random.chance(0.2)) return random.pick(LINES)
  const start = random.chance(0.4) ? random.pick(LINE_STARTS) : ''
  if (random.chance(0.1)) return `\n${fence(start.replace(/[\t#]/, '  '), random)}\n`
  const parts = Array.from({ length: 1 + random.below(8) }, () =>
    random.pick(random.pick([WORDS, WORDS, SIGNS, PIECES, CODES, TOKENS])),
  )
  return (
    start +
    parts.map((part) => part + (part.endsWith('`') || random.chance(0.7) ? ' ' : '')).join('')
  )
}

/** Indented like the text behind its line's start. */
function fence(start: string, random: Random): string {
  const code = Array.from({ length: random.below(5) }, () => random.pick(['', ...FENCED]))
  const lines = ['~~~~~py', ...code, '~~~~~']
  return start + lines.join(`\n${start === '> ' ? start : ' '.repeat(start.length)}`)
}

/** What a person reads of it: neither its layout, such as a few blanks before it, nor what was escaped. */
function inSight(node: JSONContent): unknown {
  if (node.type !== 'paragraph') {
    return [node.type, node.attrs?.start, node.content?.map(inSight)]
  }
  const { text, marks } = markedTextOf(node)
  const start = text.match(/^ {1,3}(?! )/)?.[0].length ?? 0
  return [text.slice(start), marks.slice(start).map((mark) => mark & ~ESCAPED)]
}

function tokensOf(text: string): string[] {
  const comments = commentSpans(text).map(({ start, end }) => text.slice(start, end))
  return [...Array.from(text.matchAll(VARIABLE_TOKEN_RE), ([token]) => token), ...comments]
}
