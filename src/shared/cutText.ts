/**
 * The first `length` UTF-16 code units of a text, one fewer where the cut would
 * leave half of a surrogate pair at the end.
 */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const last = text.charCodeAt(length - 1)
  const cutsPair = last >= 0xd800 && last <= 0xdbff
  return text.slice(0, cutsPair ? length - 1 : length)
}
