import { DEFAULT_API_PORT } from '../shared/apiAddress.ts'

let port = DEFAULT_API_PORT

/**
 * Where programs on this computer reach the API. A request doesn't tell: the window's
 * come in by a port of their own, over TLS.
 */
export function apiPort(): number {
  return port
}

export function noteApiPort(listening: number) {
  port = listening
}
