/**
 * Writes zip files. Entries are stored, not compressed, and all carry one time: a
 * Skill's is that of its last change, so that an unchanged Skill gives the same bytes.
 */

import { SKILL_FILE_NAME } from './limits.ts'

/** `path` has "/" between folders. */
export type ZipEntry = { path: string; data: Uint8Array }

/**
 * The end record keeps the number of entries in 16 bits, and sizes and offsets are kept in 32.
 */
const ZIP_ENTRIES_MAX = 0xffff
const ZIP_SIZE_MAX = 0xffffffff
const ZIP_EPOCH = new Date('1980-01-01T00:00:00Z')

/**
 * The marks that open the three kinds of record. Written lowest byte first, this one becomes ‘PK’
 * followed by the bytes 3 and 4.
 */
export const LOCAL_HEADER = 0x04034b50
export const DIRECTORY_HEADER = 0x02014b50
export const END_RECORD = 0x06054b50

const VERSION = 20
const NAMES_IN_UTF8 = 0x0800

export function buildZip(
  entries: readonly ZipEntry[],
  modified: Date = new Date(),
  { utc = false }: { utc?: boolean } = {},
): Uint8Array<ArrayBuffer> {
  if (entries.length > ZIP_ENTRIES_MAX) throw new Error('A zip can hold up to 65535 files.')
  const stamp = dosDateTime(modified, utc)
  const files: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  for (const entry of entries) {
    const name = encodeName(entry)
    const about = describe(entry, name, stamp)
    // Comment, disk and attributes stay empty.
    const place = [u16(0), u16(0), u16(0), u32(0), u32(offset)]
    directory.push(record([u32(DIRECTORY_HEADER), u16(VERSION), ...about, ...place]), name)
    const file = [record([u32(LOCAL_HEADER), ...about]), name, entry.data]
    files.push(...file)
    offset += byteLength(file)
  }
  const count = u16(entries.length)
  const size = u32(byteLength(directory))
  // By now `offset` is the length of all entries, which is where the directory starts.
  const end = record([u32(END_RECORD), u16(0), u16(0), count, count, size, u32(offset), u16(0)])
  return join([...files, ...directory, end])
}

function encodeName({ path, data }: ZipEntry): Uint8Array {
  if (path === '') throw new Error('A zip entry needs a name.')
  // Names are measured in bytes, not characters, because their length field counts bytes: ‘é’
  // takes two. The field has 16 bits, hence the limit below.
  const name = new TextEncoder().encode(path)
  if (name.length > 0xffff) throw new Error(`The name ‘${path}’ is too long for a zip.`)
  if (data.length > ZIP_SIZE_MAX) throw new Error(`‘${path}’ is too big for a zip.`)
  return name
}

/** What an entry's two headers say alike. */
function describe({ data }: ZipEntry, name: Uint8Array, stamp: DosDateTime): ZipNumber[] {
  // The order is that of the zip format and must not change. Both sizes are the same because the
  // data is stored as it is.
  return [
    u16(VERSION),
    u16(NAMES_IN_UTF8),
    u16(0), // stored
    u16(stamp.time),
    u16(stamp.date),
    u32(crc32(data)),
    u32(data.length),
    u32(data.length),
    u16(name.length),
    u16(0), // no extra field
  ]
}

type ZipNumber = { bytes: 2 | 4; value: number }
const u16 = (value: number): ZipNumber => ({ bytes: 2, value })
const u32 = (value: number): ZipNumber => ({ bytes: 4, value })

function record(numbers: ZipNumber[]): Uint8Array {
  const bytes: number[] = []
  for (const { bytes: size, value } of numbers) {
    // Writes the lowest byte first, as zip files need: 0x0800 in two bytes becomes 00 08. Higher
    // bits than fit are dropped without an error, so callers must keep values in range.
    for (let shift = 0; shift < size * 8; shift += 8) bytes.push((value >>> shift) & 0xff)
  }
  return Uint8Array.from(bytes)
}

function byteLength(parts: readonly Uint8Array[]): number {
  return parts.reduce((total, part) => total + part.length, 0)
}

