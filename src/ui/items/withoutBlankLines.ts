/** A text without blank lines around it; its first line keeps its indent, as code and lists need it. */
export function withoutBlankLines(text: string): string {
  return text.replace(/^\s*\n/, '').trimEnd()
}
