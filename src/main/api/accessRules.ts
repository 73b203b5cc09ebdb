/**
 * What the API lets in, told from the head of a request alone. The gate and the router
 * must judge the same text of a path, so nothing here decodes it.
 */

import { API_BASE_PATH } from '../../shared/apiAddress.ts'

export const RUNTIME_HISTORY_PATH = '/variables/runtime/history'

/** The store identifier of the companion browser extension. */
const ALLOWED_EXTENSION_IDS = ['bwcpkpmhcpokdmkgijpnkalfhglhbkgp']
const EXTENSION_SCHEME = 'chrome-extension://'

const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']

export function isLoopbackHost(host: string | undefined): boolean {
  if (!host) return false
  const name = host.startsWith('[') ? host.slice(0, host.indexOf(']') + 1) : host.split(':')[0]
  return LOOPBACK_NAMES.includes(name)
}

const allowedOrigins = new Set(['null', 'file://', 'http://localhost:5173'])

/** Lets the application's own window in, whose origin is known once it is installed. */
export function allowWindowOrigin(origin: string) {
  allowedOrigins.add(origin)
}

export function isAllowedOrigin(origin: string, packaged: boolean): boolean {
  if (!origin.startsWith(EXTENSION_SCHEME)) return allowedOrigins.has(origin)
  return !packaged || ALLOWED_EXTENSION_IDS.includes(origin.slice(EXTENSION_SCHEME.length))
}

/** The path of a request below the API's base path, or null where no route can lie. */
export function apiRoutePath(path: string): string | null {
  if (path !== API_BASE_PATH && !path.startsWith(`${API_BASE_PATH}/`)) return null
  const rest = path.slice(API_BASE_PATH.length)
  return rest.endsWith('/') || rest.includes('//') ? null : rest
}

type PathRule = { method?: string; except?: string; path: RegExp }

const RENDERER_ONLY: PathRule[] = [
  { method: 'GET', path: /^\/(api|extension)-token$/ },
  { method: 'POST', path: /^\/(api|extension)-token\/regenerate$/ },
  { path: /^\/mcp\/clients(\/|$)/ },
  { path: /^\/app-lock\// },
  { path: /^\/(ai|chat-draft|chats|typed-texts|web-history|packs|backup)(\/|$)/ },
  { method: 'POST', path: /^\/workspace\/import$/ },
  { method: 'PATCH', path: /^\/(settings|profile)$/ },
  { except: 'GET', path: /^\/libraries(\/|$)/ },
  { path: /^\/libraries\/[^/]+\/(requests\/|(own-prompts|unshared)$)/ },
  { method: 'POST', path: /^\/identity\/(kit-confirmed|kit-check|kit|rejoin)$/ },
  { path: /^\/identity\/pending-kit$/ },
  { method: 'POST', path: /^\/sync\/now$/ },
  { path: /^\/notifications$/ },
  { path: /^\/notices\// },
  { method: 'POST', path: /^\/recently-deleted\/purge$/ },
  { method: 'POST', path: /^\/items\/(change|move-plan)$/ },
]

/** Routes that only the application's own window may call. */
export function isRendererOnlyRoute(method: string, routePath: string): boolean {
  return RENDERER_ONLY.some(
    (rule) =>
      (rule.method ?? method) === method && rule.except !== method && rule.path.test(routePath),
  )
}

/** POST routes that change nothing, and so stay open to read-only clients. */
export function isReadingPost(method: string, routePath: string): boolean {
  return method === 'POST' && /^\/(prompts\/[^/]+\/resolve|skills\/[^/]+\/zip)$/.test(routePath)
}
