/**
 * A change travels as a line: a header in the clear, the payload under the library's key, and the
 * signature of the computer that wrote it. Lines stand in pages, text files of one computer.
 */

import { constants, deflateRawSync, inflateRawSync } from 'node:zlib'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { canonical, canonicalBytes } from './canonical.ts'
import { isInt } from './checks.ts'
import { aeadDecrypt, aeadEncrypt, b64, fromB64, hashHex, sign, verify } from './crypto.ts'
import { FORMAT } from './ids.ts'
import { limits } from './layout.ts'
import { readJson } from './readJson.ts'

export type ChangeHeader = {
  format: typeof FORMAT
  kind: 'change'
  /** The library's id in its folder. */
  libraryId: string
  deviceId: string
  /** From 1, one more in each line of a computer. */
  seq: number
  /** `sHash` of the computer's line before. */
  prev: string
  epoch: number
  /** `versionHash` of the member list under which it was written. */
  record: string
  ts: string
}

/** Header, nonce, ciphertext and signature. */
export type ChangeLine = { h: ChangeHeader; n: string; c: string; s: string }

export type PageHeader = {
  format: typeof FORMAT
  kind: 'page'
  libraryId: string
  deviceId: string
  page: string
  openedAt: string
  firstSeq: number
}

type ParsedPage = {
  header: PageHeader | null
  lines: ChangeLine[]
  /** The rows, from 0, that are neither. */
  badLines: number[]
  /** The last row is cut off: it is still arriving, not bad. */
  truncated: boolean
}

/** A header and a line have a dozen. */
const MAX_ROW_VALUES = 1000

/** Half the time of the usual level, for a twentieth more of text. */
const PACKING = { level: 4 }
/** A quarter of that, for what has no repetitions: pictures and other files that are packed already. */
const QUICK_PACKING = { strategy: constants.Z_RLE }
const LARGE_TEXT = 1024 ** 2
const SAMPLE = 64 * 1024

export const MAX_PAGES_PER_DAY = 9999

const LINE_FEED = 10

export function encodeChange(
  h: ChangeHeader,
  payload: object,
  epochKey: Uint8Array,
  signPrivateKey: Uint8Array,
): ChangeLine {
  const header = canonicalBytes(h)
  const packed = pack(JSON.stringify(payload))
  const { nonce, ciphertext } = aeadEncrypt(packed, header, epochKey)
  const s = sign(Buffer.concat([header, nonce, ciphertext]), signPrivateKey)
  return { h, n: b64(nonce), c: b64(ciphertext), s }
}

function pack(text: string): Uint8Array {
  return deflateRawSync(text, hasRepetitions(text) ? PACKING : QUICK_PACKING)
}

function hasRepetitions(text: string): boolean {
  if (text.length < LARGE_TEXT) return true
  const sample = text.slice(text.length / 2, text.length / 2 + SAMPLE)
  return deflateRawSync(sample, PACKING).length < 0.7 * SAMPLE
}

export function verifyChange(line: ChangeLine, signPublicKey: Uint8Array): boolean {
  const signed = signedBytes(line)
  return signed !== null && verify(line.s, signed, signPublicKey)
}

type DecodedChange =
  | { payload: unknown; error?: undefined }
  /**
   * "decrypt": another key wrote it, or it was altered. "malformed": it holds no JSON text that anybody
   * writes. "too-large": it was only begun with.
   */
  | { error: 'decrypt' | 'malformed' | 'too-large' }

/** Doesn't look at the signature: callers verify first. */
export function decodeChange(
  line: ChangeLine,
  epochKey: Uint8Array,
  maxBytes: number = limits.payloadBytes,
): DecodedChange {
  // Packed, a text is never longer than half as much again.
  if (line.c.length > 2 * maxBytes) return { error: 'too-large' }
  const packed = decrypt(line, epochKey)
  if (!packed) return { error: 'decrypt' }
  const text = inflate(packed, maxBytes)
  if (typeof text === 'string') return { error: text }
  const payload = readJson(text)
  return payload === undefined ? { error: 'malformed' } : { payload }
}

