import type { LocalModelStatus } from './localModel.ts'
import type { AiProviderId } from './providers.ts'

/** What is set up for AI; the keys themselves never leave the back end. */
export type AiStatus = {
  providers: Record<AiProviderId, AiProviderStatus>
  /** As saved, whether or not that provider is set up. */
  defaultProvider: AiProviderId
  local: LocalModelStatus
}

export type AiProviderStatus = {
  configured: boolean
  model: string
  models: string[]
  /** Of an OpenAI-compatible server. */
  baseUrl?: string
  /** The last characters of the saved key. */
  keyHint?: string
}
