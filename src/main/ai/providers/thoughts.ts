import {
  type Asked,
  mayHoldThoughts,
  THOUGHT_TAGS,
  thoughtsEnd,
} from '../../../shared/ai/thoughts.ts'
import type { GenerateRequest } from '../requests.ts'

/** Keeps thoughts out of an answer while it arrives. */
export class ThoughtFilter {
  #state: 'begin' | 'thinking' | 'gap' | 'answer' = 'begin'
  #held = ''
  #end = ''

  constructor(request: GenerateRequest) {
    if (!mayHoldThoughts(askedIn(request))) this.#state = 'answer'
  }

  /** Gives what of a piece is known to belong to the answer. */
  add(piece: string): string {
    if (this.#state === 'answer') return piece
    this.#held += piece
    const text = this.#held.trimStart()
    if (this.#state === 'begin') {
      const tag = THOUGHT_TAGS.find((tag) => text.startsWith(tag))
      if (!tag && THOUGHT_TAGS.some((tag) => tag.startsWith(text))) return ''
      this.#state = tag ? 'thinking' : 'answer'
      if (tag) this.#end = thoughtsEnd(tag)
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

export function askedIn({ provider, ...request }: GenerateRequest): Asked {
  const said = 'user' in request ? request.user : request.messages.map(({ content }) => content)
  return { provider, said: said.toString() }
}
