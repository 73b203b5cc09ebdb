/*
 * Checks which text the writer stores for an editor document. Documents come from two sources:
 * small builders make nodes by hand, which carry no layout, so the writer falls back on its
 * defaults; others are read from a text first and must keep the layout that they had there. Two
 * tables compare whole outputs, the first for escaping and the second for marks, lists and fences.
 * The tests behind them change or combine documents that were read, then try a huge gap and a deep
 * list.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { JSONContent } from '@tiptap/core'
import { readText } from './readText.ts'
import { writeText } from './writeText.ts'

const text = (text: string, ...marks: string[]): JSONContent => ({
  type: 'text',
  text,
  marks: marks.map((type) => ({ type })),
})
const lineBreak: JSONContent = { type: 'hardBreak' }
const paragraph = (...content: JSONContent[]): JSONContent => ({ type: 'paragraph', content })
/**
 * Each further argument holds the blocks of one entry, so a nested list stands beside the entry's
 * paragraph in the same array.
 */
const list = (type: string, ...entries: JSONContent[][]): JSONContent => ({
  type,
  content: entries.map((content) => ({ type: 'listItem', content })),
})
const write = (...content: JSONContent[]) => writeText({ type: 'doc', content })

// A backslash is expected only where the sign would otherwise mean something: "- item" would begin
// a list, "-item" would not. Signs within a variable, comment or code span are written as they
// are, so {{_tone}} keeps its underscore while the one between {{firm}} and {{year}} is escaped.
for (const [typed, stored] of [
  ['2 * 3 = 6', '2 * 3 = 6'],
  ['some *words* here', 'some \\*words\\* here'],
  ['snake_case_name and __init__', 'snake_case_name and \\_\\_init\\_\\_'],
  ['- item', '\\- item'],
  ['1. step', '1\\. step'],
  ['-item', '-item'],
  ['1.5 kg', '1.5 kg'],
  ['- - -', '- - -'],
  ['&amp; &foo;', '\\&amp; &foo;'],
  ['C:\\path\\name \\*', 'C:\\path\\name \\\\\\*'],
  ['`\\``', '`\\\\\\``'],
  ['{{firm}}_{{year}}_x', '{{firm}}\\_{{year}}\\_x'],
  ['C:\\{{name}}\\x', 'C:\\\\{{name}}\\x'],
  ['https://*.a.org and https://*.b.org', 'https://\\*.a.org and https://\\*.b.org'],
  ['# Title', '# Title'],
  ['`a*b*` [x](y) <summary>', '`a*b*` [x](y) <summary>'],
  ['{{_tone}} {{! a *note* }}', '{{_tone}} {{! a *note* }}'],
  ['<!-- {{! Open:\n- *b*\n}} -->', '<!-- {{! Open:\n- *b*\n}} -->'],
]) {
  test(`typed: ${typed}`, () => {
    assert.equal(write(paragraph(text(typed))), stored)
    // Reading the stored text and writing it again must change nothing, or backslashes would pile
    // up with each save.
    assert.equal(write(...readText(stored).content!), stored)
  })
}

