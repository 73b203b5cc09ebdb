import type { FailureKind } from '../../../bridge/line.ts'
import { AppError } from '../../../shared/errors.ts'
import { ApiError } from './request.ts'
import { whatIsGone } from './whatIsGone.ts'

/** What to tell the person about a failure: its own sentence, or the back end's, if it has one. */
export function problemSentence(
  error: unknown,
  otherwise = 'That didn’t work. Try again.',
): string {
  if (error instanceof AppError || isToldByBridge(error)) return error.message
  const gone = whatIsGone(error)
  if (gone) return `This ${gone.word} ${gone.fate}.`
  // "Request failed…" is the client's own text, for an answer without a sentence.
  const isForPerson = error instanceof ApiError && !error.message.startsWith('Request failed')
  return isForPerson ? withFieldName(error.message) : otherwise
}

function isToldByBridge(error: unknown): error is Error {
  return error instanceof Error && (error as Partial<FailureKind>).isForPerson === true
}

/** "skill.allowedTools: Up to …" names the field as programs do. */
function withFieldName(message: string): string {
  const [, path, rest] = /^([a-z]\w*(?:\.[\w-]+)*): (.+)$/s.exec(message) ?? []
  if (!path) return message
  const name = path.split('.').findLast((part) => !/^\d+$/.test(part)) ?? path
  const words = name.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
  return `${words.charAt(0).toUpperCase()}${words.slice(1)}: ${rest}`
}
