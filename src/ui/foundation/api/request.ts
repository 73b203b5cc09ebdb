// The one road to the back end. Nothing else in the interface builds an address or a header.

import { API_BASE_PATH, DEFAULT_API_PORT } from '../../../shared/apiAddress.ts'
import { type SseEvent, SseParser } from './sseParser.ts'

/** A refusal of the back end, with its sentence for the person. */
export class ApiError extends Error {
  override readonly name = 'ApiError'
  readonly code: string | undefined
  /** The whole error of the answer: some refusals name the items that they are about. */
  readonly details: Record<string, unknown> | undefined

  constructor(message: string, details?: Record<string, unknown>) {
    super(message)
    this.code = typeof details?.code === 'string' ? details.code : undefined
    this.details = details
  }
}

// An ordinary browser has no bridge: it asks the usual port and has no token.
const bridge = globalThis.window?.brindleWick
const API_TOKEN = bridge?.rendererToken ?? ''
const BASE_URL = getApiBaseUrl(bridge?.apiOrigins?.calls)
const STREAM_BASE_URL = getApiBaseUrl(bridge?.apiOrigins?.streams)

function getApiBaseUrl(origin?: string): string {
  const plainOrigin = `http://127.0.0.1:${bridge?.apiPort ?? DEFAULT_API_PORT}`
  return `${origin ?? plainOrigin}${API_BASE_PATH}`
}

const AUTHORIZATION = { Authorization: `Bearer ${API_TOKEN}` }
const JSON_HEADERS = { 'Content-Type': 'application/json', ...AUTHORIZATION }

interface RequestOptions {
  method?: 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  body?: string | Blob
  headers?: Record<string, string>
}

/** Asks for JSON; a 204 answer gives nothing. */
export async function request<Answer>(path: string, init: RequestOptions = {}): Promise<Answer> {
  const response = await send(path, init)
  return response.status === 204 ? (undefined as Answer) : await response.json()
}

/** A request with a JSON body; without one, the body is empty. */
export function sendJson<Answer = void>(
  method: 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  body?: object,
): Promise<Answer> {
  return request(path, { method, ...(body && { body: JSON.stringify(body) }) })
}

/** The same request, for an answer that is a file. */
export async function requestBytes(path: string, init: RequestOptions = {}): Promise<Uint8Array> {
  const response = await send(path, init)
  return new Uint8Array(await response.arrayBuffer())
}

/** A file to show or to save, with its media type; its bytes never become a text. */
export async function requestFile(path: string): Promise<Blob> {
  const response = await fetch(BASE_URL + path, { headers: AUTHORIZATION })
  return response.ok ? await response.blob() : throwApiError(response)
}

async function send(path: string, init: RequestOptions): Promise<Response> {
  const headers = { ...JSON_HEADERS, ...init.headers }
  const response = await fetch(BASE_URL + path, { ...init, headers })
  return response.ok ? response : throwApiError(response)
}

async function throwApiError(response: Response): Promise<never> {
  const body = await response.json().catch(() => undefined)
  const error = body?.error
  throw new ApiError(error?.message ?? `Request failed: ${response.status}`, error)
}

export type StreamEvent = Record<string, unknown> & { type: string }

interface StreamOptions {
  signal?: AbortSignal
  onEvent: (event: StreamEvent) => void
}

/** Reads an event stream to its end. Cancelling ends it quietly: what came stays valid. */
export async function streamEvents(path: string, body: unknown, options: StreamOptions) {
  try {
    const response = await fetch(STREAM_BASE_URL + path, {
      method: 'POST',
      body: JSON.stringify(body),
      headers: JSON_HEADERS,
      signal: options.signal ?? null,
    })
    if (!response.ok) await throwApiError(response)
    if (!response.body) throw new ApiError('Request failed: no response body')
    await readEvents(response.body, options.onEvent)
  } catch (error) {
    if (!options.signal?.aborted) throw error
  }
}

async function readEvents(body: ReadableStream<BufferSource>, onEvent: StreamOptions['onEvent']) {
  const parser = new SseParser()
  for await (const piece of body.pipeThrough(new TextDecoderStream())) {
    for (const event of parser.push(piece)) handOver(event, onEvent)
  }
  for (const event of parser.flush()) handOver(event, onEvent)
}

function handOver({ name, data }: SseEvent, onEvent: StreamOptions['onEvent']) {
  const members = parseJson(data)
  if (members !== undefined) onEvent({ ...(members as object), type: name })
}

/** Undefined for what is no JSON: such an event is passed over, the next ones still count. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
