import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { JsonSyntaxError } from '../../../shared/json/splitter.ts'
import { dropAttachment, holdAttachment, type WaitingFile } from '../../library/attachments.ts'
import { takeSteps } from '../../pace.ts'
import { finish } from '../../storage/transactions.ts'
import { type Bundle, BundleImportError, type BundleSource } from '../bundle.ts'
import { type Bytes, type OnRow, parseJsonChunks } from '../json/parseJsonChunks.ts'
import { validateBundle } from './validateBundle.ts'

/** Each entry of a bundle's lists is read by itself, so that no file has to be one text. */
const BUNDLE_ROW_DEPTH = 2

type Options = {
  source?: BundleSource
  /** Reads a request to its end, so that its refusal arrives. */
  drainOnError?: boolean
}

/** The bundle in a stream of bytes, checked. Whoever gets it calls `dropBundleFiles` at the end. */
export async function readBundleChunks(
  chunks: Bytes,
  { source = 'file', drainOnError = false }: Options = {},
): Promise<Bundle> {
  const attachments = new HeldAttachments()
  try {
    const value = await parseJsonChunks(chunks, BUNDLE_ROW_DEPTH, {
      onRow: (path, row) => attachments.take(path, row),
      drainOnError,
    })
    const bundle = await takeSteps(validateBundle(value, source))
    return { ...bundle, attachments: attachments.files }
  } catch (error) {
    dropFiles(attachments.files)
    throw error instanceof JsonSyntaxError
      ? new BundleImportError('That file is not valid JSON.')
      : error
  }
}

/** The same for a text in memory, such as a pack's. */
export function parseBundle(text: string): Bundle {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new BundleImportError('That file is not valid JSON.')
  }
  return takeBundle(value)
}

/** The same for a value that is parsed already. */
export function takeBundle(value: unknown, source: BundleSource = 'file'): Bundle {
  const attachments = new HeldAttachments()
  try {
    if (isPlainObject(value) && Array.isArray(value.attachments)) {
      value.attachments = value.attachments.map((row, at) =>
        attachments.take(['attachments', at], row),
      )
    }
    return { ...finish(validateBundle(value, source)), attachments: attachments.files }
  } catch (error) {
    dropFiles(attachments.files)
    throw error
  }
}

/** Attachments that no import has kept. */
export function dropBundleFiles(bundle: Pick<Bundle, 'attachments'>) {
  dropFiles(bundle.attachments)
}

/** Puts the files of a bundle on the disk while it is read: one at a time is in memory. */
export class HeldAttachments {
  readonly files = new Map<string, WaitingFile>()

  /** What takes the place of a row; `path` begins at the bundle. */
  readonly take: OnRow = (path, row) => {
    if (path[0] !== 'attachments' || path.length !== 2) return row
    const { ref, dataBase64 } = isPlainObject(row) ? row : {}
    if (typeof ref === 'string' && typeof dataBase64 === 'string' && !this.files.has(ref)) {
      this.files.set(ref, holdAttachment(Buffer.from(dataBase64, 'base64')))
    }
    return null
  }
}

function dropFiles(files: ReadonlyMap<string, WaitingFile>) {
  for (const file of files.values()) dropAttachment(file)
}
