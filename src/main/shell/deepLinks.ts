/** Addresses of ours that open an item: `brindlewick://prompt/<id>` and `brindlewick://block/<id>`. */

import type { DeepLinkTarget } from '../../bridge/types.ts'

export const DEEP_LINK_PROTOCOL = 'brindlewick'

export function parseDeepLink(rawUrl: string): DeepLinkTarget | null {
  const url = URL.parse(rawUrl)
  if (url?.protocol !== `${DEEP_LINK_PROTOCOL}:`) return null
  const id = decode(url.pathname.replace(/^\//, ''))
  const kind = url.host
  return id && (kind === 'prompt' || kind === 'block') ? { kind, id } : null
}

export function findDeepLinkArg(argv: readonly string[]): string | null {
  return argv.find((arg) => arg.startsWith(`${DEEP_LINK_PROTOCOL}://`)) ?? null
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}
