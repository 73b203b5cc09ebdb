/**
 * Some servers send what their model thinks as the beginning of its answer, within `<think>` or another
 * tag of its own. It must not end up in somebody's text.
 */
import type { GenerateRequest } from '../requests.ts'

const TAGS = ['<think>', '<thinking>', '<thought>', '<reasoning>', '[THINK]']

export class ThoughtFilter {
  #state: 'begin' | 'thinking' | 'gap' | 'answer' = 'begin'
  #held = ''
  #end = ''

  constructor(request: GenerateRequest) {
    if (!mayHoldThoughts(request)) this.#state = 'answer'
  }

  /** Gives what of a piece is known to belong to the answer. */
  add(piece: string): string {
    if (this.#state === 'answer') return piece
    this.#held += piece
    const text = this.#held.trimStart()
    if (this.#state === 'begin') {
      const tag = TAGS.find((tag) => text.startsWith(tag))
      if (!tag && TAGS.some((tag) => tag.startsWith(text))) return ''
      this.#state = tag ? 'thinking' : 'answer'
      if (tag) this.#end = endOf(tag)
    }
    if (this.#state === 'thinking') {
      const end = text.indexOf(this.#end)
      if (end === -1) {
        // Its end may come in pieces. What was thought before is long, and nobody needs it.
        this.#held = text.slice(-this.#end.length)
        return ''
      }
      this.#state = 'gap'
      this.#held = text.slice(end + this.#end.length)
    }
    if (this.#state === 'gap') {
      this.#held = this.#held.trimStart()
      if (this.#held !== '') this.#state = 'answer'
    }
    return this.end()
  }

  /** What was held back, for an answer that ends here. */
  end(): string {
    const rest = this.#state === 'thinking' ? '' : this.#held
    this.#held = ''
    return rest
  }
}

/**
 * Where the server has begun the thoughts itself, only their end comes: what stands before it can be told
 * apart once the answer is whole.
 */
export function afterThoughts(request: GenerateRequest, answer: string): string {
  if (!mayHoldThoughts(request)) return answer
  for (const tag of TAGS) {
    const at = answer.indexOf(endOf(tag))
    if (at === -1 || answer.slice(0, at).includes(tag)) continue
    return answer.slice(at + endOf(tag).length).trimStart()
  }
  return answer
}

/** Whoever writes about these tags wants them in the answer. The providers themselves keep thoughts apart. */
function mayHoldThoughts({ provider, ...request }: GenerateRequest): boolean {
  const isMixed = provider === 'openai-compatible' || provider === 'local'
  const said = 'user' in request ? request.user : request.messages.map(({ content }) => content)
  return isMixed && !TAGS.some((tag) => said.toString().includes(tag))
}

function endOf(tag: string): string {
  return `${tag[0]}/${tag.slice(1)}`
}
