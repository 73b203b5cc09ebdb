/** Requests that the back end sends. Time limits are their callers': none ends by itself. */

import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { Dispatcher } from 'undici'
import { proxyFor, readSystemProxy, type SystemProxy } from '../platform/systemProxy.ts'
import { isLocalHost, lookupOutside } from './localNetwork.ts'

/** The person may change the proxy while Brindlewick runs. */
const READ_PROXY_EVERY_MS = 60_000

/** Lists of models and versions are far shorter. */
const MAX_JSON_BYTES = 1024 * 1024

const NO_LIMITS = { headersTimeout: 0, bodyTimeout: 0 }

/** Without a proxy, and only to addresses outside. */
const OUTSIDE = 'outside'

/** One for each proxy, under '' the one without; each keeps its connections. */
const dispatchers = new Map<string, Promise<Dispatcher>>()
let proxyRead: { at: number; proxy: Promise<SystemProxy> } | null = null

let trustsSystem = false

/** Reaches the internet as this computer's browser does: by its proxy, trusting whom it trusts. */
export const appFetch: typeof fetch = async (input, init) => {
  trustSystemCertificates()
  const address = new URL(input instanceof Request ? input.url : input)
  return fetchBy(proxyFor(address, await systemProxy()) ?? '', input, init)
}

/**
 * The same for an address that a web page has named: it leads out of this computer and its network, or
 * nowhere. Redirects are the caller's to follow, each by a request of its own.
 */
export const outsideFetch: typeof fetch = async (input, init) => {
  trustSystemCertificates()
  const address = new URL(input instanceof Request ? input.url : input)
  if (isLocalHost(address.hostname)) throw new Error(`${address.host} is local.`)
  const proxy = proxyFor(address, await systemProxy())
  if (proxy && (await leadsInside(address.hostname))) throw new Error(`${address.host} is local.`)
  return fetchBy(proxy ?? OUTSIDE, input, { ...init, redirect: 'manual' })
}

/** Reaches what runs on this computer, and never asks a proxy. */
export const loopbackFetch: typeof fetch = (input, init) => fetchBy('', input, init)

/** The bytes of an answer. One that doesn't end would fill the memory, so it is given up. */
export async function readAnswer({ body }: Response, maxBytes: number): Promise<Buffer> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    size += piece.length
    if (size > maxBytes) throw new Error(`The answer is longer than ${maxBytes} bytes.`)
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

/** The same for JSON. */
export async function readJsonAnswer(response: Response): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await readAnswer(response, MAX_JSON_BYTES)))
}

async function fetchBy(proxy: string, ...[input, init]: Parameters<typeof fetch>) {
  const dispatcher = dispatchers.get(proxy) ?? openDispatcher(proxy)
  dispatchers.set(proxy, dispatcher)
  // The page's types, which count here too, know no dispatcher.
  return fetch(input, { ...init, dispatcher: await dispatcher } as RequestInit)
}

async function openDispatcher(proxy: string): Promise<Dispatcher> {
  // Loading it takes a tenth of a second, which the start need not wait for.
  const { Agent, ProxyAgent } = await import('undici')
  if (proxy === OUTSIDE) return new Agent({ ...NO_LIMITS, connect: { lookup: lookupOutside } })
  return proxy === '' ? new Agent(NO_LIMITS) : new ProxyAgent({ ...NO_LIMITS, uri: proxy })
}

/** As far as this computer knows the name. The proxy may know others. */
function leadsInside(hostname: string): Promise<boolean> {
  return new Promise((resolve) => {
    lookupOutside(hostname, { all: true }, (error) => resolve(error !== null && !('code' in error)))
  })
}

function systemProxy(): Promise<SystemProxy> {
  const now = performance.now()
  if (!proxyRead || now - proxyRead.at > READ_PROXY_EVERY_MS) {
    proxyRead = { at: now, proxy: readSystemProxy() }
  }
  return proxyRead.proxy
}

/** Networks of companies often open the traffic, with a certificate that only the system knows. */
function trustSystemCertificates() {
  if (trustsSystem) return
  trustsSystem = true
  setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')])
}
