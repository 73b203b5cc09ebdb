/**
 * Many models write less in one answer than there would be room for, and some servers refuse to be asked
 * for more, in place of writing what they can. They are asked again for what they have named, which is
 * believed until Brindlewick ends.
 */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { tooLongFrom } from './tooLong.ts'

const FIELDS = ['max_tokens', 'max_completion_tokens', 'max_output_tokens']
const LIMIT =
  /max_(?:completion_|output_)?tokens.*?(?:at most|up to|less than or equal to|<=|\d >|\[1,)\s*`?(\d{3,})/is

const told = new Map<string, number>()

/** `ask` sends a request with this body. */
export async function withinOutputLimit(
  address: string,
  body: BodyInit | null | undefined,
  ask: (body: BodyInit | null | undefined) => Promise<Response>,
): Promise<Response> {
  const request = typeof body === 'string' ? parseJson(body) : undefined
  const field = isPlainObject(request) && FIELDS.find((field) => field in request)
  if (!isPlainObject(request) || !field) return ask(body)

  const model = `${address} ${request.model}`
  const askFor = (tokens: number) =>
    ask(Number(request[field]) > tokens ? JSON.stringify({ ...request, [field]: tokens }) : body)
  const response = await askFor(told.get(model) ?? Number.POSITIVE_INFINITY)
  if (response.status !== 400 && response.status !== 422) return response
  const { status, statusText, headers } = response
  const text = await response.text()
  const limit = outputLimitIn(text)
  if (limit === null || limit >= Number(request[field])) {
    return new Response(text, { status, statusText, headers })
  }
  const again = await askFor(limit)
  if (again.ok) told.set(model, limit)
  return again
}

/** Null where the refusal is about something else. */
export function outputLimitIn(refusal: string): number | null {
  const [, limit] = (!tooLongFrom({ message: refusal }) && LIMIT.exec(refusal)) || []
  return limit === undefined ? null : Number(limit)
}
