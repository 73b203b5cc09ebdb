import { homedir, hostname, userInfo } from 'node:os'
import type { RedactionInput } from './redaction.ts'

/** What tells of the account and the computer: all that is known before the library is open. */
export function accountRedaction() {
  return { homeDirs: [homedir()], names: [userName(), hostname()] } satisfies RedactionInput
}

function userName(): string {
  try {
    return userInfo().username
  } catch {
    return '' // the account may have no entry in the system's list of users
  }
}
