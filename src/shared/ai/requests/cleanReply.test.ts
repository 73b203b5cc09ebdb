import assert from 'node:assert/strict'
import { test } from 'node:test'
import { postProcessAssist } from './cleanReply.ts'

for (const [what, reply, expected] of [
  ['a plain one', ' Do it.\n', 'Do it.'],
  ['one that begins with chords', '\n  C    G\nDo it.', '  C    G\nDo it.'],
  ['a fenced one', '```text\nDo it.\n```\n', 'Do it.'],
  ['one whose fence ends on its last line', '```\nDo it.```', 'Do it.'],
  ['one in a longer fence', '````\n```\ncode\n```\n````', '```\ncode\n```'],
  ['one with a labelled block inside', '```\nRun:\n```js\na()\n```\n```', 'Run:\n```js\na()\n```'],
  ['one between two blocks of code', '```js\na()\n```\nthen\n```js\nb()\n```', null],
  ['one between two plain blocks', '```\na\n```\nthen\n```\nb\n```', null],
  ['one about thoughts', 'Think within <think> and </think>, then answer.', null],
  ['one in tildes', '~~~\nDo it.\n~~~', null],
] as const) {
  test(`an answer: ${what}`, () => {
    assert.deepEqual(postProcessAssist('', reply), { text: expected ?? reply })
    assert.deepEqual(postProcessAssist('', reply, { advice: true }), { text: expected ?? reply })
  })
}

test('a text that is one block of code keeps its fence', () => {
  const reply = '```json\n{ "b": 2 }\n```'
  assert.equal(postProcessAssist('```json\n{}\n```\n', `${reply}\n`).text, reply)
  assert.equal(postProcessAssist('Like this:\n```json\n{}\n```', reply).text, '{ "b": 2 }')
})

for (const [what, input, reply, expected] of [
  ['marked as Markdown', 'x\n', '\n```markdown\n# Title\n```\n', '# Title\n'],
  ['in tildes', 'x', '~~~MD\r\n# Title\r\n~~~', '# Title\r'],
  ['in a fence without a label', 'x', '```\n# Title\n```', '# Title'],
  ['with plain blocks inside', 'x', '```md\n```\na\n```\n```', '```\na\n```'],
  ['that is a block of code', 'x', '```js\na()\n```', null],
  ['that began with a fence', ' ```\na\n```', '```\nb\n```', null],
  ['between two blocks of code', 'x', '```\na\n```\nthen\n```\nb\n```', null],
  ['that begins indented', 'x', '\n \n    code\n\ntext\n', '    code\n\ntext'],
  ['that is empty', 'x\n', ' \n', ''],
] as const) {
  test(`an answer for a document ${what}`, () => {
    const { text } = postProcessAssist(input, reply, { markdown: true })
    assert.equal(text.trimEnd(), (expected ?? reply).trimEnd())
    assert.equal(text.endsWith('\n'), input.endsWith('\n') && text !== '')
  })
}

test('an answer tells what it lost, whatever the spaces', () => {
  const input = '{{a}} {{b}} {{! note }} {{a}} {{! see {{c}} }}'
  assert.deepEqual(postProcessAssist(input, '{{ b }} and {{!note}}').missingTokens, [
    '{{a}}',
    '{{c}}',
    '{{! see {{c}}',
  ])
  assert.equal('missingTokens' in postProcessAssist('{{a}}', '{{ a}}'), false)
  assert.equal('missingTokens' in postProcessAssist('{{a}}', 'Good.', { advice: true }), false)
  assert.equal('missingTokens' in postProcessAssist('{{a}}', 'Good.', { markdown: true }), false)
})
