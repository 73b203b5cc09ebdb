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
    for (;;) {
      if (this.#state === 'thinking') {
        const end = this.#held.indexOf(this.#end)
        if (end === -1) {
          // Its end may come in pieces. What was thought before is long, and nobody needs it.
          this.#held = this.#held.slice(-this.#end.length)
          return ''
        }
        this.#held = this.#held.slice(end + this.#end.length)
        this.#state = 'gap'
      }
      const text = this.#held.trimStart()
      if (this.#state === 'gap') this.#held = text
      const tag = THOUGHT_TAGS.find((tag) => text.startsWith(tag))
      if (!tag) {
        if (THOUGHT_TAGS.some((tag) => tag.startsWith(text))) return ''
        this.#state = 'answer'
        return this.end()
      }
      this.#state = 'thinking'
      this.#end = thoughtsEnd(tag)
    }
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
