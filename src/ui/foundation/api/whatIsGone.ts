import { ApiError } from './request.ts'

const GONE: readonly [RegExp, string][] = [
  [/^Block not found$/, 'block'],
  [/^Prompt not found$/, 'prompt'],
  [/^Variable not found$/, 'variable'],
  [/^Note not found$/, 'comment'],
  [/^(Folder|Parent folder) not found/, 'folder'],
]

/** Names what a request failed for, since it is deleted or was never here. */
export function whatIsGone(error: unknown): string | undefined {
  if (!(error instanceof ApiError)) return undefined
  return GONE.find(([message]) => message.test(error.message))?.[1]
}

/** The item itself, and not only the folder for it. */
export function isItemGone(error: unknown): boolean {
  const gone = whatIsGone(error)
  return gone !== undefined && gone !== 'folder'
}
