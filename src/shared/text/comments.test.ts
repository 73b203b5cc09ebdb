import assert from 'node:assert/strict'
import test from 'node:test'
import { stripComments } from './comments.ts'

for (const [what, text, expected] of [
  ['a line of its own goes whole', 'a\n \t{{!x}} \nb', 'a\nb'],
  ['within a line only the comment goes', 'a {{!x}} b', 'a  b'],
  ['on the last line the break before goes too', 'a\n{{!x}}', 'a'],
  ['several lines', 'a\n{{!x\ny}}\nb', 'a\nb'],
  ['neighbouring lines', 'a\n{{!x}}\n{{!y}}\nb', 'a\nb'],
  ['two on one line leave what is between them', '{{!x}} {{!y}}', ' '],
  ['nothing else', '{{!}}', ''],
  ['one that is never closed', '{{!x', '{{!x'],
  ['a variable inside closes it', 'x {{! see {{y}} }} z', 'x  }} z'],
  ['a carriage return is text', 'a\r\n{{!x}}\r\nb', 'a\r\n\r\nb'],
] as const) {
  test(`stripComments: ${what}`, () => assert.equal(stripComments(text), expected))
}
