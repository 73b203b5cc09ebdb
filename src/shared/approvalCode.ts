/** What people compare by eye: the beginning of an id in eight groups of four. Empty for an empty id. */
export function approvalCode(id: string): string {
  return inGroups(id.slice(0, 32).toUpperCase())
}

/** Groups of four, for people who read a code out or type it. */
export function inGroups(code: string): string {
  return (code.match(/.{1,4}/g) ?? []).join(' ')
}
