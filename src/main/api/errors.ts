import type { Response } from 'express'
import { AppError } from '../../shared/errors.ts'
import { diskProblem } from '../storage/diskProblems.ts'

/** A refusal that a route or a step of the API raises itself. */
export class HttpError extends AppError {}

type ApiErrorBody = { error: { message: string; code?: string } & Record<string, unknown> }

export function answerError(response: Response, status: number, message: string) {
  response.status(status).json({ error: { message } } satisfies ApiErrorBody)
}

/** Turns whatever a step or a handler failed with into the one form of a failed answer. */
export function answerFailure(response: Response, failure: unknown) {
  if (response.headersSent) {
    // Part of a streamed answer is out: only a broken connection still tells the reader.
    console.error(failure)
    response.destroy()
    return
  }
  const told = failure instanceof AppError ? failure : diskProblem(failure)
  if (!told) {
    console.error(withoutRequestBody(failure))
    answerError(response, 500, 'Internal server error')
    return
  }
  const { status, message, code, details } = told
  if (status >= 500) console.error(failure)
  const error = { ...(code && { code }), message, ...details }
  response.status(status).json({ error } satisfies ApiErrorBody)
}

// The parser puts the text that it could not read into its error and its message.
function withoutRequestBody(failure: unknown): unknown {
  const type = failure instanceof Error && 'type' in failure ? String(failure.type) : ''
  return type.startsWith('entity.') ? `A request body was refused: ${type}` : failure
}
