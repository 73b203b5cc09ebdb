/**
 * Servers that speak OpenAI's protocol differ in what they refuse: more room than the model can fill, the
 * older name of that room, or to be asked what a streamed answer has used. Each is asked again as it wants
 * it, and from then on at once, until Brindlewick ends.
 */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { tooLongFrom } from './tooLong.ts'

/** How much the model may write. */
const ROOM = ['max_tokens', 'max_completion_tokens', 'max_output_tokens']
const OTHER_NAME = /max_tokens.*use \W{0,2}(max_completion_tokens)/is
const LESS_ROOM =
  /max_(?:completion_|output_)?tokens.*?(?:at most|up to|less than or equal to|<=|\d >|\[1,)\s*`?(\d{3,})/is

type Wishes = { roomName?: string; mostRoom?: number; withoutUsage?: true }

const known = new Map<string, Wishes>()
const MOST_WISHES = 3

/** `ask` sends a request with this body. */
export async function asWished(
  address: string,
  body: BodyInit | null | undefined,
  ask: (body: BodyInit | null | undefined) => Promise<Response>,
): Promise<Response> {
  const request = typeof body === 'string' ? parseJson(body) : undefined
  if (!isPlainObject(request)) return ask(body)
  const model = `${address} ${request.model}`
  let wishes = known.get(model) ?? {}
  let sent = fitted(request, wishes)
  for (let heard = 0; ; heard += 1) {
    const response = await ask(sent)
    if (response.ok && heard > 0) known.set(model, wishes)
    if (response.status !== 400 && response.status !== 422) return response
    const { status, statusText, headers } = response
    const refusal = await response.text()
    wishes = { ...wishes, ...wishesIn(refusal) }
    const next = fitted(request, wishes)
    if (next === sent || heard === MOST_WISHES) {
      return new Response(refusal, { status, statusText, headers })
    }
    sent = next
  }
}

function fitted(request: Record<string, unknown>, wishes: Wishes): string {
  const { roomName, mostRoom = Number.POSITIVE_INFINITY, withoutUsage } = wishes
  const fields = Object.entries(request).flatMap(([name, value]) => {
    if (name === 'stream_options' && withoutUsage) return []
    return [
      ROOM.includes(name) ? [roomName ?? name, Math.min(Number(value), mostRoom)] : [name, value],
    ]
  })
  return JSON.stringify(Object.fromEntries(fields))
}

/** None where the refusal is about something else. */
export function wishesIn(refusal: string): Wishes {
  if (refusal.includes('stream_options')) return { withoutUsage: true }
  const [, roomName] = OTHER_NAME.exec(refusal) ?? []
  if (roomName) return { roomName }
  const [, mostRoom] = (!tooLongFrom({ message: refusal }) && LESS_ROOM.exec(refusal)) || []
  return mostRoom ? { mostRoom: Number(mostRoom) } : {}
}