function join(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const size = byteLength(parts)
  // Also guards the offsets and the directory size, since none of them can be larger than the
  // whole. They were cut to 32 bits before this, but the error keeps such a zip from being
  // returned.
  if (size > ZIP_SIZE_MAX) throw new Error('This is too big for a zip.')
  const bytes = new Uint8Array(size)
  let offset = 0
  for (const part of parts) {
    bytes.set(part, offset)
    offset += part.length
  }
  return bytes
}

type DosDateTime = { time: number; date: number }

/** The time as zip files keep it: in steps of two seconds, from 1980 to 2107. */
export function dosDateTime(at: Date, utc: boolean): DosDateTime {
  // Moves the moment by the zone's offset so that the UTC getters below read local time. At nine
  // hours ahead of UTC the offset is -540 minutes, and taking it away adds the nine hours.
  const shown = utc ? at : new Date(at.getTime() - at.getTimezoneOffset() * 60_000)
  const year = Math.min(Math.max(shown.getUTCFullYear(), 1980), 2107)
  const [hours, minutes, seconds] = [
    shown.getUTCHours(),
    shown.getUTCMinutes(),
    shown.getUTCSeconds(),
  ]
  // Packs the parts into 16 bits each. 10:30:20 gives 20480 + 960 + 10 = 21450, and 3 February
  // 2024 gives 44 × 512 + 2 × 32 + 3 = 22595. Months count from 0 in a `Date`, hence the + 1.
  return {
    time: hours * 2048 + minutes * 32 + Math.floor(seconds / 2),
    date: (year - 1980) * 512 + (shown.getUTCMonth() + 1) * 32 + shown.getUTCDate(),
  }
}

/**
 * Built at the first checksum and kept for later ones.
 */
let crcTable: Uint32Array | undefined

export function crc32(data: Uint8Array): number {
  crcTable ??= Uint32Array.from({ length: 256 }, (_, byte) => crcOfByte(byte))
  let crc = 0xffffffff
  for (const byte of data) crc = crcTable[(crc ^ byte) & 0xff]! ^ (crc >>> 8)
  // `^` gives a signed number in JavaScript; `>>> 0` makes it the unsigned one that callers
  // compare and write. Empty data gives 0.
  return (crc ^ 0xffffffff) >>> 0
}

function crcOfByte(byte: number): number {
  let crc = byte
  // One step for each bit, lowest first. The result can be negative here, but the `Uint32Array`
  // that takes it stores it as unsigned.
  for (let bit = 0; bit < 8; bit += 1) crc = crc & 1 ? 0xedb88320 ^ (crc >>> 1) : crc >>> 1
  return crc
}

/** A supporting file; `missing` when it links a document that is gone. */
type SkillZipFile = { path: string; text: string; missing?: boolean }

export function buildSkillZip(
  skillName: string,
  skillMd: string,
  files: readonly SkillZipFile[],
  updatedAt: string,
): Uint8Array<ArrayBuffer> {
  const entries = skillZipEntries(skillName, skillMd, files)
  // UTC keeps the bytes the same whatever time zone the machine is in.
  return buildZip(entries, skillZipModified(updatedAt), { utc: true })
}

/** One folder named after the Skill, with its SKILL.md first. */
function skillZipEntries(
  skillName: string,
  skillMd: string,
  files: readonly SkillZipFile[],
): ZipEntry[] {
  const entry = (path: string, text: string): ZipEntry => ({
    path: `${skillName}/${path}`,
    data: new TextEncoder().encode(text),
  })
  const present = files.filter((file) => !file.missing)
  return [entry(SKILL_FILE_NAME, skillMd), ...present.map(({ path, text }) => entry(path, text))]
}

function skillZipModified(updatedAt: string): Date {
  const time = new Date(updatedAt)
  // A text that is no date gives NaN as its time. The fixed date used then, unlike the present
  // time, keeps the zip the same at each build.
  return Number.isNaN(time.getTime()) ? ZIP_EPOCH : time
}

export function skillZipFileName(skillName: string): string {
  return `${skillName}.zip`
}
