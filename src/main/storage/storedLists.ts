/**
 * The lists that rows hold as JSON texts. A row may be damaged, or come from an older version, a
 * file or another computer: whatever isn't in form is left out.
 */

import { isPlainObject } from '../../shared/isPlainObject.ts'
import type { BlockRef, PromptSetStep } from '../../shared/items.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { textsOf } from '../../shared/json/textsOf.ts'

export function parseTags(stored: string): string[] {
  return textsOf(parseJson(stored))
}

/** Null when there is no list, or none that can be read. Older rows hold bare block ids. */
export function parseBlockRefs(stored: string | null): BlockRef[] | null {
  return parseReferences(stored, 'blockId', (blockId, entry) => ({
    blockId,
    includeName: entry.includeName === true,
    includeType: entry.includeType === true,
  }))
}

/** Null when there is no list, or none that can be read. Older rows hold bare prompt ids. */
export function parsePromptSteps(stored: string | null | undefined): PromptSetStep[] | null {
  return parseReferences(stored, 'promptId', (promptId, entry) =>
    normalizePromptSetStep({ ...entry, promptId }),
  )
}

export function parsePromptIds(stored: string | null | undefined): string[] | null {
  return parsePromptSteps(stored)?.map((step) => step.promptId) ?? null
}

/** The step with only the choices that are off: a choice left out is on. */
export function normalizePromptSetStep(step: PromptSetStep): PromptSetStep {
  return {
    promptId: step.promptId,
    ...(step.includeStep === false && { includeStep: false }),
    ...(step.includeName === false && { includeName: false }),
  }
}

function parseReferences<Reference>(
  stored: string | null | undefined,
  idKey: string,
  toReference: (id: string, entry: Record<string, unknown>) => Reference,
): Reference[] | null {
  const list = stored ? parseJson(stored) : null
  if (!Array.isArray(list)) return null
  return list.flatMap((entry: unknown) => {
    const fields = isPlainObject(entry) ? entry : {}
    const id = typeof entry === 'string' ? entry : fields[idKey]
    return typeof id === 'string' ? toReference(id, fields) : []
  })
}
