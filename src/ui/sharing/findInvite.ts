export const INVITE_START = 'brindlewick-library:'

/**
 * A mail program may have broken the line, and quoted it with ">". The name may hold quotation marks,
 * and so may what stands behind it: the name ends with a word, and leaves the others in pairs.
 */
const INVITE =
  /brindlewick-library:[\s>]*[0-9a-f-]{36}[\s>]+(?:[0-9A-F]{4}[\s>]*){8}"([^\n]+?(?<!\s)(?="(?:[^"\n]*"[^"\n]*")*[^"\n]*$)|[^"]*)"/m

/** The invite in a text that may have a whole mail around it; null where there is none. */
export function findInvite(text: string): { line: string; name: string } | null {
  const found = INVITE.exec(text)
  if (!found) return null
  const [line = '', name = ''] = found.map((part) => part.replace(/\s*\n[\s>]*|\s+/g, ' '))
  return { line, name }
}
