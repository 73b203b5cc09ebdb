import { SKILL_FILE_MAX_BYTES } from './limits.ts'
import { crc32, DIRECTORY_HEADER, END_RECORD, LOCAL_HEADER, type ZipEntry } from './zip.ts'

type ZipReadLimits = { entryMaxBytes: number; totalMaxBytes: number; entriesMax: number }

const DEFAULT_READ_ZIP_LIMITS: ZipReadLimits = {
  entryMaxBytes: SKILL_FILE_MAX_BYTES,
  totalMaxBytes: 52_428_800,
  entriesMax: 2000,
}

type ZipContents = {
  /** Their names also as they stand in the zip: not all packers write UTF-8. */
  files: (ZipEntry & { nameBytes: Uint8Array })[]
  /** The paths of entries that are too big to read. */
  skipped: string[]
}

/** A zip that can't be read; the message is for the person. */
export class ZipReadError extends Error {
  override name = 'ZipReadError'
}

export const NOT_A_ZIP = "That file isn't a .zip file, or it is damaged."
const TOO_BIG_OR_NEW = 'This .zip is too big or too new for Brindlewick to read.'

const END_SIZE = 22
const HEADER_SIZE = 46
const LOCAL_SIZE = 30
const STORED = 0
const DEFLATED = 8
/** Marks a value that only the larger zip format can hold. */
const BEYOND_32_BITS = 0xffffffff

export async function readZip(
  bytes: Uint8Array<ArrayBuffer>,
  limits: ZipReadLimits = DEFAULT_READ_ZIP_LIMITS,
): Promise<ZipContents> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const files: ZipContents['files'] = []
  const skipped: string[] = []
  let totalBytes = 0
  for (const header of readDirectory(bytes, view, limits)) {
    const { path } = header
    if (path.endsWith('/')) continue
    refuseUnreadable(header)
    if (header.size > limits.entryMaxBytes) {
      skipped.push(path)
      continue
    }
    const packed = packedData(bytes, view, header)
    const data =
      header.method === STORED ? packed.slice() : await inflateRaw(packed, limits.entryMaxBytes)
    if (data.length !== header.size || crc32(data) !== header.crc) throw new ZipReadError(NOT_A_ZIP)
    totalBytes += data.length
    if (totalBytes > limits.totalMaxBytes) throw new ZipReadError('This .zip is too big to import.')
    files.push({ path, data, nameBytes: header.nameBytes })
  }
  return { files, skipped }
}

type Header = {
  path: string
  nameBytes: Uint8Array
  encrypted: boolean
  method: number
  crc: number
  packedSize: number
  size: number
  offset: number
}

function* readDirectory(
  bytes: Uint8Array,
  view: DataView,
  { entriesMax }: ZipReadLimits,
): Generator<Header> {
  const end = findEndRecord(view)
  const count = view.getUint16(end + 10, true)
  const size = view.getUint32(end + 12, true)
  const start = view.getUint32(end + 16, true)
  if (count === 0xffff || size === BEYOND_32_BITS || start === BEYOND_32_BITS) {
    throw new ZipReadError(TOO_BIG_OR_NEW)
  }
  if (count > entriesMax) throw new ZipReadError(`This .zip holds more than ${entriesMax} files.`)
  if (start + size > end) throw new ZipReadError(NOT_A_ZIP)

  let at = start
  for (let index = 0; index < count; index += 1) {
    requireRecord(view, at, HEADER_SIZE, DIRECTORY_HEADER)
    const nameEnd = at + HEADER_SIZE + view.getUint16(at + 28, true)
    const nameBytes = bytes.subarray(at + HEADER_SIZE, nameEnd)
    yield {
      path: zipPath(new TextDecoder().decode(nameBytes)),
      nameBytes,
      encrypted: (view.getUint16(at + 8, true) & 1) === 1,
      method: view.getUint16(at + 10, true),
      crc: view.getUint32(at + 16, true),
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      offset: view.getUint32(at + 42, true),
    }
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true)
  }
}

/** With "/" between folders, and accents as most keyboards write them, not as a Mac's files do. */
export function zipPath(name: string): string {
  return name.replaceAll('\\', '/').normalize('NFC')
}

/** The end record stands last, but for a comment of any length that fits 16 bits. */
function findEndRecord(view: DataView): number {
  const last = view.byteLength - END_SIZE
  for (let at = last; at >= Math.max(last - 0xffff, 0); at -= 1) {
    if (view.getUint32(at, true) === END_RECORD) return at
  }
  throw new ZipReadError(NOT_A_ZIP)
}

function requireRecord(view: DataView, at: number, size: number, signature: number): void {
  const isThere = at + size <= view.byteLength && view.getUint32(at, true) === signature
  if (!isThere) throw new ZipReadError(NOT_A_ZIP)
}

function refuseUnreadable({ path, encrypted, method, packedSize, size, offset }: Header): void {
  if (encrypted) throw new ZipReadError('This .zip is password protected.')
  if (method !== STORED && method !== DEFLATED) {
    throw new ZipReadError(`‘${path}’ is packed in a way Brindlewick can't read.`)
  }
  if ([packedSize, size, offset].includes(BEYOND_32_BITS)) throw new ZipReadError(TOO_BIG_OR_NEW)
}

function packedData(
  bytes: Uint8Array<ArrayBuffer>,
  view: DataView,
  { offset, packedSize }: Header,
): Uint8Array<ArrayBuffer> {
  requireRecord(view, offset, LOCAL_SIZE, LOCAL_HEADER)
  const names = view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true)
  const start = offset + LOCAL_SIZE + names
  if (start + packedSize > bytes.length) throw new ZipReadError(NOT_A_ZIP)
  return bytes.subarray(start, start + packedSize)
}

/** Stops as soon as the limit is passed, so that a small file can't fill the memory. */
export async function inflateRaw(
  packed: Uint8Array<ArrayBuffer>,
  maxBytes: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const reader = inPieces(packed).pipeThrough(new DecompressionStream('deflate-raw')).getReader()
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      size += read.value.length
      if (size > maxBytes) throw new ZipReadError(NOT_A_ZIP)
      pieces.push(read.value)
    }
  } catch {
    await reader.cancel().catch(() => {})
    throw new ZipReadError(NOT_A_ZIP)
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer())
}

// Browsers inflate each piece that they are given to its end, whatever was read of it.
const PIECE_BYTES = 4096

function inPieces(bytes: Uint8Array<ArrayBuffer>): ReadableStream<Uint8Array<ArrayBuffer>> {
  let at = 0
  return new ReadableStream({
    pull(controller) {
      if (at >= bytes.length) return controller.close()
      controller.enqueue(bytes.slice(at, at + PIECE_BYTES))
      at += PIECE_BYTES
    },
  })
}
