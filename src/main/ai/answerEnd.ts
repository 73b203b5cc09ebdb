/** How an answer of a model can end, and what the person reads then. */
import type { FinishReason } from 'ai'
import { AI_PROVIDERS, type AiProviderId } from '../../shared/ai/providers.ts'
import { cutText } from '../../shared/cutText.ts'
import { AiProviderError } from './providers/providerError.ts'
import type { AnswerEnd, GenerateRequest, GenerateResult } from './requests.ts'

/** Their reasons are all known. Other servers have names of their own for an ordinary end. */
const KNOWN_REASONS: readonly AiProviderId[] = ['openai', 'anthropic', 'google']
const QUOTED_REFUSAL_LENGTH = 200

export function answerEnd(
  provider: AiProviderId,
  reason: FinishReason,
  rawReason: string | undefined,
): AnswerEnd {
  switch (reason) {
    case 'length':
      return 'outOfRoom'
    case 'content-filter':
      // It ended as usual, but what it says is that it won't.
      return rawReason === undefined || rawReason === 'stop' ? 'refused' : 'filtered'
    case 'error':
      return 'brokenOff'
    case 'other':
      return KNOWN_REASONS.includes(provider) ? 'brokenOff' : endNamed(rawReason)
    default:
      return 'whole'
  }
}

/** Half an answer must not pass for a whole one because its server has a word of its own for that. */
function endNamed(reason = ''): AnswerEnd {
  if (/length|max_?tokens/i.test(reason)) return 'outOfRoom'
  if (/filter|safety/i.test(reason)) return 'filtered'
  return /error|abort|cancel|insufficient|interrupt|time_?out/i.test(reason) ? 'brokenOff' : 'whole'
}

/** Refuses an answer that the request can't do with. */
export function checkAnswer(request: GenerateRequest, { text, usage, end }: GenerateResult) {
  const { provider, allowEmpty, rejectCutOff } = request
  const { label } = AI_PROVIDERS[provider]
  const fail = (message: string, refusal?: { isRefusal: true; noted: string }) => {
    throw new AiProviderError(400, message, { usage, ...refusal })
  }
  if (!allowEmpty && text.trim() === '') fail(emptySentence(label, end))
  // In a chat, a refusal is a reply like any other.
  if (end === 'refused' && 'user' in request && text.trim() !== '') {
    const words = text.trim()
    const quoted =
      cutText(words, QUOTED_REFUSAL_LENGTH) + (words.length > QUOTED_REFUSAL_LENGTH ? '…' : '')
    const noted = `${label} declined this text.`
    fail(`${label} declined this text: “${quoted}” ${CHANGE_OR_CHOOSE}`, { isRefusal: true, noted })
  }
  if (!rejectCutOff || end === 'whole') return
  fail(
    end === 'outOfRoom'
      ? `${label} ran out of room before it finished the document, so nothing was changed. Try again with a shorter document.`
      : `${label} stopped before it finished the document, so nothing was changed. Its filter may object to something in the text.`,
  )
}

const CHANGE_OR_CHOOSE = 'Change what it may object to, or choose another model.'

function emptySentence(label: string, end: AnswerEnd): string {
  switch (end) {
    case 'outOfRoom':
      return `${label} ran out of room before its first word, perhaps by thinking. Try a shorter text, or choose a model that thinks less.`
    case 'filtered':
    case 'refused':
      return `${label} declined to answer this text. ${CHANGE_OR_CHOOSE}`
    case 'whole':
    case 'brokenOff':
      return `${label} returned an empty response. Try again.`
  }
}

/** To carry on would end the same. */
const CUT_CALL_NOTE =
  'My reply ran out of room while I was writing to your library, so that was not saved. Ask for a shorter text, or for less at once.'

/** The last words of a chat's reply that isn't whole, or still meant to do something. */
export function endingNote(
  provider: AiProviderId,
  end: AnswerEnd,
  {
    hasTools,
    endsWithCalls,
    isCallCut,
  }: { hasTools: boolean; endsWithCalls: boolean; isCallCut: boolean },
): string | null {
  const { label } = AI_PROVIDERS[provider]
  switch (end) {
    case 'outOfRoom':
      if (isCallCut) return CUT_CALL_NOTE
      return hasTools
        ? 'My reply ran out of room before I finished, so some of what I described was not done. Say "continue" and I will carry on.'
        : 'My reply ran out of room before I finished. Say "continue" and I will carry on.'
    case 'filtered':
      return `The filter of ${label} stopped this reply. Ask in other words, or choose another model.`
    case 'brokenOff':
      return `${label} stopped this reply before its end. Say "continue", or ask in other words.`
    case 'whole':
    case 'refused':
      return endsWithCalls
        ? 'I stopped before the work was done, because one reply can only take so many steps. Say "continue" and I will carry on.'
        : null
  }
}
