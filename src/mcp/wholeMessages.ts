/** What an AI app sends: a message a line, of any length up to the largest that a tool takes. */
import { Readable } from 'node:stream'
import { MAX_OUTSIDE_BODY_BYTES } from '../shared/libraries.ts'

const LINE_END = 0x0a
/** At either end of a message stands its id. */
const END_BYTES = 200

/**
 * Hands on whole messages. One that is too long is dropped, and answered as a call that went wrong:
 * without an answer, the AI app would wait for ever.
 */
export function wholeMessages(
  input: AsyncIterable<Buffer>,
  answer: (message: string) => void,
  maxBytes = MAX_OUTSIDE_BODY_BYTES,
): Readable {
  return Readable.from(readMessages(input, answer, maxBytes))
}

async function* readMessages(
  input: AsyncIterable<Buffer>,
  answer: (message: string) => void,
  maxBytes: number,
) {
  let pieces: Buffer[] = []
  let bytes = 0
  for await (const chunk of input) {
    let start = 0
    for (let end = chunk.indexOf(LINE_END); end >= 0; end = chunk.indexOf(LINE_END, start)) {
      add(chunk.subarray(start, end + 1))
      start = end + 1
      if (bytes <= maxBytes) yield Buffer.concat(pieces)
      else answer(tooLongAnswer(pieces, maxBytes))
      pieces = []
      bytes = 0
    }
    add(chunk.subarray(start))
  }

  function add(piece: Buffer) {
    bytes += piece.length
    pieces.push(piece)
    if (bytes <= maxBytes) return
    // Of what is too long, only both ends are needed.
    const all = Buffer.concat(pieces)
    pieces = [all.subarray(0, END_BYTES), all.subarray(-END_BYTES)].map((end) => Buffer.from(end))
  }
}

function tooLongAnswer(ends: readonly Buffer[], maxBytes: number): string {
  const [beginning, end] = ends.map(String) as [string, string]
  // Inside a text, the quotes would stand behind backslashes.
  const [, id = 'null'] =
    /(?<!\\)"id":\s*(\d+|"[^"]*")\s*\}\s*$/.exec(end) ??
    /^\{(?:"jsonrpc":\s*"2\.0",\s*)?"id":\s*(\d+|"[^"]*")/.exec(beginning) ??
    []
  const limit = Math.floor(maxBytes / 1024 / 1024)
  const text = `This call is too long: Brindlewick takes up to ${limit} MB at once. Nothing was changed.`
  const result = { content: [{ type: 'text', text }], isError: true }
  return `{"jsonrpc":"2.0","id":${id},"result":${JSON.stringify(result)}}\n`
}
