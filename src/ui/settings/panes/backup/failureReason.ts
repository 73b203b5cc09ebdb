/** A failure's sentence without its full stop, to stand inside another one. */
export function failureReason(error: unknown): string {
  const message = error instanceof Error ? error.message.replace(/\.$/, '') : ''
  return message || 'unknown error'
}
