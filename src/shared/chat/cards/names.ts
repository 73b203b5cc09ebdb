import { cutText } from '../../cutText.ts'
import { LibraryToolError } from '../tools/tool.ts'

const NAME_CHARS = 60
/** Marks by which a text could turn around the words that follow it on the card. */
const TURNS_WRITING = /[\u202A-\u202E\u2066-\u2069]/g
/**
 * Those, and others that say something to a model and nothing to the eye. Scripts and emoji need one or two of
 * the ignorable ones in a row.
 */
const HIDDEN =
  /(?:[\u202A-\u202E\u2066-\u2069\u{E0000}-\u{E01EF}]|(?![\t\n\r])\p{Cc}|\p{Default_Ignorable_Code_Point}{3,})+/gu

/** A name as it stands in a headline. */
export function shortName(name: string): string {
  const plain = name.replace(TURNS_WRITING, '').replace(/\s+/g, ' ').trim()
  return plain.length > NAME_CHARS ? `${cutText(plain, NAME_CHARS - 1).trimEnd()}…` : plain
}

export function quoted(name: string): string {
  return `"${shortName(name)}"`
}

/** Told to the model, in place of a card that would name nothing. */
export function cannotBeShown(kind: string): never {
  throw new LibraryToolError(
    404,
    `This ${kind} can't be read, so nothing was changed.\nIts id may be wrong, or it may be gone. Read it first, in the list that has it.`,
  )
}

export function withHiddenMarked(text: string): string {
  return text.replace(HIDDEN, '[hidden characters]')
}
