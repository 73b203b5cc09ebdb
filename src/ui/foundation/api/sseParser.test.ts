/*
 * Feeds `SseParser` with streams cut at awkward places and compares all events, those from `push`
 * and those from the closing `flush`, with the expected ones.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SseParser } from './sseParser.ts'

const a = (data: string) => ({ name: 'a', data })

// In the second case, the LF that opens the second piece belongs to the CR before it. Counted as a
// break of its own, it would make an empty line, and the name “a” would be forgotten before its
// data came.
for (const [what, pieces, expected] of [
  ['several data lines', ['event: a\ndata: 1\ndata: 2\n\n'], [a('1\n2')]],
  [
    'CR and LF in two pieces',
    ['event: a\r', '\ndata: 1\r', '\n\r', '\ndata: 2'],
    [a('1'), { name: 'message', data: '2' }],
  ],
  ['a piece that is only the LF', ['event: a\ndata: 1\r', '\n', '\r\n'], [a('1')]],
  ['CR alone', ['event: a\rdata: 1\r\r'], [a('1')]],
  ['an empty piece after a CR', ['event: a\r', '', '\ndata: 1\n\n'], [a('1')]],
  ['one leading space is dropped', ['event:a\ndata:1\ndata:  2\n\n'], [a('1\n 2')]],
  ['fields without a colon', ['event: a\nevent\ndata\n\n'], [{ name: 'message', data: '' }]],
  [
    'a name without data is forgotten',
    ['event: a\n\ndata: 1\n\n'],
    [{ name: 'message', data: '1' }],
  ],
  ['comments and other fields', [': hi\nevent: a\nid: 7\n:\ndata: 1\n\n'], [a('1')]],
  ['an event left open at the end', ['event: a\nda', 'ta: 1'], [a('1')]],
] as const) {
  test(`SseParser: ${what}`, () => {
    const parser = new SseParser()
    // One parser takes all pieces in order, since it carries unfinished lines over from piece to
    // piece.
    const events = pieces.flatMap((piece) => parser.push(piece))
    assert.deepEqual([...events, ...parser.flush()], expected)
  })
}
