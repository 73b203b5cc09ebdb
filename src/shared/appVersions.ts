/**
 * Compares two versions by the rules of Semantic Versioning: negative when the first is
 * the older one, 0 when both rank the same.
 */
export function compareAppVersions(a: string, b: string): number {
  const [first, second] = [parts(a), parts(b)]
  for (const [index, number] of first.core.entries()) {
    const difference = number - (second.core[index] ?? 0)
    if (difference !== 0) return difference
  }
  // A version without a pre-release part is the finished one.
  if (!first.preRelease || !second.preRelease) {
    return Number(!first.preRelease) - Number(!second.preRelease)
  }
  return comparePreReleases(first.preRelease, second.preRelease)
}

function parts(version: string): { core: number[]; preRelease: string[] | null } {
  const [, core, preRelease] = /^([^+-]*)(?:-([^+]*))?/.exec(version) ?? []
  return {
    core: core.split('.').map(Number),
    preRelease: preRelease === undefined ? null : preRelease.split('.'),
  }
}

function comparePreReleases(a: readonly string[], b: readonly string[]): number {
  for (const [index, part] of a.entries()) {
    const other = b[index]
    if (other === undefined) return 1
    if (part === other) continue
    const [isNumber, otherIsNumber] = [/^\d+$/.test(part), /^\d+$/.test(other)]
    if (isNumber && otherIsNumber) return Number(part) - Number(other)
    if (isNumber !== otherIsNumber) return isNumber ? -1 : 1
    return part < other ? -1 : 1
  }
  return a.length - b.length
}
