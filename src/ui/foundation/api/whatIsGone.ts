import { ApiError } from './request.ts'

export interface Gone {
  word: string
  fate: string
  /** It held the item, or was to hold it. */
  isPlace?: true
}

const DELETED = 'was deleted meanwhile'
const GONE: readonly [RegExp, Gone][] = [
  [/^Block not found$/, { word: 'block', fate: DELETED }],
  [/^Prompt not found$/, { word: 'prompt', fate: DELETED }],
  [/^Variable not found$/, { word: 'variable', fate: DELETED }],
  [/^Note not found$/, { word: 'comment', fate: DELETED }],
  [/^(Folder|Parent folder) not found/, { word: 'folder', fate: DELETED, isPlace: true }],
  [/^Library not found$/, { word: 'library', fate: 'isn’t here any more', isPlace: true }],
]

/** What a request failed for, since it is deleted or was never here. */
export function whatIsGone(error: unknown): Gone | undefined {
  if (!(error instanceof ApiError)) return undefined
  return GONE.find(([message]) => message.test(error.message))?.[1]
}

/** The item itself, and not only the place for it. */
export function isItemGone(error: unknown): boolean {
  const gone = whatIsGone(error)
  return gone !== undefined && !gone.isPlace
}
