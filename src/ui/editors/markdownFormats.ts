// What the buttons of the document editor do to its markdown: a text and a selection go in,
// the new text and the new selection come out.

export type FormatAction =
  'bold' | 'italic' | 'code' | 'link' | 'heading' | 'bulletList' | 'numberedList' | 'quote'

interface FormatResult {
  text: string
  selectionStart: number
  selectionEnd: number
}

const BOLD_SAMPLE = 'bold text'
const ITALIC_SAMPLE = 'italic text'
const CODE_SAMPLE = 'code'
const LINK_SAMPLE = 'link text'
const LINK_URL_START = 'https://'
const MAX_HEADING_LEVEL = 3
const FENCE = '```'
const HEADING = /^(#{1,6})[ \t]+/
const BULLET = /^([ \t]*)[-*+][ \t]+/
const NUMBER = /^([ \t]*)\d+[.)][ \t]+/
const QUOTE = /^([ \t]*)>[ \t]?/
const WHOLE_LINK = /^\[([^\]\n]*)\]\([^)\n]*\)$/
const WEB_ADDRESS = /^https?:\/\/\S+$/

/** The selection's ends may come in either order. */
export function applyMarkdownFormat(
  action: FormatAction,
  text: string,
  start: number,
  end: number,
): FormatResult {
  const selection = {
    text,
    from: Math.min(Math.max(Math.min(start, end), 0), text.length),
    to: Math.min(Math.max(start, end), text.length),
  }
  switch (action) {
    case 'bold':
      return toggleInline(selection, '**', BOLD_SAMPLE)
    case 'italic':
      return toggleInline(selection, '*', ITALIC_SAMPLE)
    case 'code':
      return text.slice(selection.from, selection.to).includes('\n')
        ? toggleFence(selection)
        : toggleInline(selection, '`', CODE_SAMPLE)
    case 'link':
      return toggleLink(selection)
    case 'heading':
      return transformLines(selection, headingTransform)
    case 'bulletList':
      return transformLines(selection, bulletTransform)
    case 'numberedList':
      return transformLines(selection, numberedTransform)
    case 'quote':
      return transformLines(selection, quoteTransform)
  }
}

/** The smallest single replacement that turns one text into the other. */
export function replacementBetween(before: string, after: string) {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from += 1
  let tail = 0
  while (tail < shorter - from && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) }
}

interface Selection {
  text: string
  from: number
  to: number
}

/** Replaces a range; the new selection is counted from the start of what is put there. */
function replace(
  { text, from, to }: Selection,
  insert: string,
  selectFrom = 0,
  selectTo = insert.length,
): FormatResult {
  return {
    text: text.slice(0, from) + insert + text.slice(to),
    selectionStart: from + selectFrom,
    selectionEnd: from + selectTo,
  }
}

function toggleInline({ text, from, to }: Selection, marker: string, sample: string) {
  const size = marker.length
  let start = from
  let end = to
  while (start < end && /\s/.test(text[start])) start += 1
  while (end > start && /\s/.test(text[end - 1])) end -= 1
  if (start === end) {
    return replace({ text, from, to }, marker + sample + marker, size, size + sample.length)
  }

  const selected = text.slice(start, end)
  const inside = [leadingRun(selected, marker[0]), trailingRun(selected, marker[0])]
  const isMarkerAlone = inside[0] === selected.length
  if (
    selected.length >= 2 * size &&
    !isMarkerAlone &&
    inside.every((run) => isMarked(marker, run))
  ) {
    return replace({ text, from: start, to: end }, selected.slice(size, -size))
  }
  const before = trailingRun(text.slice(0, start), marker[0])
  const after = leadingRun(text.slice(end), marker[0])
  if (isMarked(marker, Math.min(before, after))) {
    return replace({ text, from: start - size, to: end + size }, selected)
  }
  return replace(
    { text, from: start, to: end },
    marker + selected + marker,
    size,
    size + selected.length,
  )
}

/** Two stars beside a word make it bold and not italic, three make it both. */
function isMarked(marker: string, run: number): boolean {
  return marker === '*' ? run % 2 === 1 : run >= marker.length
}

