import type { AssistStreamEvent } from '../../../shared/ai/assistEvents.ts'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import type { AiAssistBody, AiKeyInput } from '../../../shared/schemas/ai.ts'
import { setRunOutcome } from './aiRuns.ts'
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

  /** The model that runs on this computer; without a name the default one. */
  local: {
    info: (name?: string) => ask('GET /ai/local/manifest', { name }),
    hardware: () => ask('GET /ai/local/hardware'),
    acceptLicence: (name?: string) => ask('POST /ai/local/licence/accept', {}, { name }),
    download: (name?: string) => ask('POST /ai/local/download', {}, { name }),
    /** What has arrived stays, to go on from. */
    cancelDownload: () => ask('POST /ai/local/download/cancel'),
    remove: () => ask('DELETE /ai/local/model'),
  },

  assist: (input: AiAssistBody) => ask('POST /ai/assist', {}, input),
  assistStream: (input: AiAssistBody, options: StreamOptions<AssistStreamEvent>) =>
    streamEvents('/ai/assist', { ...input, stream: true }, options),
  setRunOutcome,
  activity: (range: { since?: string; recentLimit?: number } = {}) =>
    ask('GET /ai/activity', range),
  clearActivity: () => ask('DELETE /ai/runs'),
}
