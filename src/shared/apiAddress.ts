/** Where the local API answers, unless the person chose another port. */
export const DEFAULT_API_PORT = 31820
export const API_BASE_PATH = '/api/v1'
/** Has a back end whose start has failed try once more; any other doesn't know it. */
export const START_AGAIN_PATH = '/start'

/** In the data folder: what an AI app has to show. */
export const API_TOKEN_FILE = 'api-token.txt'

export const API_PORT_ENV = 'BRINDLEWICK_API_PORT'

export function resolveApiPort(env: Record<string, string | undefined>): number {
  const port = Number(env[API_PORT_ENV] || Number.NaN)
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : DEFAULT_API_PORT
}
