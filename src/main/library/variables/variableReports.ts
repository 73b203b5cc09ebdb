/** Where variables are used, and which names no variable answers. */

import type { EntityType } from '../../../shared/items.ts'
import type { ListedVariable } from '../../../shared/schemas/variables.ts'
import {
  computeUnresolvedVariables,
  computeVariableUsage,
  type UnresolvedNews,
  type UnresolvedVariables,
} from '../../../shared/text/variableUsage.ts'
import { scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { changedIds, startNewsRead } from '../../storage/listCursor.ts'
import { promptsComposedFrom } from '../blocks/usedBy.ts'
import { usageInput, usageInputOf } from './usageInput.ts'

/** By name; the uses are those in all libraries that the request may see. */
export function getVariablesWithUsedBy(libraryIds: readonly string[]): ListedVariable[] {
  if (!hasVariables(libraryIds)) return []
  const input = usageInput(visibleScope())
  const uses = computeVariableUsage(input)
  return input.variables
    .filter(({ libraryId }) => libraryIds.includes(libraryId))
    .map((variable) => ({ ...variable, usedBy: uses.get(variable.id) ?? [] }))
}

export function getVariableWithUsedBy(id: string, libraryId: string): ListedVariable | null {
  return getVariablesWithUsedBy([libraryId]).find((variable) => variable.id === id) ?? null
}

export function getUnresolvedVariables(
  libraryIds: readonly string[] = visibleScope(),
): UnresolvedVariables {
  return computeUnresolvedVariables(usageInput(libraryIds))
}

/**
 * The names in one item that neither a text nor the person will fill: a variable without a value fills
 * nothing.
 */
export function unfilledVariables(kind: EntityType, id: string): string[] {
  const input = kind === 'block' ? usageInputOf([id], []) : usageInputOf([], [id])
  const variables = input.variables.filter(({ runtime, value }) => runtime || value !== '')
  return computeUnresolvedVariables({ ...input, variables })[`${kind}s`][id] ?? []
}

/**
 * What may have changed in the report since the window's cursor. Null when all of it may have, or
 * more than `most` items.
 */
export function unresolvedNews(cursor: string, most: number): UnresolvedNews | null {
  const db = getDb()
  const read = startNewsRead(db, 'unresolved-variables', cursor)
  const { after } = read
  if (after === null || changedIds(db, after, ['variable']).length > 0) return null
  const nothing = { cursor: read.cursor, full: false, blocks: {}, prompts: {} }
  if (changedIds(db, after, ['vars']).length === 0) return nothing

  const blocks = changedIds(db, after, ['block'])
  const prompts = changedIds(db, after, ['prompt'])
  if (blocks.length + prompts.length > most) return null
  const affected = [...new Set([...prompts, ...promptsComposedFrom(db, blocks)])]
  if (affected.length > most) return null
  const report = computeUnresolvedVariables(usageInputOf(blocks, affected))
  const namesOf = (found: Record<string, string[]>, ids: string[]) =>
    Object.fromEntries(ids.map((id) => [id, found[id] ?? []]))
  return {
    ...nothing,
    blocks: namesOf(report.blocks, blocks),
    prompts: namesOf(report.prompts, affected),
  }
}

export function wholeUnresolvedNews(): UnresolvedNews {
  const { cursor } = startNewsRead(getDb(), 'unresolved-variables', '')
  return { cursor, full: true, ...getUnresolvedVariables() }
}

function hasVariables(libraryIds: readonly string[]): boolean {
  const scope = scopeSql(libraryIds)
  const any = getDb().prepare(`SELECT 1 FROM variables WHERE ${scope.sql} LIMIT 1`)
  return any.get(...scope.params) !== undefined
}
