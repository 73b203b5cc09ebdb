/** The window's routes for AI: what is set up, AI assist, and the log of AI runs. */
import type { AssistStreamEvent } from '../../../shared/ai/assistEvents.ts'
import {
  AI_PROVIDERS,
  type AiProviderId,
  isAiProviderId,
  isValidAiBaseUrl,
  LOCAL_AI_PROVIDER,
} from '../../../shared/ai/providers.ts'
import {
  AiActivityQuerySchema,
  AiAssistBodySchema,
  type AiKeyInput,
  AiKeyInputSchema,
  AiRunOutcomeBodySchema,
  AiTestBodySchema,
} from '../../../shared/schemas/ai.ts'
import { runAssist } from '../../ai/assist.ts'
import type { Listener } from '../../ai/listener.ts'
import { clearAiBaseUrl, clearAiKey, setAiBaseUrl, setAiKey } from '../../ai/providers/keys.ts'
import { getAiStatus, getAiStatusWithOffers } from '../../ai/status.ts'
import { testConnection } from '../../ai/testConnection.ts'
import { getAiActivitySummary } from '../../library/aiActivity.ts'
import { clearAiRuns, setAiRunOutcome } from '../../library/aiRuns.ts'
import { HttpError } from '../errors.ts'
import { answerLive } from '../liveAnswer.ts'
import { notFound } from '../requestHelpers.ts'
import { firstProblem, route } from '../route.ts'

/**
 * Handlers return the body of the answer or throw an HttpError. Both key routes return the AI
 * status as it is after the change, so no second request is needed to show it.
 */
export const aiRoutes = [
  route('GET', '/ai/status', {}, ({ query }) =>
    query.models === '1' ? getAiStatusWithOffers({ waitForCatalog: true }) : getAiStatus(),
  ),
  // Here the provider is looked at before the body.
  route('PUT', '/ai/keys/:provider', {}, ({ params, request }) => {
    const provider = requireProvider(params.provider)
    // Parsed by hand, since a schema given to the route would be checked first. An unknown
    // provider is thus reported even when the body is wrong too.
    const input = AiKeyInputSchema.safeParse(request.body)
    if (input.error) throw new HttpError(400, firstProblem(input.error))
    saveKey(provider, input.data)
    return getAiStatus()
  }),
  route('DELETE', '/ai/keys/:provider', {}, ({ params }) => {
    const provider = requireProvider(params.provider)
    clearAiKey(provider)
    // There is one server address, not one for each provider, so it is cleared only along with the
    // provider that uses it.
    if (AI_PROVIDERS[provider].requiresBaseUrl) clearAiBaseUrl()
    return getAiStatus()
  }),
  route(
    'POST',
    '/ai/test/:provider',
    { body: AiTestBodySchema.prefault({}) },
    ({ params, body, response }) => {
      const provider = requireProvider(params.provider)
      // The connection test is answered in one piece: `false` stands where assist passes whether
      // the caller asked for a stream.
      return answerLive(response, false, ({ gone }) => testConnection(provider, body.model, gone))
    },
  ),

  route('POST', '/ai/assist', { body: AiAssistBodySchema }, ({ body, response }) =>
    answerLive(response, body.stream === true, (listener: Listener<AssistStreamEvent>) =>
      runAssist(listener, body),
    ),
  ),
  route('POST', '/ai/runs/:id/outcome', { body: AiRunOutcomeBodySchema }, ({ id, body }) => {
    // An outcome can be set once. Besides success and an unknown run, what remains is a run that
    // already has one, answered with 409.
    const result = setAiRunOutcome(id, body.outcome)
    if (result.kind === 'ok') return result.run
    if (result.kind === 'notFound') return notFound('AI assist run not found')
    throw new HttpError(409, 'This AI assist run already has an outcome.')
  }),
  route('GET', '/ai/activity', {}, ({ query }) => {
    const parsed = AiActivityQuerySchema.safeParse(query)
    if (parsed.error) throw new HttpError(400, firstProblem(parsed.error, '(query)'))
    const { since, recentLimit } = parsed.data
    // A missing `since` is passed on as it is. toISOString converts to UTC and throws a RangeError
    // for an unreadable date, so the query has to be parsed first.
    return getAiActivitySummary(since && new Date(since).toISOString(), recentLimit)
  }),
  route('DELETE', '/ai/runs', {}, () => ({ deleted: clearAiRuns() })),
]

/**
 * Narrows the text from the path to a known id, on which the lookups in AI_PROVIDERS rely.
 */
function requireProvider(name: string): AiProviderId {
  return isAiProviderId(name) ? name : notFound('Unknown AI provider')
}

/**
 * All checks come before the two writes at the end, so refused input leaves the saved address and
 * key as they were.
 */
function saveKey(provider: AiProviderId, { key, baseUrl }: AiKeyInput) {
  if (provider === LOCAL_AI_PROVIDER) {
    throw new HttpError(400, 'The local model needs no key or server address.')
  }
  const { requiresBaseUrl, requiresKey } = AI_PROVIDERS[provider]
  // A provider with a fixed server refuses any address that is sent, even an empty one.
  if (requiresBaseUrl) checkBaseUrl(baseUrl)
  else if (baseUrl !== undefined) {
    throw new HttpError(400, 'A server address applies only to an OpenAI-compatible server.')
  }
  if (requiresKey && !key) throw new HttpError(400, 'Enter an API key.')
  // As in `KEY="…"` or "Bearer …", which come along when a key is copied.
  if (key && /[^\x21-\x7e]|["'`]/.test(key)) {
    throw new HttpError(400, 'This holds characters that no API key has. Copy the key again.')
  }
  // Where servers are described, the address often goes on to what is asked there.
  if (baseUrl) setAiBaseUrl(baseUrl.replace(/(?:\/chat\/completions)?\/*$/, ''))
  // Without a key, as is possible where none is required, a key saved earlier stays.
  if (key) setAiKey(provider, key)
}

/**
 * The default makes a missing address and an empty one the same case.
 */
function checkBaseUrl(baseUrl = '') {
  if (baseUrl === '') {
    const example = 'http://localhost:11434/v1'
    throw new HttpError(400, `Enter the server address, for example ${example}.`)
  }
  if (!isValidAiBaseUrl(baseUrl)) {
    throw new HttpError(
      400,
      'The server address must be a full web address starting with http:// or https://.',
    )
  }
  // Requests can't go to such an address, and it would be shown with its password.
  if (URL.parse(baseUrl)?.username) {
    throw new HttpError(
      400,
      'Leave the user name and password out of the server address. It can have an API key.',
    )
  }
}
