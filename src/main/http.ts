/** Requests that the back end sends. Time limits are their callers': none ends by itself. */

import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import type { Dispatcher } from 'undici'
import { proxyFor, readSystemProxy, type SystemProxy } from '../platform/systemProxy.ts'

/** The person may change the proxy while Brindlewick runs. */
const READ_PROXY_EVERY_MS = 60_000

const NO_LIMITS = { headersTimeout: 0, bodyTimeout: 0 }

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

/** Reaches what runs on this computer, and never asks a proxy. */
export const loopbackFetch: typeof fetch = (input, init) => fetchBy('', input, init)

async function fetchBy(proxy: string, ...[input, init]: Parameters<typeof fetch>) {
  const dispatcher = dispatchers.get(proxy) ?? openDispatcher(proxy)
  dispatchers.set(proxy, dispatcher)
  // The page's types, which count here too, know no dispatcher.
  return fetch(input, { ...init, dispatcher: await dispatcher } as RequestInit)
}

async function openDispatcher(proxy: string): Promise<Dispatcher> {
  // Loading it takes a tenth of a second, which the start need not wait for.
  const { Agent, ProxyAgent } = await import('undici')
  return proxy === '' ? new Agent(NO_LIMITS) : new ProxyAgent({ ...NO_LIMITS, uri: proxy })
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
