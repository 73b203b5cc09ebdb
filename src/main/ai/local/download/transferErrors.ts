import { MODEL_MESSAGES } from '../localModelError.ts'

type Kind = 'network' | 'http' | 'damaged' | 'disk' | 'write'

/** A transfer or an installation that failed. */
export class TransferError extends Error {
  readonly kind: Kind
  readonly retryable: boolean

  constructor(kind: Kind, message: string, retryable = false) {
    super(message)
    this.kind = kind
    this.retryable = retryable
  }
}

/** The person stopped it: no failure. */
export class StoppedError extends Error {}

/** The server sends the whole file whatever range is asked for. */
export class RangeUnsupportedError extends Error {}

export const interrupted = () => new TransferError('network', MODEL_MESSAGES.interrupted, true)
export const damaged = () => new TransferError('damaged', MODEL_MESSAGES.damaged)

/** Of a file that can't be written, or read back. */
export function writeError(error: unknown): TransferError {
  if ((error as NodeJS.ErrnoException).code === 'ENOSPC') {
    return new TransferError('disk', MODEL_MESSAGES.diskFull)
  }
  return new TransferError('write', MODEL_MESSAGES.couldNotSave)
}
