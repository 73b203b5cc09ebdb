import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withLineEndsOf } from './lineEnds.ts'

for (const [what, text, typed, expected] of [
  ['a word', '@echo off\r\necho a\r\n', '@echo off\necho b\n', '@echo off\r\necho b\r\n'],
  ['new lines', 'a\r\nb', 'a\n\nc\nb', 'a\r\n\r\nc\r\nb'],
  ['a line less', 'a\r\nb\r\nc', 'a\nc', 'a\r\nc'],
  ['one of several kinds', 'a\r\nb\nc\rd\r\n', 'a\nB\nc\nd\n', 'a\r\nB\nc\rd\r\n'],
  ['other words', 'a\r\nb', 'x\ny\nz', 'x\r\ny\r\nz'],
  ['a text with the usual ones', 'a\nb', 'a\nb\n', 'a\nb\n'],
]) {
  test(`line ends stay what they were: ${what}`, () => {
    assert.equal(withLineEndsOf(text!, typed!), expected)
  })
}
