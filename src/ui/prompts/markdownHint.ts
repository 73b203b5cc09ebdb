import type { Prompt } from '../../shared/items.ts'
import { PROMPT_KIND_LABELS } from '../../shared/text/categories.ts'

export const MARKDOWN_EMPTY_HINT =
  "You haven't written a document yet. Choose New, then Document, on the Prompts screen."

interface ListSearch {
  query: string
  /** What the filter of the column "Kind" lets through; undefined: everything. */
  kinds: ReadonlySet<string> | undefined
}

/** Whether somebody looks for documents in a library that has none. */
export function showMarkdownEmptyHint(
  prompts: readonly Pick<Prompt, 'format'>[],
  { query, kinds }: ListSearch,
): boolean {
  const wanted = query.trim().toLowerCase()
  const seeksDocuments =
    kinds?.has(PROMPT_KIND_LABELS.markdown) || wanted === 'document' || wanted === 'markdown'
  return seeksDocuments && prompts.every(({ format }) => format !== 'markdown')
}
