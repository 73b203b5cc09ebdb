import type { AssistStreamEvent } from '../../../shared/ai/assistEvents.ts'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import type { AiAssistBody, AiKeyInput } from '../../../shared/schemas/ai.ts'
import { ask } from './ask.ts'
import { type StreamOptions, streamEvents } from './request.ts'

export const ai = {
  /** With models it takes longer: it looks at this computer and asks for the models on offer. */
  status: ({ models = false } = {}) => ask('GET /ai/status', { models: models ? 1 : null }),
  saveKey: (provider: AiProviderId, input: AiKeyInput) =>
    ask('PUT /ai/keys/:provider', { provider }, input),
  /** Also forgets the address of a server of the person's own. */
  removeKey: (provider: AiProviderId) => ask('DELETE /ai/keys/:provider', { provider }),
  test: (provider: AiProviderId, model?: string) =>
    ask('POST /ai/test/:provider', { provider }, { model }),

  assist: (input: AiAssistBody) => ask('POST /ai/assist', {}, input),
  assistStream: (input: AiAssistBody, options: StreamOptions<AssistStreamEvent>) =>
    streamEvents('/ai/assist', { ...input, stream: true }, options),
  setRunOutcome: (id: string, outcome: 'accepted' | 'discarded') =>
    ask('POST /ai/runs/:id/outcome', { id }, { outcome }),
  activity: (range: { since?: string; recentLimit?: number } = {}) =>
    ask('GET /ai/activity', range),
  clearActivity: () => ask('DELETE /ai/runs'),
}
