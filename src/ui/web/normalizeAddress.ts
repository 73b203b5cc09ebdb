import { isWebTabUrl, MAX_WEB_URL_LENGTH } from '../../shared/web/webTabs.ts'

type Address = { url: string; problem?: undefined } | { url?: undefined; problem: string }

const NO_ADDRESS = 'Type a web address, like example.com.'
const NOT_ON_THE_WEB = 'Only web addresses that start with http:// or https:// open here.'

/** Names in the web are written in every script. */
const LETTER = '[\\p{L}\\p{M}\\p{N}]'
const LABEL = `${LETTER}(?:[\\p{L}\\p{M}\\p{N}-]*${LETTER})?`
const HOSTS = [
  'localhost',
  `(?:${LABEL}\\.)+(?=\\p{L})${LABEL}`,
  '\\d{1,3}(?:\\.\\d{1,3}){3}',
  '\\[[0-9a-f:.]+\\]',
]
/** An address as people type it, without a scheme: a host, a port and a path. */
const BARE_HOST = new RegExp(`^(?:${HOSTS.join('|')})(?::\\d{1,5})?(?:[/?#]\\S*)?$`, 'iu')
const SCHEME = /^[a-z][a-z0-9+.-]*:/i

/** Reads what was typed as an address. Words never become a search. */
export function normalizeAddress(typed: string): Address {
  const text = typed.trim()
  if (text.length > MAX_WEB_URL_LENGTH) return { problem: 'That address is too long.' }
  if (BARE_HOST.test(text)) {
    const url = `https://${text}`
    if (isWebTabUrl(url)) return { url: new URL(url).href }
  }
  if (!SCHEME.test(text)) return { problem: NO_ADDRESS }
  return isWebTabUrl(text) ? { url: new URL(text).href } : { problem: NOT_ON_THE_WEB }
}
