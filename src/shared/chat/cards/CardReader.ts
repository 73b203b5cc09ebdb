import { isPlainObject } from '../../isPlainObject.ts'
import type { ListedPrompt } from '../../items.ts'
import { writtenText } from '../../markdown/writtenText.ts'
import { isSafeId, pathSegment } from '../../schemas/ids.ts'
import { counted } from '../../text/counted.ts'
import { readsTheSame } from '../../text/readingKey.ts'
import { usersOf } from '../../usersOf.ts'
import type { ApprovalChange } from '../chats.ts'
import { type ApiRequest, itemPath } from '../tools/tool.ts'
import { argumentsOf } from '../words/arguments.ts'
import { cannotBeShown, quoted } from './names.ts'

export type Fields = Readonly<Record<string, unknown>>

const MAX_USERS_NAMED = 5
const MAX_FOLDERS_NAMED = 20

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
  readonly #shown: Map<string, Promise<string | null>>

  /** `shown`: from an earlier look, as the person has read it. */
  constructor(request: ApiRequest, shown = new Map<string, Promise<string | null>>()) {
    this.#request = request
    this.#shown = shown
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
    return this.#asShown(id, () => this.#readTwin(kind, id, item))
  }

  /** The folder of such an item, as in "Wedding / Mails"; folders may be copies, too. */
  async folderOfTwin(kind: string, { id, folderId }: Fields): Promise<string | null> {
    if ((kind !== 'block' && kind !== 'prompt') || typeof id !== 'string') return null
    return this.#asShown(`folder of ${id}`, async () => {
      if (!folderId || !(await this.#hasNamesakes(kind, id))) return null
      const names: unknown[] = []
      let folder = await this.item('folder', folderId)
      // In a damaged library, two may be each other's parent.
      while (folder && names.length < MAX_FOLDERS_NAMED) {
        names.unshift(folder.name)
        folder = await this.item('folder', folder.parentId)
      }
      return names.join(' / ') || null
    })
  }

  /** Whether another library has a variable of that name, too. */
  async hasTwinVariable({ id, name }: Fields): Promise<boolean> {
    const twin = await this.#asShown(`twin of ${id}`, async () => {
      const others = (await this.list('/variables')).filter((other) => other.id !== id)
      return others.some((other) => readsTheSame(`${other.name}`, `${name}`)) ? 'yes' : null
    })
    return twin !== null
  }

  /** Who stays, archived or not, and is built with any of these blocks, or runs or carries any of these prompts. */
  async usersOf(ids: readonly string[]): Promise<ApprovalChange | null> {
    const users = await this.#asShown(`users of ${ids}`, async () => {
      // A chat's plain list doesn't say what a prompt is made of.
      const lists = [false, true].map((archived) => this.list(`/prompts?archived=${archived}`))
      const prompts = (await Promise.all(lists)).flat() as unknown as ListedPrompt[]
      const names = usersOf(ids, prompts).map(({ name }) => name)
      return countedNames(names, 'prompt')
    })
    return usedBy(users)
  }

  /** Which blocks, prompts and documents a variable stands in. */
  async usersOfVariable({ id, usedBy: uses }: Fields): Promise<ApprovalChange | null> {
    const names = Array.isArray(uses) ? uses.map(({ name }) => String(name)) : []
    return usedBy(await this.#asShown(`users of ${id}`, async () => countedNames(names, 'text')))
  }

  #asShown(what: string, read: () => Promise<string | null>): Promise<string | null> {
    const text = this.#shown.get(what) ?? read()
    this.#shown.set(what, text)
    return text
  }

  async #readTwin(
    kind: 'block' | 'prompt',
    id: string,
    { content, staticText, kind: promptKind }: Fields,
  ): Promise<string | null> {
    if (!(await this.#hasNamesakes(kind, id))) return null
    const resolved = () => this.read(`${itemPath(kind, id)}/resolve`)
    const text = content ?? staticText ?? argumentsOf(await resolved()).text
    if (typeof text !== 'string') return null
    return kind === 'block' || promptKind === 'prompt' ? writtenText(text) : text
  }

  async #hasNamesakes(kind: 'block' | 'prompt', id: string): Promise<boolean> {
    return (await this.list(`${itemPath(kind, id)}/namesakes`)).length > 0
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

function countedNames(names: readonly string[], word: string): string | null {
  const more = names.length - MAX_USERS_NAMED
  const named = names.slice(0, MAX_USERS_NAMED).map(quoted).join(', ')
  const all = `${counted(names.length, word)}: ${named}${more > 0 ? ` and ${more} more` : ''}`
  return names.length > 0 ? all : null
}

function usedBy(users: string | null): ApprovalChange | null {
  return users === null ? null : { label: 'Used by', before: users, after: users }
}
