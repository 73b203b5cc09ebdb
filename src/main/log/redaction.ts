/**
 * What leaves this computer in a diagnostics file names no person, computer or library
 * and holds no key. Each step works on the result of the one before: named secrets, for
 * example, must see the authorisation values already removed.
 */

import { SUPPORT_EMAIL } from '../../shared/addresses.ts'

export interface RedactionInput {
  /** Exact texts to remove: tokens and keys. */
  secrets?: readonly string[]
  homeDirs?: readonly string[]
  /** Words to remove: user, computer, library and profile names. */
  names?: readonly string[]
}

const REMOVED = '[removed]'
const EMAIL_REMOVED = '[email removed]'
const NAME_REMOVED = '[name removed]'
const USER_REMOVED = '[user]'
const TEXT_REMOVED = '[text removed]'

const SECRET_MIN_CHARS = 6
const NAME_MIN_CHARS = 3

const STEPS: ((text: string, input: RedactionInput) => string)[] = [
  removeSecrets,
  removeHomeFolders,
  removeUserFolders,
  removeAddressDetails,
  removeAuthorization,
  removeNamedSecrets,
  removeProviderKeys,
  removeOpaqueTokens,
  removeEmails,
  removeNames,
]

/** The text without what the input and the built-in patterns name. Never fails. */
export function redactText(text: string, input: RedactionInput): string {
  try {
    return STEPS.reduce((redacted, step) => step(redacted, input), text)
  } catch {
    return TEXT_REMOVED
  }
}

/** The ways one folder may be written in a log, the longest first. */
function pathSpellings(path: string): string[] {
  const folder = path.replace(/[/\\]+$/, '')
  // A root such as "/" or "C:" is in every path.
  if (folder.length < 3) return []
  const backslashed = folder.replaceAll('/', '\\')
  const inJson = backslashed.replaceAll('\\', '\\\\')
  const slashed = folder.replaceAll('\\', '/')
  const spellings = new Set([inJson, backslashed, slashed, folder])
  return [...spellings].sort((a, b) => b.length - a.length)
}

function removeSecrets(text: string, { secrets = [] }: RedactionInput): string {
  return secrets
    .filter((secret) => typeof secret === 'string' && secret.length >= SECRET_MIN_CHARS)
    .reduce((rest, secret) => rest.replaceAll(secret, REMOVED), text)
}

function removeHomeFolders(text: string, { homeDirs = [] }: RedactionInput): string {
  return homeDirs
    .filter((folder) => typeof folder === 'string')
    .flatMap(pathSpellings)
    .reduce((rest, spelling) => rest.replace(new RegExp(RegExp.escape(spelling), 'gi'), '~'), text)
}

function removeUserFolders(text: string): string {
  return text
    .replace(
      /([a-z]:(?:\\\\|\\|\/)Users(?:\\\\|\\|\/))(?!~)[^\\/\s"'<>:*?|]+/gi,
      `$1${USER_REMOVED}`,
    )
    .replace(/(\/Users\/)(?!Shared\b)[^/\s"'<>]+/g, `$1${USER_REMOVED}`)
    .replace(/(\/home\/)[^/\s"'<>]+/g, `$1${USER_REMOVED}`)
}

function removeAddressDetails(text: string): string {
  // A scheme without a limit would make a long text without any address take minutes.
  const address =
    /\b([a-z][a-z0-9+.-]{0,99}:\/\/)([^\s/?#"'<>@]*@)?([^\s/?#"'<>]*[^\s?#"'<>]*)(\?[^\s#"'<>]*)?(#[^\s"'<>]*)?/gi
  return text.replace(
    address,
    (_, scheme: string, user?: string, place?: string, query?: string, fragment?: string) =>
      scheme +
      (user ? `${REMOVED}@` : '') +
      place +
      (query ? `?${REMOVED}` : '') +
      (fragment ? `#${REMOVED}` : ''),
  )
}

function removeAuthorization(text: string): string {
  return text.replace(/\b(Bearer|Basic|Token)\s+[a-z0-9._~+/=-]{6,}/gi, `$1 ${REMOVED}`)
}

function removeNamedSecrets(text: string): string {
  const namedSecret =
    /\b((?:authorization|api[-_ ]?key|x-api-key|access[-_]?token|refresh[-_]?token|token|secret|password|passphrase)["']?\s*[:=]\s*["']?)([^\s"',;}]+)/gi
  return text.replace(namedSecret, (whole, name: string, value: string) =>
    /^(bearer|basic|token)$/i.test(value) ? whole : name + REMOVED,
  )
}

function removeProviderKeys(text: string): string {
  return text
    .replace(/\bsk-[A-Za-z0-9_-]{16,}/g, REMOVED)
    .replace(/\bAIza[A-Za-z0-9_-]{30,}/g, REMOVED)
    .replace(/\bxai-[A-Za-z0-9_-]{20,}/g, REMOVED)
    .replace(/\bgsk_[A-Za-z0-9]{20,}/g, REMOVED)
}

function removeOpaqueTokens(text: string): string {
  return text.replace(/(?<![A-Za-z0-9_-])[A-Za-z0-9_-]{32,}/g, (run) =>
    /[0-9]/.test(run) && /[A-Za-z]/.test(run) ? REMOVED : run,
  )
}

function removeEmails(text: string): string {
  return text.replace(
    /(?<![A-Za-z0-9._%+-])[A-Za-z0-9._%+-]+@[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)*\.[A-Za-z]{2,}/g,
    (email) => (email.toLowerCase() === SUPPORT_EMAIL ? email : EMAIL_REMOVED),
  )
}

function removeNames(text: string, { names = [] }: RedactionInput): string {
  return [...new Set(names.map((name) => String(name).trim()))]
    .filter((name) => name.length >= NAME_MIN_CHARS)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, name) => {
      const word = `(?<![\\p{L}\\p{N}])${RegExp.escape(name)}(?![\\p{L}\\p{N}])`
      return rest.replace(new RegExp(word, 'giu'), NAME_REMOVED)
    }, text)
}
