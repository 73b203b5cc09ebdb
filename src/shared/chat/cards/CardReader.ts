import { isPlainObject } from '../../isPlainObject.ts'
import { writtenText } from '../../markdown/writtenText.ts'
import { isSafeId, pathSegment } from '../../schemas/ids.ts'
import { type ApiRequest, itemPath } from '../tools/tool.ts'
import { argumentsOf } from '../words/arguments.ts'
import { cannotBeShown } from './names.ts'

export type Fields = Readonly<Record<string, unknown>>

/** Where the items of each kind are read: one by one, or in the list of all. */
const PATHS: Readonly<Record<string, { one: string } | { all: string }>> = {
  block: { one: '/blocks' },
  prompt: { one: '/prompts' },
  note: { one: '/notes' },
  'expected output': { one: '/expected-outputs' },
  folder: { all: '/folders' },
  variable: { all: '/variables' },
  library: { all: '/libraries' },
}

/**
 * Reads for one card what the change touches. It reads as an AI app does, so a card never shows
 * more than the model may know; what can't be read is null.
 */
export class CardReader {
  readonly #request: ApiRequest
  readonly #answers = new Map<string, Promise<unknown>>()
  readonly #twinTexts: Map<string, Promise<string | null>>

  /** `twinTexts`: from an earlier look, as the person has read them. */
  constructor(request: ApiRequest, twinTexts = new Map<string, Promise<string | null>>()) {
    this.#request = request
    this.#twinTexts = twinTexts
  }

  /** What a call changes, or where it puts something: nobody is asked about what they can't be shown. */
  async needed(kind: string, id: unknown): Promise<Fields> {
    return (await this.item(kind, id)) ?? cannotBeShown(kind)
  }

  async item(kind: string, id: unknown): Promise<Fields | null> {
    if (typeof id !== 'string' || !isSafeId(id)) return null
    const path = PATHS[kind]
    if (!path) return null
    if ('all' in path) return (await this.list(path.all)).find((entry) => entry.id === id) ?? null
    const item = await this.read(`${path.one}/${pathSegment(id)}`)
    return isPlainObject(item) ? item : null
  }

  /**
   * The text of an item whose name doesn't say which it is, since another one of its kind has the same;
   * null for all others.
   */
  async textOfTwin(kind: string, item: Fields): Promise<string | null> {
    const { id } = item
    if ((kind !== 'block' && kind !== 'prompt') || typeof id !== 'string') return null
    const text = this.#twinTexts.get(id) ?? this.#readTwin(kind, id, item)
    this.#twinTexts.set(id, text)
    return text
  }

  async #readTwin(
    kind: 'block' | 'prompt',
    id: string,
    { content, staticText, kind: promptKind }: Fields,
  ): Promise<string | null> {
    const path = itemPath(kind, id)
    if ((await this.list(`${path}/namesakes`)).length === 0) return null
    const text = content ?? staticText ?? argumentsOf(await this.read(`${path}/resolve`)).text
    if (typeof text !== 'string') return null
    return kind === 'block' || promptKind === 'prompt' ? writtenText(text) : text
  }

  async list(path: string): Promise<Fields[]> {
    const entries = await this.read(path)
    return Array.isArray(entries) ? entries.filter(isPlainObject) : []
  }

  read(path: string): Promise<unknown> {
    const answer = this.#answers.get(path) ?? this.#request(path).catch(() => null)
    this.#answers.set(path, answer)
    return answer
  }
}