function leadingRun(text: string, sign: string): number {
  let run = 0
  while (text[run] === sign) run += 1
  return run
}

function trailingRun(text: string, sign: string): number {
  let run = 0
  while (text.at(-1 - run) === sign && run < text.length) run += 1
  return run
}

function coveredLines({ text, from, to }: Selection): Selection {
  const lineEnd = text.indexOf('\n', to)
  const endsWithBreak = from < to && text[to - 1] === '\n'
  return {
    text,
    from: from === 0 ? 0 : text.lastIndexOf('\n', from - 1) + 1,
    to: endsWithBreak ? to - 1 : lineEnd < 0 ? text.length : lineEnd,
  }
}

function toggleFence(selection: Selection): FormatResult {
  const covered = coveredLines(selection)
  const code = covered.text.slice(covered.from, covered.to)
  const lines = code.split('\n')
  const isFenced =
    lines.length > 1 && lines[0].trim().startsWith(FENCE) && lines.at(-1)!.trim() === FENCE
  if (isFenced) return replace(covered, lines.slice(1, -1).join('\n'))
  const start = FENCE.length + 1
  return replace(covered, `${FENCE}\n${code}\n${FENCE}`, start, start + code.length)
}

function toggleLink(selection: Selection): FormatResult {
  const selected = selection.text.slice(selection.from, selection.to)
  const label = WHOLE_LINK.exec(selected)?.[1]
  if (label !== undefined) return replace(selection, label)
  if (WEB_ADDRESS.test(selected)) {
    return replace(selection, `[${LINK_SAMPLE}](${selected})`, 1, 1 + LINK_SAMPLE.length)
  }
  const start = `[${selected || LINK_SAMPLE}](`
  const end = start.length + LINK_URL_START.length
  return replace(selection, `${start}${LINK_URL_START})`, start.length, end)
}

type LineTransform = (lines: string[]) => string[]

function transformLines(selection: Selection, transform: LineTransform): FormatResult {
  const covered = coveredLines(selection)
  const before = covered.text.slice(covered.from, covered.to)
  const after = transform(before.split('\n')).join('\n')
  if (selection.from < selection.to) return replace(covered, after)
  // A caret keeps its place in the words.
  const caret = Math.max(selection.from - covered.from + after.length - before.length, 0)
  return replace(covered, after, caret, caret)
}

const isFilled = (line: string) => line.trim() !== ''

/** Whether the lines have the mark already, and lose it. */
function allMatch(lines: readonly string[], mark: RegExp): boolean {
  const filled = lines.filter(isFilled)
  return filled.length > 0 && filled.every((line) => mark.test(line))
}

/** Blank lines between others stay as they are. */
function changeLines(lines: readonly string[], change: (line: string) => string): string[] {
  return lines.map((line) => (lines.length === 1 || isFilled(line) ? change(line) : line))
}

function headingTransform(lines: string[]): string[] {
  const level = HEADING.exec(lines.find(isFilled) ?? lines[0])?.[1].length ?? 0
  const prefix = level < MAX_HEADING_LEVEL ? `${'#'.repeat(level + 1)} ` : ''
  return changeLines(lines, (line) => prefix + line.replace(HEADING, ''))
}

function bulletTransform(lines: string[]): string[] {
  if (allMatch(lines, BULLET)) return changeLines(lines, (line) => line.replace(BULLET, '$1'))
  return changeLines(lines, (line) => withMarker(line, '-'))
}

function numberedTransform(lines: string[]): string[] {
  if (allMatch(lines, NUMBER)) return changeLines(lines, (line) => line.replace(NUMBER, '$1'))
  let number = 0
  return changeLines(lines, (line) => {
    number += 1
    return withMarker(line, `${number}.`)
  })
}

function withMarker(line: string, marker: string): string {
  const bare = BULLET.test(line) ? line.replace(BULLET, '$1') : line.replace(NUMBER, '$1')
  return bare.replace(/^[ \t]*/, (indent) => `${indent}${marker} `)
}

function quoteTransform(lines: string[]): string[] {
  if (allMatch(lines, QUOTE)) return changeLines(lines, (line) => line.replace(QUOTE, '$1'))
  return changeLines(lines, (line) => `> ${line}`)
}
