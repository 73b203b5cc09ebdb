/**
 * What lies where in a shared folder, and how much of it anybody reads. Paths are relative to
 * the folder, with "/" between their parts.
 */

export const LIBRARY_FILE = 'library.json'

export const RECORD_DIR = 'record'
export const REQUESTS_DIR = 'requests'
export const VOUCHERS_DIR = 'vouchers'
export const PAGES_DIR = 'pages'
export const TMP_DIR = '.tmp'

export const RECORD_FILE_RE = /^record\/([0-9]{6})-([0-9a-f]{8})\.json$/
export const REQUEST_FILE_RE = /^requests\/([0-9a-f]{32})\.json$/
export const VOUCHER_FILE_RE = /^vouchers\/([0-9a-f]{32})-([0-9a-f]{32})\.json$/
export const HANDOFF_FILE_RE = /^vouchers\/([0-9a-f]{32})-([0-9a-f]{32})\.identity\.json$/
export const PAGE_FILE_RE = /^pages\/([0-9a-f]{32})\/([0-9]{4}-[0-9]{2}-[0-9]{2}-[0-9]{4})\.page$/

/** The name of a record file holds six digits. */
export const MAX_RECORD_VERSION = 999_999

/** The hash before the first: of a record, of a computer's lines. */
export const ZERO64 = '0'.repeat(64)

export function recordFileName(version: number, hash: string): string {
  return `${RECORD_DIR}/${String(version).padStart(6, '0')}-${hash.slice(0, 8)}.json`
}

export function requestPath(deviceId: string): string {
  return `${REQUESTS_DIR}/${deviceId}.json`
}

export function voucherPath(voucherDeviceId: string, deviceId: string): string {
  return `${VOUCHERS_DIR}/${voucherDeviceId}-${deviceId}.json`
}

export function handoffPath(fromDeviceId: string, toDeviceId: string): string {
  return `${VOUCHERS_DIR}/${fromDeviceId}-${toDeviceId}.identity.json`
}

export function pagePath(deviceId: string, page: string): string {
  return `${PAGES_DIR}/${deviceId}/${page}.page`
}

const FILE_PATTERNS = [
  RECORD_FILE_RE,
  REQUEST_FILE_RE,
  VOUCHER_FILE_RE,
  HANDOFF_FILE_RE,
  PAGE_FILE_RE,
]

/** Whether a file has a name that the application gives; any other is unexpected. */
export function isKnownPath(path: string): boolean {
  return (
    path === LIBRARY_FILE ||
    path.startsWith(`${TMP_DIR}/`) ||
    FILE_PATTERNS.some((pattern) => pattern.test(path))
  )
}

const KIB = 1024
const MIB = 1024 * KIB

/** A page's lines take no more, but for a page that holds one long line. */
export const PAGE_LIMIT_BYTES = MIB
const MAX_LINE_BYTES = 64 * MIB
const SMALLEST_LINE_BYTES = 256

/** The most that is read of each kind of file. */
export const limits = {
  pageBytes: Math.max(PAGE_LIMIT_BYTES, MAX_LINE_BYTES) + 64 * KIB,
  /** Counted with its line feed; a longer one is never written. */
  lineBytes: MAX_LINE_BYTES,
  /** Of what a line says, unpacked: the largest attachment, and all the text that an item may have. */
  payloadBytes: 48 * MIB,
  /** Of that without its attachments: more would keep everybody's computer busy for seconds. */
  textBytes: 8 * MIB,
  /** The same for ratings, favourite marks and acknowledgements. */
  markBytes: 16 * KIB,
  pageLines: PAGE_LIMIT_BYTES / SMALLEST_LINE_BYTES,
  recordBytes: 16 * MIB,
  libraryBytes: 64 * KIB,
  requestBytes: MIB,
  voucherBytes: 64 * KIB,
  requestsPerPass: 64,
  refusedPerDevice: 100,
  farAheadPerDevice: 1000,
  /** Of the changes of one item that wait until it isn't in the way any more; and of all files of one Skill. */
  asidePerItem: 100,
  asideFiles: 1000,
} as const
