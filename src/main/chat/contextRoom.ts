/**
 * How much a model can read at once, as its server has told. Tokens are only estimated here, and a
 * server that refuses a request knows better. It is believed until Brindlewick ends.
 */
import { AI_PROVIDERS, type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import { getAiBaseUrl } from '../ai/providers/keys.ts'
import type { TooLong } from '../ai/providers/tooLong.ts'

type Asked = { chatId: string; provider: AiProviderId; model: string }

const roomOfModel = new Map<string, number>()
/** How many of the server's tokens an estimated one takes: that depends on the chat's language. */
const costInChat = new Map<string, number>()

/** An estimate that is wrong by more than this has another reason. */
const HIGHEST_COST = 4
const SAFETY = 1.05
const COST_WITHOUT_FIGURES = 1.5

/** In estimated tokens. Null: nothing was told, and `known` holds. */
export function toldContextTokens(asked: Asked, known: number): number | null {
  const room = roomOfModel.get(modelKey(asked))
  const cost = costInChat.get(costKey(asked))
  if (room === undefined && cost === undefined) return null
  return Math.floor(Math.min(room ?? known, known) / (cost ?? 1))
}

/** `estimated`: what was thought to be sent. */
export function believeTooLong(asked: Asked, estimated: number, told: TooLong) {
  // That of the local model is known.
  if (told.room !== null && asked.provider !== LOCAL_AI_PROVIDER)
    roomOfModel.set(modelKey(asked), told.room)
  const before = costInChat.get(costKey(asked)) ?? 1
  const isEstimateToBlame = told.room === null || estimated < told.room
  if (!isEstimateToBlame) return
  const cost = told.asked
    ? (told.asked / Math.max(1, estimated)) * SAFETY
    : before * COST_WITHOUT_FIGURES
  costInChat.set(costKey(asked), Math.min(HIGHEST_COST, Math.max(before, cost)))
}

function modelKey({ provider, model }: Asked): string {
  const server = AI_PROVIDERS[provider].requiresBaseUrl ? getAiBaseUrl() : provider
  return `${server} ${model}`
}

const costKey = (asked: Asked) => `${asked.chatId} ${modelKey(asked)}`
