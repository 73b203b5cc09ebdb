import type { EntityType, Variable } from '../../../shared/items.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { joinFields } from '../../../shared/text/search.ts'
import { computeVariableUsage, type VariableUsage } from '../../../shared/text/variableUsage.ts'
import { scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { promptsComposedFrom } from '../blocks/usedBy.ts'
import { usageInputOf } from '../variables/usageInput.ts'
import type { KeptForSearches } from './keptForSearches.ts'

/**
 * The items that use each of these variables, in all libraries that the request may see. A search has
 * the texts at hand: only items that may name one of the variables are read for it.
 */
export function usesOfVariables(variables: readonly Variable[], kept: KeptForSearches) {
  const known = kept.once('uses of variables', () => new Map<string, VariableUsage[]>())
  const unknown = variables.filter(({ id }) => !known.has(id))
  if (unknown.length > 0) {
    const names = unknown.map(({ name }) => inBraces(joinFields([`{{${name}}}`])))
    const blocks = idsNaming(names, 'block', kept)
    const prompts = [...idsNaming(names, 'prompt', kept), ...promptsComposedFrom(getDb(), blocks)]
    const uses = computeVariableUsage(usageInputOf(blocks, prompts))
    for (const { id } of unknown) known.set(id, uses.get(id) ?? [])
  }
  return (id: string) => known.get(id) ?? []
}

function idsNaming(names: readonly string[], kind: EntityType, kept: KeptForSearches): string[] {
  const items = kept.once(`${kind}s with variables`, () => itemsWithVariables(kind, kept))
  return items.flatMap(({ id, named }) =>
    named === null || names.some((name) => named.includes(name)) ? id : [],
  )
}

/** With all that stands in their braces; null where more may be named than can be seen there. */
function itemsWithVariables(kind: EntityType, kept: KeptForSearches) {
  const scope = scopeSql(visibleScope())
  const columns = kind === 'block' ? 'id FROM blocks' : 'id, prompt_type FROM prompts'
  const rows = getDb()
    .prepare(`SELECT ${columns} WHERE ${scope.sql} AND deleted_at IS NULL`)
    .all(...scope.params) as { id: string; prompt_type?: string }[]
  const textOf = kept.textsOf(
    kind,
    rows.map(({ id }) => id),
  )
  return rows.flatMap(({ id, prompt_type }) => {
    // A Skill has more fields than its text.
    if (isSkillType(prompt_type)) return { id, named: null }
    const text = textOf(id)
    if (!text.includes('{{')) return []
    // A hidden comment may stand within a name.
    return { id, named: text.includes('{{!') ? null : inBraces(text) }
  })
}

function inBraces(text: string): string {
  return Array.from(text.matchAll(/\{\{([^}]*)/g), ([, inner]) => inner).join('\n')
}
