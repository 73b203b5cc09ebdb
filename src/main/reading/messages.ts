/** What the back end and its reading threads tell each other. */

import type { ApiClientKind } from '../storage/requestContext.ts'
import type { ReadArguments, ReadName } from './reads.ts'

export type Job = {
  name: ReadName
  args: ReadArguments<ReadName>
  /** Who asks: a library that is closed to AI apps must stay closed here, too. */
  client: ApiClientKind | null
  library: { dataFolder: string; contentKey: Uint8Array }
}

/** `more`: a piece was taken. `stop`: nobody wants the rest. `close`: the library is being closed. */
export type ToReader = Job | 'more' | 'stop' | 'close'

export type Failure = {
  message: string
  /** Of a failure that the person can be told about. */
  told?: { status: number; code: string | undefined; details: Record<string, unknown> | undefined }
  stack?: string | undefined
}

export type FromReader = { piece: Uint8Array<ArrayBuffer> } | { failure: Failure } | 'done'
