import { isPlainObject } from '../../isPlainObject.ts'
import { sameValue } from '../../saves/sameValue.ts'
import { argumentsOf } from '../words/arguments.ts'
import { type ApiRequest, isEmpty } from './tool.ts'

type Fields = Readonly<Record<string, unknown>>

/** What a version keeps of a text, or of what it is made. */
const TEXTS = ['content', 'value', 'choices', 'staticText', 'blockRefs', 'skill', 'files']

/** What a prompt says, in whichever form it is sent: one takes the place of another. */
const OF_PROMPT = ['staticText', 'blockRefs', 'code', 'skillMd']

/**
 * Whether a change puts another text in the place of one that a person has written. An AI app that was started
 * again goes on with texts that it had before, and nobody knows which: those of AI apps it may change, and a
 * person's it has to read first. `path`: of the item that is changed.
 */
export async function replacesPersonsText(
  path: string,
  sent: Fields,
  request: ApiRequest,
): Promise<boolean> {
  const texts = [...TEXTS, ...OF_PROMPT].filter((field) => sent[field] !== undefined)
  if (texts.length === 0) return false
  const versions = await versionsOf(path, request)
  const [now = {}] = versions
  const isReplaced = (field: string) => {
    const places = OF_PROMPT.includes(field) ? OF_PROMPT : [field]
    return !isSame(sent[field], now[field]) && places.some((place) => !isEmpty(now[place]))
  }
  if (!texts.some(isReplaced)) return false
  // Whoever has changed only its name or tags since has made a version of the same text.
  const written = versions.find((version, at) => {
    const before = versions[at + 1]
    return !before || !TEXTS.every((field) => isSame(version[field], before[field]))
  })
  return written?.viaAiApp !== true
}

/** The newest first. Comments and variables have only the present one. */
async function versionsOf(path: string, request: ApiRequest): Promise<Fields[]> {
  const [, kind, id] = /^\/([a-z]+)\/([^/]+)/.exec(path) ?? []
  if (kind === 'notes' || kind === 'variables') {
    const item = argumentsOf(await request(path))
    return [{ ...item, viaAiApp: item.updatedViaAiApp }]
  }
  const versions = await request(`/${kind === 'blocks' ? kind : 'prompts'}/${id}/versions`)
  return Array.isArray(versions) ? versions.filter(isPlainObject) : []
}

function isSame(one: unknown, other: unknown): boolean {
  return sameValue(one, other) || (isEmpty(one) && isEmpty(other))
}
