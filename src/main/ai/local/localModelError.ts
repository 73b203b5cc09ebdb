/*
 * Holds the sentences that a person reads when something about the local model fails, and the
 * error that carries them. Callers throw LocalModelError with a status and one of the sentences;
 * describeNetworkError picks the sentence for a request that got no answer.
 */
import { AppError } from '../../../shared/errors.ts'

export const MODEL_MESSAGES = {
  offline: "Can't reach the download server. Check your internet connection and try again.",
  blocked:
    "The download server couldn't be reached from this network. If this computer is on a work or school network, check with whoever manages it.",
  badManifest: "The download information isn't valid. Try again later.",
  notOffered: "That model isn't on offer.",
  interrupted:
    'The download keeps getting interrupted. Check your internet connection, then try again to carry on from where it stopped.',
  damaged: 'The download was damaged. Try again.',
  diskFull:
    'The download stopped because this computer ran out of free disk space. Free up some space, then try again to carry on.',
  couldNotSave:
    "The download couldn't be saved on this computer. Check that the disk isn't full or protected, then try again.",
  licenceNeeded: 'Accept the licence for the local model before downloading it.',
  inUse: 'The local model is in use right now. Try again in a moment.',
  otherModelDownloading:
    'Another model is downloading right now. Stop that download first, or wait for it to finish.',
} as const

/** A refusal around the local model, for the person. */
export class LocalModelError extends AppError {
  /**
   * A fixed name tells this error from other AppErrors.
   */
  override readonly name = 'LocalModelError'
}

/** Companies' networks often stop what they can't look into. */
export function describeNetworkError(error: unknown): string {
  // Node's fetch often says only that it failed and puts the reason in the cause, so both texts
  // are searched.
  const messages = error instanceof Error ? [error.message, String(error.cause)] : [String(error)]
  // A certificate or proxy failure points to the network in between; anything else is taken for a
  // missing connection.
  const isBlocked = /CERT|SSL|TLS|PROXY|TUNNEL|UNSAFE_PORT|BLOCKED/i.test(messages.join(' '))
  return isBlocked ? MODEL_MESSAGES.blocked : MODEL_MESSAGES.offline
}
