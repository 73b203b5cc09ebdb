/** What people who can write to a shared folder may put there, whether they belong to the library or not. */

import {
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { canonicalBytes } from '../../src/main/sync/format/canonical.ts'
import { aeadEncrypt, b64, hashHex, sign } from '../../src/main/sync/format/crypto.ts'
import { type DeviceKeys, FORMAT } from '../../src/main/sync/format/ids.ts'
import {
  LIBRARY_FILE,
  limits,
  PAGES_DIR,
  pagePath,
  recordFileName,
  requestPath,
  ZERO64,
} from '../../src/main/sync/format/layout.ts'
import {
  type ChangeHeader,
  type ChangeLine,
  pageHeader,
  pageName,
  serializePage,
  sHash,
  utcDay,
} from '../../src/main/sync/format/pages.ts'
import { recordPath, versionHash } from '../../src/main/sync/format/records.ts'
import type { TestVersion } from '../../src/main/sync/members/testTeam.ts'
import type { Random } from '../support/random.ts'

const MIB = 1024 * 1024
const DAY_MS = 24 * 60 * 60 * 1000

/** Short to write and dear to read: what a list repeats, or opens and closes. */
const ENTRIES = ['0', '[]', '{}', '""', '"\\u0000"', 'null', '{"a":[]}', '1e999']
const NESTED = [
  ['[', ']'],
  ['{"a":', '}'],
] as const
const NAMES = ['a', '名', '.', 'CON', ' ', '%00', 'x'.repeat(200), '__proto__', '-rf', '🙂']

export class HostileFolder {
  readonly #root: string
  readonly #random: Random
  readonly #head: TestVersion
  /** The computers of members that write more than their application would. */
  readonly #writers: Map<string, { keys: DeviceKeys; lines: number; last: string; pages: number }>
  #files = 0

  constructor(root: string, random: Random, head: TestVersion, pcs: readonly DeviceKeys[]) {
    this.#root = root
    this.#random = random
    this.#head = head
    this.#writers = new Map(
      pcs.map((keys) => [keys.deviceId, { keys, lines: 0, last: ZERO64, pages: 0 }]),
    )
  }

  /** Writes something, and tells what. */
  attack(): string {
    const attacks = {
      line: () => this.#line(),
      record: () => this.#record(),
      page: () => this.#page(),
      request: () => this.#request(),
      names: () => this.#names(),
      'taken name': () => this.#takenName(),
      'many files': () => this.#manyFiles(),
    }
    const name = this.#random.pick(Object.keys(attacks) as (keyof typeof attacks)[])
    return `${name}: ${attacks[name]()}`
  }

  /** A change with true signatures, by whoever may not make it, or of more than anybody sends. */
  #line(): string {
    const writer = this.#random.pick([...this.#writers.values()])
    const size = this.#size(300 * MIB)
    const [value, what] = this.#json(size)
    const text = within('{"kind":"favorite","op":"upsert","id":"a","row":', value, '}')
    const ts = this.#time()
    const line = this.#sealed(writer, deflateRawSync(text, { level: 1 }), ts)
    writer.lines++
    writer.last = sHash(line.s)
    const page = pageName(utcDay(new Date()), ++writer.pages)
    const { deviceId } = writer.keys
    const { libraryId } = this.#head.record
    const header = { libraryId, deviceId, page, openedAt: ts, firstSeq: writer.lines }
    this.#put(pagePath(deviceId, page), serializePage(pageHeader(header), [line]))
    return `${what}, dated ${ts}`
  }

  #sealed(
    { keys, lines, last }: { keys: DeviceKeys; lines: number; last: string },
    packed: Uint8Array,
    ts: string,
  ): ChangeLine {
    const { record, epochKeys } = this.#head
    const { epoch } = record.keyring
    const h: ChangeHeader = {
      format: FORMAT,
      kind: 'change',
      libraryId: record.libraryId,
      deviceId: keys.deviceId,
      seq: lines + 1,
      prev: last,
      epoch,
      record: versionHash(record),
      ts,
    }
    const header = canonicalBytes(h)
    const { nonce, ciphertext } = aeadEncrypt(packed, header, epochKeys.get(epoch)!)
    const s = sign(Buffer.concat([header, nonce, ciphertext]), keys.signPrivateKey)
    return { h, n: b64(nonce), c: b64(ciphertext), s }
  }

  /** A file of the member list, with the right name. */
  #record(): string {
    const prev = this.#random.chance(0.5) ? versionHash(this.#head.record) : 'ab'.repeat(32)
    const version = this.#head.record.version + 1 + this.#random.below(3)
    const [value, what] = this.#json(this.#size(limits.recordBytes))
    const bytes = within('{"a":', value, `,"prev":"${prev}","version":${version}}`)
    this.#put(recordFileName(version, hashHex(bytes)), bytes)
    return what
  }

  /** A page in which nothing is signed. */
  #page(): string {
    const deviceId = this.#deviceId()
    const [value, what] = this.#json(this.#size(limits.pageBytes))
    const page = pageName(utcDay(new Date()), 5000 + this.#files)
    const end = this.#random.pick(['}\n', '}', ''])
    this.#put(pagePath(deviceId, page), within('{"c":"","h":{"seq":1},"n":', value, end))
    return what
  }

  #request(): string {
    const [value, what] = this.#json(this.#size(limits.requestBytes))
    const path = requestPath(hashHex(Buffer.from(`${this.#files}`)).slice(0, 32))
    this.#put(path, within('{"a":', value, '}'))
    return what
  }

  #names(): string {
    const depth = 1 + this.#random.below(12)
    const parts = Array.from({ length: depth }, () => this.#random.pick(NAMES))
    const path = ['pages', ...parts.map((part) => (part === '.' ? '..a' : part)), 'file'].join('/')
    this.#put(path, Buffer.from('?'))
    return `${depth} deep`
  }

  /** A folder where somebody's file was, or will be. */
  #takenName(): string {
    const writers = readdirSync(join(this.#root, PAGES_DIR)).filter((name) => name.length === 32)
    const page = pageName(utcDay(new Date()), 1 + this.#random.below(2))
    const path = this.#random.pick([
      LIBRARY_FILE,
      recordPath(this.#head.record),
      ...writers.map((deviceId) => pagePath(deviceId, page)),
    ])
    rmSync(join(this.#root, path), { recursive: true, force: true })
    mkdirSync(join(this.#root, path), { recursive: true })
    return path
  }

  #manyFiles(): string {
    const count = this.#size(1500)
    const deviceId = this.#deviceId()
    for (let number = 1; number <= count; number++) {
      const day = utcDay(new Date(Date.now() - this.#random.below(400) * DAY_MS))
      this.#put(pagePath(deviceId, pageName(day, number)), Buffer.from('junk\n'))
    }
    return `${count} pages`
  }

  /** Of any order, and now and then as large as can be. */
  #size(most: number): number {
    return this.#random.chance(0.25) ? most : Math.ceil(most ** this.#random.next())
  }

  /** A value of about so many bytes. */
  #json(size: number): [Buffer, string] {
    const [open, close] = this.#random.pick(NESTED)
    const entry = this.#random.pick(ENTRIES)
    const isNested = this.#random.chance(0.2)
    const unit = isNested ? open + close : `${entry},`
    const count = Math.ceil(Math.max(size - 200, 1) / unit.length)
    const repeat = (text: string) => Buffer.alloc(count * text.length, text)
    const parts = isNested
      ? [repeat(open), Buffer.from('0'), repeat(close)]
      : [Buffer.from('['), repeat(unit), Buffer.from('0]')]
    return [Buffer.concat(parts), `${count} times ${unit}`]
  }

  #time(): string {
    const years = this.#random.pick([0, 0, 3, 150, 7900])
    return new Date(Date.now() + years * 365 * DAY_MS).toISOString()
  }

  #deviceId(): string {
    return this.#random.pick([...this.#writers.keys()])
  }

  /** Whole, as a cloud program does it, and with any time. */
  #put(path: string, bytes: Uint8Array) {
    const draft = `${this.#root}.draft`
    const file = join(this.#root, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(draft, bytes)
    const time = this.#random.pick([0, 1, Date.now() / 1000, 4e9])
    utimesSync(draft, time, time)
    if (statSync(file, { throwIfNoEntry: false })?.isDirectory()) rmSync(file, { recursive: true })
    renameSync(draft, file)
    this.#files++
  }
}

function within(beginning: string, value: Uint8Array, end: string): Buffer {
  return Buffer.concat([Buffer.from(beginning), value, Buffer.from(end)])
}
