/**
 * A block or prompt whose stored text is damaged can be listed, moved and deleted like any other.
 * Only what needs the text itself is refused, and nothing but one of its versions replaces it.
 */

import { AppError } from '../../shared/errors.ts'

export class UnreadableError extends AppError {
  constructor(message: string) {
    super(409, message, 'UNREADABLE')
  }
}

/** For whatever hands on the text of an item: an empty one must not pass for it. */
export function assertReadable({ name, unreadable }: { name: string; unreadable?: boolean }) {
  if (!unreadable) return
  throw new UnreadableError(
    `The text of "${name}" is damaged and can't be read. Restore one of its versions first.`,
  )
}
