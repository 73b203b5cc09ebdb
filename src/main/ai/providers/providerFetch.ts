import { appFetch } from '../../http.ts'

/** A provider that asks for more has to be tried again by the person, who learns why. */
const LONGEST_RETRY_WAIT_MS = 10_000

/** The requests of the client library to every provider but the local model. */
export const providerFetch: typeof fetch = async (input, init) => {
  const response = await appFetch(input, { ...init, redirect: 'manual' })
  if (response.ok) return response
  return response.status < 400 ? notFollowed(response) : withoutLongWait(response)
}

/** The key and the prompt would go along, to whomever the answer names. */
async function notFollowed({ status, headers, body }: Response): Promise<Response> {
  await body?.cancel()
  const target = URL.parse(headers.get('location') ?? '')?.host
  const error = `The server sent the request on to ${target ?? 'another address'}. Brindlewick doesn’t follow, since your key would go along. Check the server address.`
  return Response.json({ error }, { status })
}

/**
 * The client library waits as long as a refusal says before it tries again. A long wait
 * would use up the time limit, and the person would hear of that in place of the refusal.
 */
function withoutLongWait(response: Response): Response {
  const wait = response.headers.get('retry-after') ?? ''
  const waitMs = Number(response.headers.get('retry-after-ms') ?? Number(wait) * 1000)
  // A date isn't worth the reading.
  if (waitMs <= LONGEST_RETRY_WAIT_MS) return response
  const headers = new Headers(response.headers)
  headers.delete('retry-after')
  headers.delete('retry-after-ms')
  return new Response(response.body, { status: response.status, headers })
}
