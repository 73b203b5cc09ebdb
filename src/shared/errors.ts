/**
 * A failure that the person can be told about: its HTTP status, its sentence and,
 * where a program reacts to it, a short upper-case code. Any other error is a bug.
 */
export class AppError extends Error {
  readonly status: number
  readonly code: string | undefined
  /** What the API's answer holds beside message and code. */
  readonly details: Record<string, unknown> | undefined

  constructor(status: number, message: string, code?: string, details?: Record<string, unknown>) {
    super(message)
    this.name = new.target.name
    this.status = status
    this.code = code
    this.details = details
  }
}
