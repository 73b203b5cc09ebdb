/** Where the local API answers, unless the person chose another port. */
export const DEFAULT_API_PORT = 31820
export const API_BASE_PATH = '/api/v1'