// Where marks can't be written as given, the expected text shows what is left of them. For a bold
// "(x)" between f and y, no signs read back the same, so the brackets lose their mark and
// f(**x**)y remains. In the last row the second list takes * since - would join it to the first,
// and the lines behind it lose four spaces each, or they would belong to its entry.
for (const [what, blocks, stored] of [
  [
    'a plain star beside bold text is escaped',
    [paragraph(text('word', 'bold'), text('*'))],
    '**word**\\*',
  ],
  [
    'a backtick typed before an escaped one begins no code',
    [paragraph(text('`C:'), text('\\`', 'escaped'))],
    '\\`C:\\\\\\`',
  ],
  [
    'a letter typed between two escaped signs gets no backslash',
    [paragraph(text('*a', 'escaped'), lineBreak, text('b*', 'escaped'))],
    '\\*a\nb\\*',
  ],
  [
    'bold and italic, one in the other',
    [paragraph(text('a ', 'bold'), text('b', 'bold', 'italic'), text(' c', 'bold'))],
    '**a *b* c**',
  ],
  [
    'bold leaves out the spaces at its ends',
    [paragraph(text('a'), text(' b ', 'bold'), text('c'))],
    'a **b** c',
  ],
  [
    'bold leaves out a bracket behind a letter, where it could not begin',
    [
      paragraph(text('f'), text('(x)', 'bold'), text('y')),
      paragraph(text('这是'), text('「重点」', 'bold')),
    ],
    'f(**x**)y\n\n这是**「重点」**',
  ],
  [
    'bold that runs over two lines of a quote, with italic from the start of one',
    [
      paragraph(
        text('> See this', 'bold'),
        { ...lineBreak, marks: [{ type: 'bold' }] },
        text('> and', 'bold', 'italic'),
        text(' that', 'bold'),
      ),
    ],
    '> **See this\n> *and* that**',
  ],
  [
    'a bold variable right between words',
    [paragraph(text('请'), text('{{name}}', 'bold'), text('说'))],
    '请**{{name}}**说',
  ],
  [
    'an indented sentence keeps its italic words, and code its indent',
    [
      paragraph(text('\tHe '), text('knows', 'italic'), text(' it.')),
      paragraph(text('    return', 'bold'), text(' x')),
    ],
    'He *knows* it.\n\n    return x',
  ],
  [
    'half a bold variable stays a variable',
    [paragraph(text('{{customer '), text('name', 'bold'), text('}}'))],
    '{{customer name}}',
  ],
  [
    'line breaks: one in a paragraph, two between paragraphs, none at the end',
    [paragraph(text('a'), lineBreak, text('b'), lineBreak, lineBreak, text('c'), lineBreak)],
    'a\nb\n\nc',
  ],
  [
    'an empty paragraph is not stored',
    [paragraph(text('a')), paragraph(), paragraph(text('b'))],
    'a\n\nb',
  ],
  [
    'code that is fenced across paragraphs',
    [paragraph(text('```')), paragraph(text('f(*args)')), paragraph(text('```'))],
    '```\n\nf(*args)\n\n```',
  ],
  [
    'fenced code with a line in it that only begins like its last one',
    ['~~~', '```a``` b', 'f(*args*)', '~~~'].map((line) => paragraph(text(line))),
    '~~~\n\n```a``` b\n\nf(*args*)\n\n~~~',
  ],
  [
    'lists, nested and side by side',
    [
      list('bulletList', [paragraph(text('a')), list('orderedList', [paragraph(text('b'))])]),
      list('bulletList', [paragraph(text('c'))]),
      paragraph(text('    d:'), lineBreak, text('        e')),
      paragraph(text('    f')),
    ],
    '- a\n  1. b\n\n* c\n\nd:\n    e\n\nf',
  ],
] as const) {
  test(`written: ${what}`, () => assert.equal(write(...blocks), stored))
}

test('an edit changes only what was edited', () => {
  const before = 'Rules:\n*   One\n\n*   Two\n    1) Three\n\n\nEnd:\n```\ncode\n```\n</rules>'
  const document = readText(before)
  document.content![0].content = [text('All rules:')]
  // With a string as its pattern, replace changes only the first R. The wide markers, the double
  // blank line and the closing tag must come back exactly.
  assert.equal(writeText(document), `All ${before.replace('R', 'r')}`)

  // In the first list the numbers repeat, so the new entry gets 1 again; in the second it gets the
  // start plus its index, 3 + 1 = 4.
  for (const [before, after] of [
    ['1. a\n1. b\n1. c', '1. a\n1. new\n1. c'],
    ['3) a\n4) b\n5) c', '3) a\n4) new\n5) c'],
  ]) {
    const document = readText(before)
    const [list] = document.content!
    const entry = { ...list.content![1], content: [paragraph(text('new'))] }
    // The copies keep the attributes of list and entry, and the neighbouring entries stay the very
    // same objects.
    const edited = { ...list, content: list.content!.with(1, entry) }
    assert.equal(writeText({ ...document, content: [edited] }), after)
  }
})

test('a list above others of its kind joins none of them', () => {
  const document = readText('- b\n\n* c')
  const content = [...readText('- a').content!, ...document.content!]
  // The marker - is taken by the list above, so b moves to *, and that in turn pushes c from * to
  // -.
  assert.equal(writeText({ ...document, content }), '- a\n* b\n\n- c')
})

test('a gap of any size stays between two words', () => {
  // These are 199,999 blank lines; handing so many to one call as separate arguments could
  // overflow the stack.
  const text = `a${'\n'.repeat(200_000)}b`
  assert.equal(writeText(readText(text)), text)
})

test('a very deep list keeps its text', () => {
  const deep = `${'- '.repeat(500)}end`
  // The writer calls itself for each level of nesting. Only the text is checked here, not the
  // markers before it.
  assert.ok(writeText(readText(deep)).endsWith('end'))
})
