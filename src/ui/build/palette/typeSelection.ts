/** Which types of blocks the palette shows; null: all. */

export type TypeSelection = ReadonlySet<string> | null

/** Nothing chosen, and everything, both mean all types. */
function normalizeTypeSelection(
  selected: ReadonlySet<string>,
  types: readonly string[],
): TypeSelection {
  const isEverything = types.length > 0 && types.every((type) => selected.has(type))
  return selected.size === 0 || isEverything ? null : selected
}

/** `additive`: Ctrl or Command was held. */
export function pickType(
  selected: TypeSelection,
  type: string,
  types: readonly string[],
  additive: boolean,
): TypeSelection {
  const picked = new Set([type])
  return normalizeTypeSelection(
    additive ? (selected ?? new Set()).symmetricDifference(picked) : picked,
    types,
  )
}

export function sortTypes(types: Iterable<string>): string[] {
  return [...types].sort((a, b) => a.localeCompare(b, undefined, { sensitivity: 'base' }))
}

export function typeFilterLabel(selected: TypeSelection): string {
  if (!selected) return 'All'
  return selected.size > 2 ? `${selected.size} types` : sortTypes(selected).join(', ')
}

/** What is stored may be damaged, or name types that have gone since. */
export function parseTypeSelection(stored: string | null): TypeSelection {
  try {
    const types: unknown = JSON.parse(stored ?? '')
    return Array.isArray(types) && types.length > 0 ? new Set(types) : null
  } catch {
    return null
  }
}

export function storedTypeSelection(selected: TypeSelection): string | null {
  return selected && JSON.stringify([...selected])
}
