/**
 * Hidden comments, "{{!" to the next "}}": kept when a text is saved, removed when it
 * is rendered, evaluated or read for variable names.
 */

/** Where a comment stands in its text; `end` is exclusive. */
type CommentSpan = { start: number; end: number }

const OPENER = '{{!'
const CLOSER = '}}'

/** A comment ends at the first "}}", even at that of a variable written inside it. */
export function commentSpans(text: string): CommentSpan[] {
  const spans: CommentSpan[] = []
  let position = 0
  while (true) {
    const start = text.indexOf(OPENER, position)
    const closer = start < 0 ? -1 : text.indexOf(CLOSER, start + OPENER.length)
    if (closer < 0) return spans
    position = closer + CLOSER.length
    spans.push({ start, end: position })
  }
}

/** Removes the comments; one that stands alone on its line goes with the whole line. */
export function stripComments(text: string): string {
  let kept = ''
  let position = 0
  for (const span of commentSpans(text)) {
    const cut = cutOf(text, span)
    // Neighbouring comment lines share a line break, which only one of them can take.
    kept += text.slice(position, Math.max(cut.start, position))
    position = cut.end
  }
  return kept + text.slice(position)
}

function cutOf(text: string, span: CommentSpan): CommentSpan {
  // Only spaces and tabs may stand beside it: a carriage return counts as text here.
  let lineStart = span.start
  while (isSpaceOrTab(text[lineStart - 1])) lineStart -= 1
  let lineEnd = span.end
  while (isSpaceOrTab(text[lineEnd])) lineEnd += 1

  const endsText = lineEnd === text.length
  const standsAlone =
    (lineStart === 0 || text[lineStart - 1] === '\n') && (endsText || text[lineEnd] === '\n')
  if (!standsAlone) return span
  if (!endsText) return { start: lineStart, end: lineEnd + 1 }
  return { start: Math.max(lineStart - 1, 0), end: lineEnd }
}

function isSpaceOrTab(character: string | undefined): boolean {
  return character === ' ' || character === '\t'
}
