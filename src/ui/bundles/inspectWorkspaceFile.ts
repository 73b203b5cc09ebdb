import { AppError } from '../../shared/errors.ts'
import { JsonSplitter, JsonSyntaxError, parseJsonBytes } from '../../shared/json/splitter.ts'

const FORMAT = 'brindlewick/workspace-bundle/v2'
const OLDER_FORMAT = 'marrowGate/workspace-export/v1'

/** The lists whose entries the person is told of. */
const COUNTED = [
  'folders',
  'blocks',
  'prompts',
  'variables',
  'notes',
  'expectedOutputs',
  'attachments',
] as const
export type BundleCounts = Record<(typeof COUNTED)[number], number>

export interface InspectedBundle {
  exportedAt: string
  counts: BundleCounts
  /** Holds the library of a team. */
  ofTeam: boolean
}

/** Why a chosen file can't be imported, in a sentence for the person. */
export class WorkspaceImportError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/**
 * Looks into a file before it is sent. It may be larger than any text can be, so it is read value by
 * value.
 */
export async function inspectWorkspaceFile(file: Blob): Promise<InspectedBundle> {
  const { isObject, values, counts } = await readTopLevel(file)
  if (isObject && values.get('brindlewickBundle') === FORMAT) {
    const exportedAt = values.get('exportedAt')
    if (typeof exportedAt !== 'string') {
      throw new WorkspaceImportError('Bundle is missing exportedAt.')
    }
    const entries = COUNTED.map((key) => [key, counts.get(key) ?? 0])
    const ofTeam = values.get('ofTeam') === true
    return { exportedAt, counts: Object.fromEntries(entries), ofTeam }
  }
  throw new WorkspaceImportError(
    isObject && values.get('marrowGateExport') === OLDER_FORMAT
      ? "This file is from an older version of Brindlewick and can't be imported. Export a new bundle from the app you made it in."
      : 'That file is not a Brindlewick workspace export or bundle.',
  )
}

/** The plain values at the top of the document, and how many entries each list there has. */
async function readTopLevel(file: Blob) {
  let isObject = false
  const values = new Map<string, unknown>()
  const counts = new Map<string, number>()
  const splitter = new JsonSplitter(
    {
      open([key, ...below], kind) {
        if (key === undefined) isObject = kind === 'object'
        else if (below.length === 0) {
          // Of two members with one name, the last counts.
          values.delete(String(key))
          if (kind === 'array') counts.set(String(key), 0)
          else counts.delete(String(key))
        }
      },
      leaf([key, ...below], bytes) {
        const value = parseJsonBytes(bytes ?? [])
        const count = counts.get(String(key))
        if (below.length === 0) {
          values.set(String(key), value)
          counts.delete(String(key))
        } else if (count !== undefined) counts.set(String(key), count + 1)
      },
    },
    2,
  )
  try {
    for await (const chunk of file.stream()) splitter.write(chunk)
    splitter.end()
  } catch (error) {
    if (error instanceof JsonSyntaxError) {
      throw new WorkspaceImportError('That file is not valid JSON.')
    }
    throw error
  }
  return { isObject, values, counts }
}
