/**
 * Servers of one's own end their streams in more ways than the client library takes for an end. It gets
 * them as OpenAI has them.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'

export const DONE = '[DONE]'
type Reader = ReadableStreamDefaultReader<Uint8Array>

/** So long after the end of an answer, nothing more is to come, though the server keeps the line open. */
const SILENCE_MS = 2000

const END = { choices: [{ delta: {}, finish_reason: 'stop' }] }

export function withUsualEnd(stream: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
  const reader = stream.getReader()
  const lines = usualLines(reader)
  const encoder = new TextEncoder()
  return new ReadableStream({
    async pull(controller) {
      const { done, value } = await lines.next()
      if (!done) return controller.enqueue(encoder.encode(value))
      controller.close()
      await reader.cancel().catch(() => {}) // the server may keep the line open
    },
    cancel: (reason) => reader.cancel(reason),
  })
}

/** Once the answer has its end, nothing behind it can spoil it, nor can a line that drops. */
async function* usualLines(reader: Reader): AsyncGenerator<string> {
  let hasBegun = false
  let hasEnded = false
  try {
    for await (const line of linesOf(reader, () => hasEnded)) {
      const data = line.startsWith('data:') ? line.slice('data:'.length).trim() : null
      if (data === DONE) {
        if (!hasEnded) yield `data: ${JSON.stringify(END)}\n\n`
        return
      }
      const piece = data === null ? undefined : parseJson(data)
      if (!isPlainObject(piece)) {
        if (data === null || !hasEnded) yield `${line}\n`
        continue
      }
      yield `data: ${JSON.stringify(hasEnded ? lateWords(piece) : usualPiece(piece))}\n\n`
      hasBegun ||= hasWords(piece)
      hasEnded ||= endsAnswer(piece, hasBegun)
    }
  } catch (error) {
    if (!hasEnded) throw error
  }
}

async function* linesOf(reader: Reader, hasEnded: () => boolean): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for (;;) {
    const silence = hasEnded()
      ? [wait(SILENCE_MS, { done: true, value: undefined } as const, { ref: false })]
      : []
    const { done, value } = await Promise.race([reader.read(), ...silence])
    const lines = (rest + decoder.decode(value, { stream: !done })).split('\n')
    if (done) return yield* lines
    rest = lines.pop() ?? ''
    yield* lines
  }
}

/** A piece that only counts may come without choices. An error stays what it is. */
function usualPiece(piece: Record<string, unknown>): object {
  const { error, ...rest } = piece
  if (error) return piece
  if (Array.isArray(rest.choices)) return rest
  return rest.choices === null || isPlainObject(rest.usage) ? { ...rest, choices: [] } : piece
}

/** Some servers call each of their pieces the last one. */
function lateWords({ choices, usage }: Record<string, unknown>): object {
  const hasDelta = (choice: unknown) => isPlainObject(choice) && isPlainObject(choice.delta)
  return {
    choices: Array.isArray(choices) ? choices.filter(hasDelta) : [],
    ...(isPlainObject(usage) && { usage }),
  }
}

function hasWords(piece: Record<string, unknown>): boolean {
  const { delta } = firstChoice(piece)
  if (!isPlainObject(delta)) return false
  const { content, tool_calls: calls } = delta
  return String(content ?? '').trim() !== '' || (Array.isArray(calls) && calls.length > 0)
}

/** Such a server sends an empty piece before the model thinks, which may take long. */
function endsAnswer(piece: Record<string, unknown>, hasBegun: boolean): boolean {
  const { finish_reason: reason } = firstChoice(piece)
  return Boolean(reason) && (hasBegun || reason !== 'stop')
}

function firstChoice({ choices }: Record<string, unknown>): Record<string, unknown> {
  const [choice] = Array.isArray(choices) ? choices : []
  return isPlainObject(choice) ? choice : {}
}
