/** A typed number in the digits of programs: input methods make them wide, Arabic has its own. */
export function plainNumber(typed: string): string {
  const toPlain = (digit: string) => String(digit.charCodeAt(0) & 15)
  return typed
    .normalize('NFKC')
    .trim()
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, toPlain)
}
