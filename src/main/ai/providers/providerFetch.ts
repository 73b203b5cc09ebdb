import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { appFetch } from '../../http.ts'
import { DONE, withUsualEnd } from './answerStream.ts'
import { asWished } from './serverWishes.ts'

/** A provider that asks for more has to be tried again by the person, who learns why. */
const LONGEST_RETRY_WAIT_MS = 10_000

const NO_MONEY = /\binsufficient_quota\b/

/** The requests of the client library to every provider but the local model. */
export const providerFetch: typeof fetch = async (input, init) => {
  const response = await asWished(String(input), init?.body, (body) =>
    appFetch(input, { ...init, body, redirect: 'manual' }),
  )
  if (response.ok) {
    const answer = await readable(response, init?.body)
    const isChat = /\/chat\/completions$/.test(String(input)) && isStreamAsked(init?.body)
    if (!isChat || !answer.ok || !answer.body) return answer
    return new Response(withUsualEnd(answer.body), answer)
  }
  return response.status < 400 ? notFollowed(response) : withoutVainRetry(response)
}

/** Some servers refuse with a success, whose words nobody would look for, or answer in another form. */
async function readable(response: Response, asked: BodyInit | null | undefined): Promise<Response> {
  if (!response.headers.get('content-type')?.startsWith('application/json')) return response
  const { status, headers } = response
  const text = await response.text()
  const answer = parseJson(text)
  const isRefusal = isPlainObject(answer) && Boolean(answer.error)
  const stream = !isRefusal && isStreamAsked(asked) && asStream(answer)
  if (stream) return new Response(stream, { headers: { 'Content-Type': 'text/event-stream' } })
  return new Response(text, { status: isRefusal ? 400 : status, headers })
}

function isStreamAsked(body: BodyInit | null | undefined): boolean {
  const request = typeof body === 'string' && parseJson(body)
  return isPlainObject(request) && request.stream === true
}

/** A whole answer in OpenAI's chat protocol as a stream of one piece; null for anything else. */
function asStream(answer: unknown): string | null {
  const [choice] = isPlainObject(answer) && Array.isArray(answer.choices) ? answer.choices : []
  if (!isPlainObject(choice) || !isPlainObject(choice.message)) return null
  const { tool_calls: calls, ...message } = choice.message
  // Only their place tells calls without an id apart.
  const numbered = Array.isArray(calls) && calls.map((call, index) => ({ ...call, index }))
  const delta = { ...message, ...(numbered && { tool_calls: numbered }) }
  return `data: ${JSON.stringify({ ...(answer as object), choices: [{ ...choice, delta }] })}\n\ndata: ${DONE}\n\n`
}

/** The key and the prompt would go along, to whomever the answer names. */
async function notFollowed({ status, headers, body }: Response): Promise<Response> {
  await body?.cancel()
  const target = URL.parse(headers.get('location') ?? '')?.host
  const error = `The server sent the request on to ${target ?? 'another address'}. Brindlewick doesn’t follow, since your key would go along. Check the server address.`
  return Response.json({ error }, { status })
}

/**
 * The client library tries a refusal of this kind once more, after as long as it says. Where that is
 * long, or no wait helps, the second try would only keep the person from the reason.
 */
async function withoutVainRetry(response: Response): Promise<Response> {
  const { status, statusText } = response
  const headers = new Headers(response.headers)
  const text = await response.text()
  const wait = headers.get('retry-after') ?? ''
  const waitMs = Number(headers.get('retry-after-ms') ?? Number(wait) * 1000)
  if (waitMs <= LONGEST_RETRY_WAIT_MS && !NO_MONEY.test(text)) {
    return new Response(text, { status, statusText, headers })
  }
  headers.delete('retry-after')
  headers.delete('retry-after-ms')
  // A date isn't worth the reading.
  if (Number.isNaN(waitMs)) return new Response(text, { status, statusText, headers })
  // By its status it would be tried again. The words of such an answer tell the reason without one.
  const isTold = isPlainObject(parseJson(text))
  return new Response(text, { status: isTold ? 400 : status, statusText, headers })
}
