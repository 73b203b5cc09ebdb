/**
 * Some servers send what their model thinks as the beginning of its answer, within `<think>` or another
 * tag of its own. It must not end up in somebody's text.
 */
import type { AiProviderId } from './providers.ts'

export const THOUGHT_TAGS = ['<think>', '<thinking>', '<thought>', '<reasoning>', '[THINK]']

/** What was asked, and whom. */
export type Asked = { provider: AiProviderId; said: string }

/** Whoever writes about these tags wants them in the answer. The providers themselves keep thoughts apart. */
export function mayHoldThoughts({ provider, said }: Asked): boolean {
  const isMixed = provider === 'openai-compatible' || provider === 'local'
  const isAbout = (tag: string) => said.includes(tag) || said.includes(thoughtsEnd(tag))
  return isMixed && !THOUGHT_TAGS.some(isAbout)
}

/**
 * Where the server has begun the thoughts itself, only their end comes: what stands before it can be told
 * apart once the answer is there.
 */
export function afterThoughts(answer: string, asked: Asked): string {
  if (!mayHoldThoughts(asked)) return answer
  for (const tag of THOUGHT_TAGS) {
    const at = answer.indexOf(thoughtsEnd(tag))
    if (at === -1 || answer.slice(0, at).includes(tag)) continue
    const rest = answer.slice(at + thoughtsEnd(tag).length).trimStart()
    return rest.startsWith(tag) ? afterThoughts(rest.slice(tag.length), asked) : rest
  }
  return answer
}

export function thoughtsEnd(tag: string): string {
  return `${tag[0]}/${tag.slice(1)}`
}
