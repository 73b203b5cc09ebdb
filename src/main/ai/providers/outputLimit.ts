/**
 * How much a model may write at once is said by a field that some servers know by another name, and many
 * refuse more than the model can write, in place of writing that. They are asked again as they want it,
 * and from then on at once, until Brindlewick ends.
 */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { tooLongFrom } from './tooLong.ts'

const FIELDS = ['max_tokens', 'max_completion_tokens', 'max_output_tokens']
const OTHER_NAME = /max_tokens.*use \W{0,2}(max_completion_tokens)/is
const LIMIT =
  /max_(?:completion_|output_)?tokens.*?(?:at most|up to|less than or equal to|<=|\d >|\[1,)\s*`?(\d{3,})/is

type Wish = { field: string; most: number }

const known = new Map<string, Wish>()
/** For the name, and for the limit. */
const MOST_CORRECTIONS = 2

/** `ask` sends a request with this body. */
export async function withinOutputLimit(
  address: string,
  body: BodyInit | null | undefined,
  ask: (body: BodyInit | null | undefined) => Promise<Response>,
): Promise<Response> {
  const request = typeof body === 'string' ? parseJson(body) : undefined
  const field = isPlainObject(request) && FIELDS.find((field) => field in request)
  if (!isPlainObject(request) || !field) return ask(body)

  const { [field]: given, ...others } = request
  const tokens = Number(given)
  const model = `${address} ${request.model}`
  let wish = known.get(model) ?? { field, most: Number.POSITIVE_INFINITY }
  for (let corrections = 0; ; corrections += 1) {
    const isAsGiven = wish.field === field && wish.most >= tokens
    const fitting = { ...others, [wish.field]: Math.min(tokens, wish.most) }
    const response = await ask(isAsGiven ? body : JSON.stringify(fitting))
    if (response.ok && corrections > 0) known.set(model, wish)
    if (response.status !== 400 && response.status !== 422) return response
    const { status, statusText, headers } = response
    const text = await response.text()
    const next = wishIn(text)
    const isNew = next.field ? next.field !== wish.field : (next.most ?? tokens) < tokens
    if (!isNew || corrections === MOST_CORRECTIONS) {
      return new Response(text, { status, statusText, headers })
    }
    wish = { ...wish, ...next }
  }
}

/** Nothing where the refusal is about something else. */
export function wishIn(refusal: string): Partial<Wish> {
  const [, field] = OTHER_NAME.exec(refusal) ?? []
  if (field) return { field }
  const [, most] = (!tooLongFrom({ message: refusal }) && LIMIT.exec(refusal)) || []
  return most ? { most: Number(most) } : {}
}
