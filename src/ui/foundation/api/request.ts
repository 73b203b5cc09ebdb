// The one road to the back end. Nothing else in the interface builds an address or a header.

import { API_BASE_PATH, DEFAULT_API_PORT } from '../../../shared/apiAddress.ts'
import type { ListNews } from '../../../shared/items.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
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
  method?: string
  body?: string | Blob
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** Asks for JSON; a 204 answer gives nothing. */
export async function request<Answer>(path: string, init: RequestOptions = {}): Promise<Answer> {
  const response = await send(path, init)
  return response.status === 204 ? (undefined as Answer) : await response.json()
}

/**
 * The same for lists, which may be long. The back end writes a long one in lines: read one by one as
 * they come, none stops the page, as parsing all of it at once would.
 */
export async function requestNews<Item>(path: string): Promise<ListNews<Item>> {
  const response = await send(path, {})
  const lines = readLines(response.body!)
  const { value: first = '' } = await lines.next()
  if (!first.endsWith('"items":[')) return JSON.parse(first)
  const news: ListNews<Item> = JSON.parse(`${first}]}`)
  return { ...news, items: await readItems(lines) }
}

/** The same for one that is always whole. */
export async function requestList<Item>(path: string): Promise<Item[]> {
  const response = await send(path, {})
  const lines = readLines(response.body!)
  const { value: first = '' } = await lines.next()
  return first === '[' ? readItems(lines) : JSON.parse(first)
}

async function readItems<Item>(lines: AsyncIterable<string>): Promise<Item[]> {
  const items: Item[] = []
  for await (const line of lines) {
    if (!line.startsWith(']')) items.push(...JSON.parse(`[${line.replace(/,$/, '')}]`))
  }
  return items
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

async function* readLines(body: ReadableStream<BufferSource>): AsyncGenerator<string> {
  let line: string[] = []
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const [end, ...next] = text.split('\n')
    line.push(end)
    for (const start of next) {
      yield line.join('')
      line = [start]
    }
  }
  yield line.join('')
}

const refusalListeners = new Set<(error: ApiError) => void>()

/** Tells of every refusal, beside whoever asked. Gives the function that ends it. */
export function onApiRefusal(listener: (error: ApiError) => void): () => void {
  refusalListeners.add(listener)
  return () => refusalListeners.delete(listener)
}

async function throwApiError(response: Response): Promise<never> {
  const body = await response.json().catch(() => undefined)
  const details = body?.error
  const error = new ApiError(details?.message ?? `Request failed: ${response.status}`, details)
  for (const listener of refusalListeners) listener(error)
  throw error
}

export type StreamEvent = Record<string, unknown> & { type: string }

export interface StreamOptions<Event = StreamEvent> {
  signal?: AbortSignal
  onEvent: (event: Event) => void
}

/** Reads an event stream to its end. Cancelling ends it quietly: what came stays valid. */
export async function streamEvents<Event = StreamEvent>(
  path: string,
  body: unknown,
  options: StreamOptions<Event>,
) {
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

async function readEvents<Event>(
  body: ReadableStream<BufferSource>,
  onEvent: StreamOptions<Event>['onEvent'],
) {
  const parser = new SseParser()
  for await (const piece of body.pipeThrough(new TextDecoderStream())) {
    for (const event of parser.push(piece)) handOver(event, onEvent)
  }
  for (const event of parser.flush()) handOver(event, onEvent)
}

function handOver<Event>({ name, data }: SseEvent, onEvent: StreamOptions<Event>['onEvent']) {
  const members = parseJson(data)
  // What is no JSON is passed over: the next events still count.
  if (members !== undefined) onEvent({ ...(members as object), type: name } as Event)
}
