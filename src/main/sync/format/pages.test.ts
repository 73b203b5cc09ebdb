import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { before, test } from 'node:test'
import { deflateRawSync } from 'node:zlib'
import { canonicalBytes } from './canonical.ts'
import { aeadEncrypt, b64, fromB64, initSodium } from './crypto.ts'
import { newPersonKeys } from './keys.ts'
import {
  type ChangeLine,
  decodeChange,
  encodeChange,
  hasTooManyRows,
  lineBytes,
  parsePage,
  serializePage,
  sHash,
  verifyChange,
} from './pages.ts'

/** A page as it lies in shared folders. Whatever reads it must go on reading it. */
const EXAMPLE = readFileSync(new URL('example.page', import.meta.url))
const EPOCH_KEY = Uint8Array.from({ length: 32 }, (_, index) => index)
const SIGNING_KEY = fromB64('11qYAYKxCrfVS/7TyWQHOg7hcvPapiMlrwIaaPcHURo=')
const PAYLOAD = {
  kind: 'folder',
  op: 'upsert',
  id: 'f1',
  row: {
    name: 'Café',
    parent_id: null,
    created_at: '2031-01-09T10:00:00.000Z',
    updated_at: '2031-01-09T10:11:12.000Z',
  },
  via: 'app',
  aiAssist: null,
}

before(initSodium)

test('the bytes of a page are fixed', () => {
  const { header, lines, badLines, truncated } = parsePage(EXAMPLE)
  assert.deepEqual([badLines, truncated, lines.length], [[], false, 1])
  const [line] = lines
  assert.equal(verifyChange(line, SIGNING_KEY), true)
  assert.deepEqual(decodeChange(line, EPOCH_KEY), { payload: PAYLOAD })
  assert.equal(sHash(line.s), '418625b89581cf013fb6b94e8dda5fecfb4b6f1d1d53421b740370cf937c324b')
  assert.deepEqual(Buffer.from(serializePage(header!, lines)), EXAMPLE)
  assert.equal(lineBytes(line), EXAMPLE.length - EXAMPLE.indexOf('\n') - 1)
  assert.deepEqual(
    [2, 4097, 4098].map((rows) => hasTooManyRows(Buffer.alloc(rows, '\n'))),
    [false, false, true],
  )
})

test('a line can be read and changed by nobody without its keys', () => {
  const { signPublicKey, signPrivateKey } = newPersonKeys()
  const { h } = parsePage(EXAMPLE).lines[0]
  const line = encodeChange(h, PAYLOAD, EPOCH_KEY, signPrivateKey)
  assert.deepEqual(decodeChange(line, EPOCH_KEY), { payload: PAYLOAD })
  assert.deepEqual(decodeChange(line, EPOCH_KEY.toReversed()), { error: 'decrypt' })
  assert.equal(verifyChange(line, SIGNING_KEY), false)

  const reordered = { ...line, h: Object.fromEntries(Object.entries(h).reverse()) } as ChangeLine
  assert.equal(verifyChange(reordered, signPublicKey), true)
  for (const altered of [
    { ...line, h: { ...h, ts: '2031-01-09T10:11:12.346Z' } },
    { ...line, h: { ...h, more: '\ud83d' } },
    { ...line, n: b64(fromB64(line.n).toReversed()) },
    { ...line, c: `${line.c}-` },
  ]) {
    assert.equal(verifyChange(altered, signPublicKey), false)
    assert.deepEqual(decodeChange(altered, EPOCH_KEY), { error: 'decrypt' })
  }
})

test('a line of a true member that holds no packed JSON is malformed', () => {
  const { h } = parsePage(EXAMPLE).lines[0]
  for (const content of [Buffer.from('plain'), deflateRawSync('{'), deflateRawSync('')]) {
    const { nonce, ciphertext } = aeadEncrypt(content, canonicalBytes(h), EPOCH_KEY)
    const line = { h, n: b64(nonce), c: b64(ciphertext), s: '' }
    assert.deepEqual(decodeChange(line, EPOCH_KEY), { error: 'malformed' })
  }
})

test('a large file is packed, whether it was before or not', () => {
  const { h } = parsePage(EXAMPLE).lines[0]
  const { signPrivateKey } = newPersonKeys()
  for (const [file, most] of [
    [randomBytes(1024 ** 2), 1.02],
    [Buffer.from('Some text. '.repeat(1e5)), 0.05],
  ] as const) {
    const payload = { file: file.toString('base64') }
    const line = encodeChange(h, payload, EPOCH_KEY, signPrivateKey)
    assert.ok(fromB64(line.c).length < most * file.length)
    assert.deepEqual(decodeChange(line, EPOCH_KEY), { payload })
  }
})

const [HEADER, LINE] = EXAMPLE.toString().split('\n')
const lineOf = (seq: unknown) => JSON.stringify({ h: { seq }, n: '', c: '', s: '' })

for (const [what, text, expected] of [
  ['cut off in its last row', `${HEADER}\n${LINE}\n${LINE.slice(0, 90)}`, 'header 1 [] truncated'],
  ['without its last line feed', `${HEADER}\n${LINE}`, 'header 1 []'],
  ['empty', '', 'none 0 [] truncated'],
  ['with an empty last row', `${HEADER}\n${LINE}\n\n`, 'header 1 [2]'],
  ['with carriage returns', `${HEADER}\r\n${LINE}\r\n`, 'header 1 []'],
  ['after a byte-order mark', `\uFEFF${HEADER}\n${LINE}\n`, 'header 1 []'],
  ['with another header', `{"kind":"page"}\n${LINE}\n`, 'none 1 [0]'],
  ['with its rows changed about', `${LINE}\n${HEADER}\n`, 'none 0 [0,1]'],
  [
    'with numbers that count nothing',
    [HEADER, 'null', '[]', ...[1, 0, 2.5, '3', 1e300].map(lineOf), ''].join('\n'),
    'header 1 [1,2,4,5,6,7]',
  ],
] as const) {
  test(`a page ${what}`, () => {
    const { header, lines, badLines, truncated } = parsePage(Buffer.from(text))
    const found = `${header ? 'header' : 'none'} ${lines.length} ${JSON.stringify(badLines)}`
    assert.equal(truncated ? `${found} truncated` : found, expected)
  })
}
