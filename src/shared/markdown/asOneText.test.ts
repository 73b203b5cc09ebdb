import assert from 'node:assert/strict'
import { test } from 'node:test'
import { BLOCK_BREAK_MARK, composePromptText } from '../text/blocks.ts'
import { asOneText } from './asOneText.ts'
import { plainText } from './plainText.ts'
import { writtenText } from './writtenText.ts'

const CODE = '    **kwargs and **options, \\*x\\* {{a_b_c}}\n\tf(*a, *b)\n\n**Done**'

test('code at the start of a block keeps its signs below another block', () => {
  const blocks = ['Explain *this*:', CODE, CODE].map((content) => ({
    ...{ type: 'Task', name: 'a_b *c* d', content, includeType: false },
    includeName: content !== CODE,
  }))
  const composed = composePromptText(blocks, { blockBreakMarks: true })
  const text = asOneText(composed)
  assert.equal(plainText(text), plainText(composed))
  assert.match(text, /^### a_b .*c.* d ###\nExplain \*this\*:\n/)
  assert.match(text, /\{\{a_b_c\}\}/)
})

test('a block keeps its look below the table or quote of another', () => {
  const blocks = ['a | b\n--|--\n1 | **2**', '**Say** it', '> **Quoted**', '*Briefly*, a\\_b'].map(
    (content) => ({ type: 'Task', name: '', content, includeType: false, includeName: false }),
  )
  const text = asOneText(composePromptText(blocks, { blockBreakMarks: true }))
  assert.equal(plainText(text), 'a | b\n--|--\n1 | **2**\nSay it\n> **Quoted**\nBriefly, a_b')
})

test('a path at the end of a block keeps its last sign, and code across blocks all of them', () => {
  const blocks = ['Save in C:\\temp\\', 'As \\\\', '```', 'ls \\*.log a\\_b \\', '```'].map(
    (content) => ({ type: 'Task', name: '', content, includeType: false, includeName: false }),
  )
  const text = asOneText(composePromptText(blocks, { blockBreakMarks: true }))
  const written = 'Save in C:\\temp\\\nAs \\\n```\nls *.log a_b \\\n```'
  assert.deepEqual([plainText(text), writtenText(text)], [written, written])
})

test('a sign that begins no code in its block begins none with a sign of another one', () => {
  const blocks = ['Don`t use src/\\*.ts', '*Say* 2\\*3, `a*b` and can`t', '```', '\\*x\\* ```'].map(
    (content) => ({ type: 'Task', name: '', content, includeType: false, includeName: false }),
  )
  const text = asOneText(composePromptText(blocks, { blockBreakMarks: true }))
  const said = 'Don`t use src/*.ts\nSay 2*3, `a*b` and can`t\n```\n*x* ```'
  assert.equal(plainText(text), said)
  assert.equal(writtenText(text), said.replace('Say', '*Say*'))
})

for (const [what, blocks, stored] of [
  [
    'code in a block below a list',
    ['Steps:\n- *a*', 'Run\n\n    say("**x**")\n\n*b*'],
    'Steps:\n- *a*\nRun\n\n    say("\\*\\*x\\*\\*")\n\n*b*',
  ],
  ["a table's border below bars", ['a | b', '--|--\n1 | *2*'], 'a | b\n\\--|--\n1 | *2*'],
  ['a backtick above an escaped one', ['Don`t', 'Press \\`'], 'Don\\`t\nPress \\`'],
  ['lone stars', ['2**3 is __8__\n\n2**3', '4**5'], '2**3 is __8__\n\n2\\*\\*3\n4\\*\\*5'],
] as const) {
  test(`as one text: ${what}`, () => {
    const text = asOneText(blocks.join(`\n${BLOCK_BREAK_MARK}`))
    assert.equal(text, stored)
    assert.equal(plainText(text), blocks.map(plainText).join('\n'))
  })
}
