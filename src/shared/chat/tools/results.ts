/**
 * What chat's models get of the tools' answers. The answers are written for agents with a
 * large context; lists are narrowed for every model, and all else for the local one.
 */
import { cutText } from '../../cutText.ts'
import { isPlainObject } from '../../isPlainObject.ts'
import { parseJson } from '../../json/parseJson.ts'

const LOCAL_TOOL_RESULT_CHARS = 6000
const CUT_NOTE =
  '[Cut short: the result was too long. Search with more specific words, or ask for one item by its id.]'

export const CHANGED_SINCE_ASKED =
  'This has changed since the card was shown, so nothing was done.\nRead it again. If it is still right, call the tool again: the person is asked about it as it is.'

export const READ_IN_PART =
  'You have read only a part of this text, and the rest would be lost, so nothing was changed. Tell the person that this text is too long for you to change.'

const LIST_FIELDS: Readonly<Record<string, readonly string[]>> = {
  '/blocks': ['id', 'libraryId', 'name', 'type', 'folderId', 'tags'],
  '/prompts': ['id', 'libraryId', 'name', 'kind', 'category', 'format', 'folderId', 'tags'],
}

/** In place of a result, for a change that the person didn't allow. */
export const DECLINED_TOOL_RESULT =
  'The person did not allow this change, so nothing was changed. Do not try it again. Carry on without it, and tell them it was not done.'

/** Leaves only what a chat needs of the whole library's lists. */
export function trimChatList(path: string, answer: unknown): unknown {
  const fields = LIST_FIELDS[path]
  if (!fields || !Array.isArray(answer)) return answer
  return answer.map((entry: unknown) => {
    if (!isPlainObject(entry)) return entry
    const kept = fields.filter((field) => Object.hasOwn(entry, field))
    return Object.fromEntries(kept.map((field) => [field, entry[field]]))
  })
}

export function localToolResult(toolName: string, input: unknown, text: string): string {
  const result = compactToolResult(text)
  const query = toolName === 'search' && isPlainObject(input) ? input.query : null
  if (typeof query !== 'string' || query.trim() === '') return result
  const found = parseJson(text)
  if (!isPlainObject(found) || found.total !== 0) return result
  return `${result}\n[Nothing matched "${query.trim()}". To list everything, search again with no query; for every prompt, with only entityType ["prompt"].]`
}

function compactToolResult(text: string): string {
  const value = parseJson(text)
  const compact = value === undefined ? text : JSON.stringify(value)
  if (compact.length <= LOCAL_TOOL_RESULT_CHARS) return compact
  return `${cutText(compact, LOCAL_TOOL_RESULT_CHARS)}\n${CUT_NOTE}`
}
