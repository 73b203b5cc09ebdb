import { DEFAULT_API_PORT } from '../shared/apiAddress.ts'

export const API_PORT_ENV = 'BRINDLEWICK_API_PORT'

export function resolveApiPort(env: NodeJS.ProcessEnv = process.env): number {
  const port = Number(env[API_PORT_ENV] || Number.NaN)
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : DEFAULT_API_PORT
}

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
