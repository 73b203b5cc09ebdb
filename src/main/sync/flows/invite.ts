/** The line that somebody is sent who is to join a team library. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import { loadContext } from '../folder/context.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'

const INVITE_RE =
  /^\s*brindlewick-library:\s*([0-9a-f-]{36})\s+((?:[0-9A-F]{4}\s?){8})\s+"(.*)"\s*$/s

export type Invite = {
  /** The library's id in its folder. */
  libraryId: string
  /** Whoever made the library: people may leave out the blanks or add some. */
  code: string
  name: string
}

export function inviteLine(libraryId: string): string {
  const { lib, syncId, library } = loadContext(libraryId)
  if (lib.personal) throw new SyncError(409, SYNC_MESSAGES.personalJoinAsNew)
  const name = library.name.replace(/\s+/g, ' ')
  return `brindlewick-library: ${syncId} ${approvalCode(lib.creator.personId)} "${name}"`
}

export function parseInvite(line: string): Invite {
  const [, libraryId, code, name] = INVITE_RE.exec(line) ?? []
  if (!libraryId) throw new SyncError(400, SYNC_MESSAGES.badInvite, 'BAD_INVITE')
  return { libraryId, code, name }
}

export function isInviteOf({ code }: Invite, creatorId: string): boolean {
  const groups = (text: string) => text.replace(/\s/g, '')
  return groups(code) === groups(approvalCode(creatorId))
}
