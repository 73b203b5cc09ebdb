/*
 * Tests the zip writer and the zip reader against each other, and the reader against files it must
 * refuse. The writer stores entries without compression, so `deflatedZip` takes what it writes and
 * changes numbers in the directory header to get compressed, damaged or false files. Those changes
 * rest on fixed byte offsets in the zip format. A table then ties each kind of bad file to its
 * exact message.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { deflateRawSync } from 'node:zlib'
import { inflateRaw, NOT_A_ZIP, readZip, ZipReadError } from './readZip.ts'
import { buildSkillZip, buildZip, crc32, dosDateTime } from './zip.ts'

const bytes = (text: string) => new TextEncoder().encode(text)
const text = (data: Uint8Array) => new TextDecoder().decode(data)

test('a Skill zip reads back as one folder, stamped with the last change in UTC', async () => {
  const files = [
    { path: 'references/é.md', text: 'é' },
    { path: 'gone.md', text: '', missing: true },
  ]
  const { TZ: here } = process.env
  // In Tokyo it is already 10 March at this moment, so a stamp in local time would give another
  // date than the one expected.
  process.env.TZ = 'Asia/Tokyo'
  const zip = buildSkillZip('pdf-tools', 'Hello', files, '2025-03-09T23:59:59.999Z')
  // Assigning undefined would set the variable to the text ‘undefined’, so it is deleted instead.
  if (here === undefined) delete process.env.TZ
  else process.env.TZ = here
  const view = new DataView(zip.buffer)
  // Offsets 10 and 12 of the first local header hold time and date: 23 × 2048 + 59 × 32 + 29 =
  // 49021, and 45 × 512 + 3 × 32 + 9 = 23145.
  assert.deepEqual([view.getUint16(10, true), view.getUint16(12, true)], [49021, 23145])
  const contents = await readZip(zip)
  assert.deepEqual(
    contents.files.map((file) => [file.path, text(file.data)]),
    [
      ['pdf-tools/SKILL.md', 'Hello'],
      ['pdf-tools/references/é.md', 'é'],
    ],
  )
})

test('a time outside what a zip can hold is moved into it', () => {
  // Only the year moves, to 1980; 4 May stays, as 5 × 32 + 4 = 164.
  assert.deepEqual(dosDateTime(new Date('1975-05-04T00:00:00Z'), true), { time: 0, date: 164 })
  const stamp = (updatedAt: string) =>
    new DataView(buildSkillZip('a', '', [], updatedAt).buffer).getUint32(10, true)
  // Time and date are read as one number with the date in the upper half. 1 January 1980 is 32 + 1
  // = 33, and its time is 0.
  assert.equal(stamp('never'), 33 * 65536)
})

test('a zip refuses entries without a name', () => {
  assert.throws(() => buildZip([{ path: '', data: bytes('') }]), /needs a name/)
})

type Change = { at: number; value: number; size?: 2 | 4 }

/** A zip of one deflated entry, with numbers of its directory header changed. */
function deflatedZip(path: string, data: Uint8Array, ...changes: Change[]) {
  const packed = deflateRawSync(data)
  // The writer takes the packed bytes for the content, so the packed size is right already, but
  // method, checksum and full size must be set to those of the real data.
  const zip = buildZip([{ path, data: packed }])
  const view = new DataView(zip.buffer)
  // Counts back from the end: 22 bytes of end record, then the one directory header of 46 bytes
  // and its name. This holds for a single entry without extra field or comment.
  const header = zip.length - 22 - 46 - bytes(path).length
  // `changes` come last so that they win over the three defaults.
  for (const { at, value, size = 4 } of [
    { at: 10, value: 8, size: 2 } as const,
    { at: 16, value: crc32(data) },
    { at: 24, value: data.length },
    ...changes,
  ]) {
    if (size === 2) view.setUint16(header + at, value, true)
    else view.setUint32(header + at, value, true)
  }
  return zip
}

const BIG = new Uint8Array(2 ** 21)

test('deflated entries, folders and backslashes of other tools are read', async () => {
  const { files } = await readZip(deflatedZip('a\\b.md', bytes('Hello')))
  assert.deepEqual(
    files.map((file) => [file.path, text(file.data)]),
    [['a/b.md', 'Hello']],
  )
  // The value at 8 is the mark for a password, which is no reason to refuse a folder, as it has no
  // content to unpack.
  const folder = deflatedZip('a/', bytes(''), { at: 8, value: 1, size: 2 })
  assert.deepEqual(await readZip(folder), { files: [], skipped: [] })
  assert.deepEqual(await readZip(deflatedZip('big', BIG)), { files: [], skipped: ['big'] })
})

test('a comment after the end record may have any length', async () => {
  const zip = buildZip([{ path: 'a', data: bytes('x') }])
  // 65535 is the most that the 16-bit length of a zip comment can tell, so the end record lies as
  // far from the end as it can.
  const commented = new Uint8Array(zip.length + 65535)
  commented.set(zip)
  assert.equal((await readZip(commented)).files.length, 1)
})

const many = Array.from({ length: 2001 }, (_, index) => ({ path: `${index}`, data: bytes('') }))
const damaged = deflatedZip('a', bytes('Hello'))
// The local header takes 30 bytes and the name 1, so this changes the third byte of the packed
// data.
damaged[33]! ^= 0xff

for (const [what, zip, message] of [
  ['no zip', new Uint8Array(21), NOT_A_ZIP],
  ['damaged data', damaged, NOT_A_ZIP],
  ['a false size', deflatedZip('a', BIG, { at: 24, value: 100 }), NOT_A_ZIP],
  ['a wrong checksum', deflatedZip('a', bytes('x'), { at: 16, value: 1 }), NOT_A_ZIP],
  ['an offset outside', deflatedZip('a', bytes('x'), { at: 42, value: 1e6 }), NOT_A_ZIP],
  ['2001 entries', buildZip(many), 'This .zip holds more than 2000 files.'],
  [
    'a password',
    deflatedZip('a', bytes('x'), { at: 8, value: 1, size: 2 }),
    'This .zip is password protected.',
  ],
  [
    'bzip2',
    deflatedZip('x.md', bytes('x'), { at: 10, value: 12, size: 2 }),
    "‘x.md’ is packed in a way Brindlewick can't read.",
  ],
  [
    'sizes beyond 32 bits',
    deflatedZip('a', bytes('x'), { at: 20, value: 0xffffffff }),
    'This .zip is too big or too new for Brindlewick to read.',
  ],
] as const) {
  test(`a file with ${what} is refused`, async () => {
    // Given an error object, `assert.rejects` compares name and message, so the wording counts
    // too.
    await assert.rejects(readZip(zip), new ZipReadError(message))
  })
}

test('all entries together may not pass the limit', async () => {
  const zip = buildZip(['a', 'b'].map((path) => ({ path, data: bytes('123') })))
  // Each entry of 3 bytes is within its own limit; only the sum of 6 passes 5.
  const limits = { entryMaxBytes: 3, totalMaxBytes: 5, entriesMax: 2 }
  await assert.rejects(readZip(zip, limits), /too big to import/)
})

test('a small file that would unpack to a huge one is given up', async () => {
  await assert.rejects(inflateRaw(new Uint8Array(deflateRawSync(BIG)), 1000), ZipReadError)
})
