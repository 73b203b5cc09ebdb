/** A long text as written in the code, where a line indented by two spaces goes on the line before. */
export function unfold(text: string): string {
  return text.trim().replaceAll('\n  ', ' ')
}
