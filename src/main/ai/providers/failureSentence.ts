/**
 * What the errors of the client library mean, in one sentence. They hold the whole request and
 * sometimes parts of the answer, so nothing but their known members is read.
 */
import { STATUS_CODES } from 'node:http'
import { cutText } from '../../../shared/cutText.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { redactKey } from './redactKey.ts'
import { type TooLong, tooLongFrom } from './tooLong.ts'

/** An answer that ended before its end, which the library doesn't always take for a failure. */
export class BrokenOffError extends Error {
  override readonly name = 'BrokenOffError'

  constructor() {
    super('the answer broke off')
  }
}

type ClientError = Error & {
  statusCode?: number
  responseBody?: string
  /** The last of several attempts. */
  lastError?: unknown
  /** What came in place of an answer. */
  value?: unknown
}

/** Some servers hand back the whole request with their reason, and the person's text in it. */
const MOST_WORDS = 1000

/** What the library makes of a stream that just ends. */
const BROKEN_OFF = ['BrokenOffError', 'AI_InvalidResponseDataError', 'AI_NoOutputGeneratedError']
/** The messages of these quote the answer. */
const UNREADABLE = ['AI_TypeValidationError', 'AI_JSONParseError']

type FailedRequest = {
  label: string
  host: string
  key: string | null
  /** Nothing of a streamed answer had come. */
  isEmpty?: boolean
}

export function failureSentence(
  error: unknown,
  { label, host, key, isEmpty = false }: FailedRequest,
): string {
  const last = lastAttempt(error)
  if (!last) return `${label} returned an unexpected error.`

  const quote = (text: string, max = MOST_WORDS) => redactKey(shorten(text, max), key)
  const toCheck = 'Check your internet connection, proxy settings, and the server address.'
  // As when the address is that of a web page.
  const noAnswer = `${host} sent nothing that can be read as an answer. ${toCheck}`
  if (isBrokenOff(last)) {
    return isEmpty
      ? noAnswer
      : `The connection to ${host} broke off before the answer was complete. ${toCheck}`
  }
  const unreached = connectionProblem(last)
  if (unreached !== null) {
    return `Couldn't connect to ${host} (${quote(unreached, 200)}). ${toCheck}`
  }
  const { name, message, statusCode, responseBody = '', value } = last
  if (UNREADABLE.includes(name)) {
    const told = plainErrorFrom(value)
    return told === null ? `${label} returned an answer that can't be read.` : quote(told)
  }
  if (statusCode === undefined) {
    return quote(message, 500) || `${label} returned an unexpected error.`
  }

  const answer = parseJson(responseBody)
  if (answer === undefined && isSuccess(statusCode)) return noAnswer
  const words = plainErrorFrom(answer) ?? message.trim()
  if (words === '') return `${label} returned an error (HTTP ${statusCode}).`
  // Words that came as data are meant for people, but for the name of the status.
  return answer === undefined || words === STATUS_CODES[statusCode]
    ? `${label} returned an error (HTTP ${statusCode}: ${quote(words, 200)}).`
    : quote(words)
}

/** Whether there was no answer, or it ended before its end. */
export function isConnectionLost(error: unknown): boolean {
  const last = lastAttempt(error)
  if (!last) return false
  const hungUp = /terminated|socket|ECONNRESET|ECONNREFUSED|other side closed/i
  return (
    isBrokenOff(last) ||
    connectionProblem(last) !== null ||
    (last.statusCode === undefined && hungUp.test(last.message))
  )
}

/** Null where it failed for another reason. */
export function tooLongFailure(error: unknown): TooLong | null {
  const last = lastAttempt(error)
  if (!last) return null
  const { message, statusCode, responseBody, value } = last
  // Some refuse within the stream, where the library takes the refusal for a piece that it can't read.
  const refused = isPlainObject(value) && 'error' in value ? JSON.stringify(value) : undefined
  if (UNREADABLE.includes(last.name) && !refused) return null
  return tooLongFrom({
    message: refused ? '' : message,
    ...(statusCode !== undefined && { statusCode }),
    responseBody: refused ?? responseBody ?? '',
  })
}

/** After a second try, the failure of the first one is of no interest. */
function lastAttempt(error: unknown): ClientError | null {
  const isRetried = error instanceof Error && error.name === 'AI_RetryError'
  const last = isRetried ? (error as ClientError).lastError : error
  return last instanceof Error ? last : null
}

/** Whether the answer had begun. A connection that is lost half-way counts as a success until then. */
function isBrokenOff({ name, statusCode, responseBody }: ClientError): boolean {
  if (BROKEN_OFF.includes(name)) return true
  return name === 'AI_APICallError' && isSuccess(statusCode) && !responseBody
}

const isSuccess = (statusCode = 0) => statusCode >= 200 && statusCode < 300

/** Why there was no answer at all; null when the provider itself said no. */
function connectionProblem({ name, message, cause, statusCode }: ClientError): string | null {
  const isFromFetch = name === 'AI_APICallError' || /^net::|fetch failed/i.test(message)
  if (statusCode !== undefined || !isFromFetch) return null
  if (!(cause instanceof Error)) return message
  const { reason, code } = cause as { reason?: string; code?: string }
  // Encryption problems come with a reason beside a message full of numbers.
  return reason ?? (cause.message || code || message)
}

/** Wherever a server puts its sentence: the library reads only what its own provider sends. */
function plainErrorFrom(answer: unknown): string | null {
  if (Array.isArray(answer)) return plainErrorFrom(answer[0])
  if (!isPlainObject(answer)) return null
  const { message, error, detail, msg } = answer
  // Beside a message, the error may only be the name of the status.
  const texts = [message, error, detail, msg].filter((text) => typeof text === 'string')
  return (
    texts.map((text) => text.trim()).find((text) => text !== '') ?? plainErrorFrom(error ?? detail)
  )
}

function shorten(text: string, max: number): string {
  const trimmed = text.trim()
  return trimmed.length > max ? `${cutText(trimmed, max)}…` : trimmed
}
