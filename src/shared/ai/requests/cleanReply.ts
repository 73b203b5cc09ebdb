/** Makes an answer of a model ready to read or to accept. */
import { findMissingTokens } from './tokens.ts'

type CleanedReply = {
  text: string
  /** Variables and comments that the answer lost; absent when there are none. */
  missingTokens?: string[]
}

/** `input` is the text that was sent; an evaluation's answer is advice, and keeps nothing of it. */
export function postProcessAssist(
  input: string,
  modelOutput: string,
  { markdown = false, advice = false } = {},
): CleanedReply {
  if (markdown) return { text: cleanDocument(input, modelOutput) }
  // What was one block of code is given back as one.
  const isCode = !advice && stripCodeFence(input) !== withoutBlankEnds(input)
  const text = isCode ? modelOutput.trim() : stripCodeFence(modelOutput).trimEnd()
  const missingTokens = advice ? [] : findMissingTokens(input, text)
  return { text, ...(missingTokens.length > 0 && { missingTokens }) }
}

function cleanDocument(input: string, modelOutput: string): string {
  const text = withoutBlankEnds(stripWrapperFence(withoutBlankEnds(modelOutput), input))
  return text !== '' && input.endsWith('\n') ? `${text}\n` : text
}

/**
 * Only blank lines go from the beginning, and the single space that some models begin with: a first line
 * that is indented, as code and chords are, means something.
 */
export function withoutBlankEnds(text: string): string {
  return text.replace(/^(?:[ \t]*\r?\n)*(?: (?=\S))?/, '').trimEnd()
}

/** Models like to put a whole answer into a fence. */
function stripCodeFence(text: string): string {
  const whole = withoutBlankEnds(text)
  const [, fence, label, body] = /^ *(`{3,})([^\n`]*)\n([\s\S]*?)\n?\1`*$/.exec(whole) ?? []
  if (fence === undefined) return whole
  return isOneBody(body.split('\n'), fence, label.trim()) ? body : whole
}

/** Of a document, a fence is also removed when it is marked as Markdown or as nothing. */
function stripWrapperFence(text: string, input: string): string {
  const lines = text.split('\n')
  const first = readFence(lines[0])
  const last = readFence(lines.at(-1)?.trim() ?? '')
  if (lines.length < 3 || !first || !last || !closes(last, first)) return text

  const startsWithFence = /^\s*(`{3}|~{3})/.test(input)
  const isWrapper = isMarkdown(first.label) || (first.label === '' && !startsWithFence)
  const body = lines.slice(1, -1)
  return isWrapper && isOneBody(body, first.marks, first.label) ? body.join('\n') : text
}

type Fence = { marks: string; label: string }

function readFence(line: string): Fence | null {
  const [, marks, label] = /^(`{3,}|~{3,})[ \t]*([^\s`]*)[ \t]*\r?$/.exec(line) ?? []
  return marks === undefined ? null : { marks, label }
}

const closes = (fence: Fence, opener: Fence) =>
  fence.label === '' && fence.marks.startsWith(opener.marks)

const isMarkdown = (label: string) => ['markdown', 'md'].includes(label.toLowerCase())

/**
 * Whether the lines between two fences are one text. An answer that begins with one block of
 * code and ends with another looks the same from outside; but then a fence without a label
 * comes first among them. In Markdown, blocks of code need no label.
 */
function isOneBody(lines: readonly string[], wrapper: string, label: string): boolean {
  let open: Fence | null = null
  for (const fence of lines.map(readFence)) {
    // A shorter one, or one of the other kind, can't end the wrapper.
    if (!fence?.marks.startsWith(wrapper)) continue
    if (open) {
      if (closes(fence, open)) open = null
    } else {
      if (fence.label === '' && !isMarkdown(label)) return false
      open = fence
    }
  }
  return open === null
}
