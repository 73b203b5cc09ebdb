import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import { cutText } from '../../shared/cutText.ts'
import type { AiTestResult } from '../../shared/schemas/ai.ts'
import { getSettings } from '../storage/settings.ts'
import { generate } from './generate.ts'
import { modelForProvider } from './providers/resolveProvider.ts'

/** Enough for a model that thinks before it answers. */
const TEST_MAX_TOKENS = 256
const SHOWN_REPLY_LENGTH = 200

/** Sends one short request. Any answer proves the key, a blank one too. */
export async function testConnection(
  provider: AiProviderId,
  wantedModel: string | undefined,
  signal: AbortSignal,
): Promise<AiTestResult> {
  const given = provider === LOCAL_AI_PROVIDER ? undefined : wantedModel
  const model = given ?? modelForProvider(provider, getSettings().ai.models)
  const { text } = await generate({
    provider,
    model,
    system: 'This is a connection test. Reply with the single word OK.',
    user: 'Reply with OK.',
    maxTokens: TEST_MAX_TOKENS,
    littleThinking: true,
    allowEmpty: true,
    signal,
  })
  return { ok: true, model, reply: cutText(text.trim(), SHOWN_REPLY_LENGTH) }
}
