import { textFromAi } from '../../markdown/textFromAi.ts'
import { writtenText } from '../../markdown/writtenText.ts'

/** A block's text, so far and as it is sent: the backslashes of the block editor are nobody's words. */
export function asRead(old: unknown, sent: unknown): [unknown, unknown] {
  if (typeof old !== 'string' || typeof sent !== 'string') return [old, sent]
  return [writtenText(old), writtenText(textFromAi(sent, [old]))]
}
