import {
  type EntityType,
  FIRST_ITEMS_BY,
  type FirstItemsOrder,
  PERSONAL_LIBRARY_ID,
} from '../../shared/items.ts'
import { MAX_READ_AT_ONCE } from '../../shared/libraries.ts'
import { type ItemKind, libraryOfItem } from '../library/libraryOfItem.ts'
import { isLibraryVisible, LIBRARY_MESSAGES, visibleScope } from '../storage/libraries.ts'
import { currentClient } from '../storage/requestContext.ts'
import { HttpError } from './errors.ts'
import type { Call } from './route.ts'

type Asked = Pick<Call<unknown>, 'query'>

/** Ends a handler's search: `find(id) ?? notFound('Block not found')`. */
export function notFound(message: string): never {
  throw new HttpError(404, message)
}

/** The library that the query names, or null when it names none. */
export function requestedLibrary({ query }: Asked): string | null {
  const { libraryId } = query
  if (libraryId === undefined) return null
  if (typeof libraryId !== 'string' || libraryId.trim() === '') {
    throw new HttpError(400, 'libraryId: must be a library id')
  }
  return isLibraryVisible(libraryId) ? libraryId : notFound(LIBRARY_MESSAGES.libraryNotFound)
}

export function assertVisible(libraryId: string) {
  if (!isLibraryVisible(libraryId)) notFound(LIBRARY_MESSAGES.libraryNotFound)
}

/** The libraries that a list covers: the requested one, else all that the caller may see. */
export function listScope(call: Asked): string[] {
  const libraryId = requestedLibrary(call)
  return libraryId === null ? visibleScope() : [libraryId]
}

/** The cursor of an earlier read of the same list, or null for the whole list. */
export function sinceParam({ query }: Asked): string | null {
  const { since } = query
  if (since === undefined) return null
  if (typeof since === 'string' && since.length <= 200) return since
  throw new HttpError(400, 'since: must be the cursor an earlier read returned')
}

/** The window's cursor for the news of a list, which nobody else gets; empty for the whole list. */
export function newsParam({ query: { news } }: Asked): string | null {
  return typeof news === 'string' && currentClient() === 'renderer' ? news : null
}

/** The ids by which the window or a tool asks for items, whatever their state; null when it asks for a list. */
export function idsParam({ query: { ids } }: Asked): string[] | null {
  if (ids === undefined || currentClient() === 'extension') return null
  const wanted = [ids].flat().map(String)
  if (wanted.length > MAX_READ_AT_ONCE) {
    throw new HttpError(400, `ids: up to ${MAX_READ_AT_ONCE} at once`)
  }
  return wanted
}

/** By which order the window asks for the beginning of a list; null when it asks for all. */
export function firstParam({ query }: Asked, kind: EntityType): FirstItemsOrder | null {
  if (query.first === undefined || currentClient() !== 'renderer') return null
  const count = Number(query.first)
  const columns = FIRST_ITEMS_BY[kind]
  const by = columns.find((column) => column === query.by)
  if (by && Number.isInteger(count) && count > 0 && count <= MAX_READ_AT_ONCE) {
    return { by, descending: query.descending === 'true', count }
  }
  throw new HttpError(400, `first: up to ${MAX_READ_AT_ONCE}, by ${columns.join(' or ')}`)
}

/** Where a new item goes: the requested library, else its folder's, else the personal one. */
export function targetLibrary(call: Asked & { body: unknown }): string {
  const requested = requestedLibrary(call)
  if (requested !== null) return requested
  const { folderId, parentId } = call.body as { folderId?: unknown; parentId?: unknown }
  const folder = typeof folderId === 'string' ? folderId : parentId
  if (typeof folder !== 'string' || folder === '') return PERSONAL_LIBRARY_ID
  return libraryOf('folder', folder) ?? PERSONAL_LIBRARY_ID
}

/** The library that holds an item, or null when the caller may not see it. */
export function libraryOf(kind: ItemKind, id: string): string | null {
  const libraryId = libraryOfItem(kind, id)
  return libraryId !== null && isLibraryVisible(libraryId) ? libraryId : null
}

export function requireLibraryOf(kind: ItemKind, id: string, message: string): string {
  return libraryOf(kind, id) ?? notFound(message)
}

export const NOT_FOUND: Record<EntityType, string> = {
  block: 'Block not found',
  prompt: 'Prompt not found',
}

export function isEntityType(word: string): word is EntityType {
  return word === 'block' || word === 'prompt'
}
