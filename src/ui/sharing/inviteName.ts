export const INVITE_START = 'brindlewick-library:'

/** The library's name in an invite; null where it has none. */
export function inviteName(invite: string): string | null {
  const [, name] = /"([^\n]*)"$/.exec(invite.trim()) ?? []
  return name || null
}
