/*
 * Checks that JSON read from byte chunks comes out as `JSON.parse` would give it, and that the
 * writer's pieces join to one document. The helpers at the end encode a text as UTF-8 and cut it
 * at fixed byte counts, so cuts also fall inside characters and escapes. Most reading tests go
 * through `parseJsonChunks`; one drives `JsonSplitter` directly to see what it reports of values
 * nobody wants.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { JsonSplitter } from '../../../shared/json/splitter.ts'
import { JsonTextWriter, writeProperty } from './JsonTextWriter.ts'
import { type Bytes, parseJsonChunks } from './parseJsonChunks.ts'

/**
 * Holds what a cut can break: a byte order mark, escapes, a string ending in an escaped backslash,
 * brackets inside a string, and characters of two to four bytes. "__proto__" has to come out as an
 * ordinary own member.
 */
const DOCUMENT = `\ufeff {"a\\"\\u00e4": [1, -2.5e3 , "x\\\\", "„ö😀]}", {"b": [[]], "c": {}}],
  "__proto__": {"evil": true}, "n": null, "e": [], "o": {}, "t": true}\n`

for (const size of [1, 2, 3, 7, 10_000]) {
  for (const depth of [0, 1, 2, 3, 9]) {
    test(`a document in pieces of ${size} bytes, opened down to ${depth}`, async () => {
      const value = await parseJsonChunks(inPieces(DOCUMENT, size), depth)
      // `JSON.parse` refuses a byte order mark, and `trim` takes it off along with the white
      // space.
      const expected = JSON.parse(DOCUMENT.trim())
      assert.deepEqual(value, expected)
      // `deepEqual` doesn't look at the order of keys, so it is compared here.
      assert.deepEqual(Object.keys(Object(value)), Object.keys(expected))
    })
  }
}

const INVALID = 'Not valid JSON.'
const CUT = 'Unexpected end of JSON input.'
const MORE = 'Unexpected data after the end of the JSON value.'
for (const [text, message] of [
  ['', CUT],
  ['  ', CUT],
  ['{', CUT],
  ['{"a', CUT],
  ['{"a"', CUT],
  ['[1,', CUT],
  ['"a', CUT],
  ['[1,]', INVALID],
  ['{"a":1,}', INVALID],
  ['[1}', INVALID],
  ['{"a" 1}', INVALID],
  ['{a:1}', INVALID],
  ['[1 2]', INVALID],
  ['[tru]', INVALID],
  ['[{]}]', INVALID],
  ['{"\\x":1}', INVALID],
  ['1 2', MORE],
  ['{}x', MORE],
] as const) {
  test(`refused: ${text}`, async () => {
    for (const depth of [0, 1, 5]) {
      for (const size of [1, 100]) {
        await assert.rejects(parseJsonChunks(inPieces(text, size), depth), (error: Error) => {
          // What isn't opened is only found by parsing it.
          const allowed: string[] = depth === 5 ? [message] : [message, INVALID, CUT]
          assert.ok(allowed.includes(error.message), error.message)
          return true
        })
      }
    }
  })
}

test('half a byte order mark is refused, a number alone is a document', async () => {
  // 239 and 187 are the first two of the mark's three bytes, and 49 is the digit 1.
  await assert.rejects(parseJsonChunks(from([[239, 187], [49]]), 2), { message: INVALID })
  // A number has no closing character: after the chunks "1" and "2", the end of the input is what
  // completes 12.
  assert.equal(await parseJsonChunks(inPieces('12', 1), 2), 12)
})

test('rows are handed out one by one and may be replaced; unwanted ones are only counted', async () => {
  const seen: unknown[] = []
  const value = await parseJsonChunks(inPieces('{"rows":[{"a":1},{"a":2}],"n":3}', 5), 2, {
    // At depth 2 the two objects in `rows` arrive whole, while the plain number `n` arrives from
    // depth 1. The index returned for a row takes its place, so `{"a":1}` becomes 0.
    onRow(path, row) {
      seen.push([...path])
      return path[0] === 'rows' ? path[1] : row
    },
  })
  assert.deepEqual(value, { rows: [0, 1], n: 3 })
  assert.deepEqual(seen, [['rows', 0], ['rows', 1], ['n']])

  const lengths: unknown[] = []
  const splitter = new JsonSplitter(
    { wantLeaf: () => false, leaf: (_path, bytes, length) => lengths.push([bytes, length]) },
    1,
  )
  for (const piece of pieces('["ä", {"x": [1]}]', 3)) splitter.write(piece)
  splitter.end()
  // Lengths are in bytes: "ä" has two quotes and a character of two bytes, which makes 4, and the
  // object has 10 with its inner space.
  assert.deepEqual(lengths, [
    [null, 4],
    [null, 10],
  ])
})

test('a refused source is left at once, or read to its end when it has to be', async () => {
  for (const drainOnError of [false, true]) {
    let read = 0
    async function* source() {
      for (const text of ['[}', '1', '2']) {
        read++
        yield new TextEncoder().encode(text)
      }
    }
    await assert.rejects(parseJsonChunks(source(), 2, { drainOnError }), { message: INVALID })
    // Throwing out of the loop ends the generator after its first chunk; draining reads the other
    // two before the error is thrown.
    assert.equal(read, drainOnError ? 3 : 1)
  }
})

test('a document is written in pieces that end after a value', async () => {
  const texts: string[] = []
  const writer = new JsonTextWriter(async (text) => void texts.push(text), 10)
  writer.beginObject()
  await writeProperty(writer, 'a', 1)
  await writeProperty(writer, 'absent', undefined)
  writer.key('b')
  writer.beginArray()
  await writer.value('x')
  await writer.value(undefined)
  await writer.end()
  writer.key('c')
  await writer.plainText(['QUJD', 'REVG'])
  await writer.end()
  await writer.flush()
  assert.equal(texts.join(''), '{"a":1,"b":["x",null],"c":"QUJDREVG"}')
  // The limit of 10 is passed at `"b":`, but the piece ends after the next complete value, at 15
  // characters.
  assert.equal(texts[0], '{"a":1,"b":["x"')

  assert.throws(() => writer.key('x'), { message: 'A key belongs in an object.' })
  await assert.rejects(writer.end(), { message: 'Nothing to close.' })
  writer.beginObject()
  await assert.rejects(writer.value(1), { message: 'A value in an object needs its key first.' })
})

/**
 * An empty text gives no pieces at all, so the empty document is tested as a stream without
 * chunks.
 */
function pieces(text: string, size: number): Uint8Array[] {
  const bytes = new TextEncoder().encode(text)
  const count = Math.ceil(bytes.length / size)
  return Array.from({ length: count }, (_, at) => bytes.slice(at * size, (at + 1) * size))
}

function inPieces(text: string, size: number): Bytes {
  return from(pieces(text, size))
}

async function* from(chunks: readonly ArrayLike<number>[]): Bytes {
  for (const chunk of chunks) yield Uint8Array.from(chunk)
}
