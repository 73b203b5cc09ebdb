import { AI_PROVIDERS, type AiProviderId } from '../../shared/ai/providers.ts'

/** Why only part of an answer came: the person stopped it, or something else did. */
export type PartialAnswer = 'stopped' | 'room' | 'filter' | 'failed'

/** The beginning of a sentence. */
export function whyPartial(partial: PartialAnswer, provider: AiProviderId): string {
  const { label } = AI_PROVIDERS[provider]
  switch (partial) {
    case 'stopped':
      return 'You stopped this early'
    case 'room':
      return `${label} ran out of room for its answer`
    case 'filter':
      return `The filter of ${label} stopped the answer`
    case 'failed':
      return 'The answer broke off'
  }
}

export function whatHelps(partial: PartialAnswer): string {
  switch (partial) {
    case 'stopped':
      return ''
    case 'room':
      return 'A shorter text may fit.'
    case 'filter':
      return 'It may object to something in the text.'
    case 'failed':
      return 'Try again for the rest.'
  }
}
