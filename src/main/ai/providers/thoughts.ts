/**
 * Some servers send what their model thinks as the beginning of its answer, within `<think>`. It must
 * not end up in somebody's text.
 */
import type { GenerateRequest } from '../requests.ts'

const BEGIN = '<think>'
const END = '</think>'

export class ThoughtFilter {
  #state: 'begin' | 'thinking' | 'gap' | 'answer' = 'begin'
  #held = ''

  /** Whoever writes about these tags wants them in the answer. The providers themselves keep thoughts apart. */
  constructor({ provider, ...request }: GenerateRequest) {
    const said = 'user' in request ? request.user : request.messages.map(({ content }) => content)
    const isMixed = provider === 'openai-compatible' || provider === 'local'
    if (!isMixed || said.toString().includes(BEGIN)) this.#state = 'answer'
  }

  /** Gives what of a piece is known to belong to the answer. */
  add(piece: string): string {
    if (this.#state === 'answer') return piece
    this.#held += piece
    const text = this.#held.trimStart()
    if (this.#state === 'begin') {
      if (BEGIN.startsWith(text)) return ''
      this.#state = text.startsWith(BEGIN) ? 'thinking' : 'answer'
    }
    if (this.#state === 'thinking') {
      const end = text.indexOf(END)
      if (end === -1) return ''
      this.#state = 'gap'
      this.#held = text.slice(end + END.length)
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
