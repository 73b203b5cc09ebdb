import { ApiError } from './request.ts'

/** What to tell the person about a failed call: the back end's own sentence, if it sent one. */
export function problemSentence(
  error: unknown,
  otherwise = 'That didn’t work. Try again.',
): string {
  // "Request failed…" is the client's own text, for an answer without a sentence.
  const isForPerson = error instanceof ApiError && !error.message.startsWith('Request failed')
  return isForPerson ? error.message : otherwise
}
