import { health } from '../health.ts'
import { route } from '../route.ts'
import {
  getExtensionApiToken,
  getExternalApiToken,
  regenerateExtensionApiToken,
  regenerateExternalApiToken,
} from '../tokens.ts'

export const healthRoutes = [
  route('GET', '/health', {}, health),

  route('GET', '/api-token', {}, () => ({ token: getExternalApiToken() })),
  route('POST', '/api-token/regenerate', {}, () => ({ token: regenerateExternalApiToken() })),
  route('GET', '/extension-token', {}, () => ({ token: getExtensionApiToken() })),
  route('POST', '/extension-token/regenerate', {}, () => ({
    token: regenerateExtensionApiToken(),
  })),
]
