import { appFetch } from '../../http.ts'

/** A provider that asks for more has to be tried again by the person, who learns why. */
const LONGEST_RETRY_WAIT_MS = 10_000

/** The requests of the client library to every provider but the local model. */
export const providerFetch: typeof fetch = async (input, init) => {
  const response = await appFetch(input, init)
  return response.ok ? response : withoutLongWait(response)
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
