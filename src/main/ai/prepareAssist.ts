/** From what the person asks for to the request that a model gets. */
import type { AiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import { tokensBeyondLatin } from '../../shared/ai/limits.ts'
import {
  type AiProviderId,
  LOCAL_AI_PROVIDER,
  resolveDefaultAiProvider,
} from '../../shared/ai/providers.ts'
import {
  type AiAssistOptions,
  evaluationRequestOptions,
  isBlockTarget,
} from '../../shared/ai/requests/assistRequest.ts'
import {
  fitAssistRequest,
  LOCAL_TOO_LONG_MESSAGE,
} from '../../shared/ai/requests/fitAssistRequest.ts'
import { chooseOwnExamples, type OwnExample } from '../../shared/ai/requests/ownExamples.ts'
import type { AiRun } from '../../shared/ai/runs.ts'
import { isEvaluationTarget } from '../../shared/ai/targets.ts'
import { AppError } from '../../shared/errors.ts'
import { type Block, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { AiAssistBody } from '../../shared/schemas/ai.ts'
import { recentBlocksOfType } from '../library/blocks/blocks.ts'
import { itemToEvaluate } from '../library/evaluation.ts'
import { libraryOfItem } from '../library/libraryOfItem.ts'
import { getSettings } from '../storage/settings.ts'
import { assistBudgetFor, localAssistBudget } from './budgets.ts'
import { localModel } from './localModel.ts'
import { modelForProvider } from './providers/resolveProvider.ts'
import type { GenerateRequest } from './requests.ts'
import { isProviderSetUp } from './status.ts'

export type PreparedAssist = {
  request: GenerateRequest & { user: string }
  /** What the logs say of it. */
  logged: Pick<AiRun, 'provider' | 'model' | 'target' | 'itemId'>
  /** The text that is rewritten or judged. */
  sourceText: string
}

/** Refuses what can't be sent. A provider that the body names is only tried when it is sent. */
export function prepareAssist(body: AiAssistBody): PreparedAssist {
  const { target, itemId = null } = body
  const { ai, aiInstructions: set } = getSettings()
  const usable = resolveDefaultAiProvider(ai.defaultProvider, isProviderSetUp)
  if (!usable) {
    throw new AppError(
      400,
      'Set up AI assist first: download the local model, or add an API key, in Settings → AI & connected apps.',
    )
  }
  const provider = body.provider ?? usable
  const isLocal = provider === LOCAL_AI_PROVIDER
  const model = (isLocal ? undefined : body.model) ?? modelForProvider(provider, ai.models)

  const options = requestOptions(body, provider, set)
  const sourceText = options.text
  const contextTokens = isLocal ? localModel().installed()?.contextSize : undefined
  const fitted = fitAssistRequest(set, options, contextTokens)
  if (!fitted) throw new AppError(400, LOCAL_TOO_LONG_MESSAGE)

  const { system, user } = fitted
  const budget = isLocal
    ? localAssistBudget(set, target, sourceText)
    : assistBudgetFor(target, sourceText.length, tokensBeyondLatin(sourceText))
  // Accepting half a document in place of a whole one would lose the rest.
  const rejectCutOff = target === 'markdownDoc'
  return {
    request: { provider, model, system, user, rejectCutOff, littleThinking: true, ...budget },
    logged: { provider, model, target, itemId },
    sourceText,
  }
}

function requestOptions(
  body: AiAssistBody,
  provider: AiProviderId,
  set: AiInstructionSet,
): AiAssistOptions {
  const { target, itemId, itemKind = 'prompt', blockType, name, text = '', instruction } = body
  if (isEvaluationTarget(target)) {
    const item = itemToEvaluate(itemKind, itemId ?? '', target)
    return evaluationRequestOptions(target, provider, item)
  }
  const ownExamples = ownExamplesFor(set, body)
  return { target, provider, blockType, name, text, instruction, ownExamples }
}

/** Examples come from the library of the block; for an embedded one, the item is its prompt. */
function ownExamplesFor(
  set: AiInstructionSet,
  { target, blockType = '', itemId }: AiAssistBody,
): string[] {
  const type = blockType.trim()
  if (!set.ownExamples.enabled || !isBlockTarget(target) || type === '') return []
  const isEmbedded = target === 'embeddedBlock'
  const libraryId = itemId ? libraryOfItem(isEmbedded ? 'prompt' : 'block', itemId) : null
  const choice = { blockType, editingId: isEmbedded ? null : itemId, libraryId }
  const candidates: Block[] = []
  let chosen: OwnExample[] = []
  // The latest are enough, nearly always: a large library is never read whole for them.
  for (const blocks of recentBlocksOfType(type, libraryId ?? PERSONAL_LIBRARY_ID)) {
    candidates.push(...blocks)
    chosen = chooseOwnExamples(set, candidates, choice)
    if (chosen.length === set.ownExamples.count) break
  }
  return chosen.map(({ text }) => text)
}
