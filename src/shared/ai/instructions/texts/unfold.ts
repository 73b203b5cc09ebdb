/** Joins a text that is wrapped in the code: a line indented by two spaces continues the last. */
export function unfold(text: string): string {
  return text.trim().replaceAll('\n  ', ' ')
}