function inflate(packed: Uint8Array, maxBytes: number): Uint8Array | 'malformed' | 'too-large' {
  try {
    return inflateRawSync(packed, { maxOutputLength: maxBytes })
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    return code === 'ERR_BUFFER_TOO_LARGE' ? 'too-large' : 'malformed'
  }
}

/** Names a line: in the next one, in read positions and in the member list's boundaries. */
export function sHash(signature: string): string {
  return hashHex(fromB64(signature))
}

/** What a line takes of its page, with its line feed. All of it is ASCII. */
export function lineBytes(line: ChangeLine): number {
  return canonical(line).length + 1
}

export function pageHeader(
  page: Pick<PageHeader, 'libraryId' | 'deviceId' | 'page' | 'openedAt' | 'firstSeq'>,
): PageHeader {
  return { format: FORMAT, kind: 'page', ...page }
}

export function serializePage(header: PageHeader, lines: readonly ChangeLine[]): Uint8Array {
  return Buffer.from([header, ...lines].map((row) => `${canonical(row)}\n`).join(''), 'utf8')
}

/** One row of a page, with the bytes that it takes, its line feed included. */
type PageRow = { start: number; end: number; value: unknown; isCutOff: boolean }

/** The rows from a byte on, where one begins; `value` is undefined for a row that is no JSON. */
export function* pageRows(bytes: Uint8Array, from = 0): Generator<PageRow> {
  for (let start = from; start < bytes.length || start === 0; ) {
    const lineFeed = bytes.indexOf(LINE_FEED, start)
    const isCutOff = lineFeed === -1
    const end = isCutOff ? Math.max(bytes.length, 1) : lineFeed + 1
    const value = readJson(bytes.subarray(start, isCutOff ? end : lineFeed), MAX_ROW_VALUES)
    yield { start, end, value, isCutOff: isCutOff && value === undefined }
    start = end
  }
}

export function parsePage(bytes: Uint8Array): ParsedPage {
  const page: ParsedPage = { header: null, lines: [], badLines: [], truncated: false }
  let index = 0
  for (const { value, isCutOff } of pageRows(bytes)) {
    if (isCutOff) page.truncated = true
    else if (index === 0 && isPageHeader(value)) page.header = value
    else if (index > 0 && isChangeLine(value)) page.lines.push(value)
    else page.badLines.push(index)
    index++
  }
  return page
}

export function isChangeLine(value: unknown): value is ChangeLine {
  return (
    isPlainObject(value) &&
    isPlainObject(value.h) &&
    isInt(value.h.seq, 1) &&
    [value.n, value.c, value.s].every((text) => typeof text === 'string')
  )
}

/** Whether a page has more rows than anybody writes, its header included: to read them might never end. */
export function hasTooManyRows(bytes: Uint8Array): boolean {
  let at = -1
  for (let rows = 0; rows <= limits.pageLines + 1; rows++) {
    at = bytes.indexOf(LINE_FEED, at + 1)
    if (at === -1) return false
  }
  return true
}

export function utcDay(time: Date): string {
  return time.toISOString().slice(0, 10)
}

/** The name of a computer's nth page of a day, from 1. */
export function pageName(day: string, number: number): string {
  return `${day}-${String(number).padStart(4, '0')}`
}

function signedBytes(line: ChangeLine): Uint8Array | null {
  try {
    return Buffer.concat([canonicalBytes(line.h), fromB64(line.n), fromB64(line.c)])
  } catch {
    return null
  }
}

function decrypt(line: ChangeLine, epochKey: Uint8Array): Uint8Array | null {
  try {
    return aeadDecrypt(fromB64(line.c), canonicalBytes(line.h), fromB64(line.n), epochKey)
  } catch {
    return null
  }
}

export function isPageHeader(value: unknown): value is PageHeader {
  return isPlainObject(value) && value.kind === 'page' && typeof value.deviceId === 'string'
}
