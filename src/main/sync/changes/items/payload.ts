/** What one change says about one thing, between a row here and a line in the shared folder. */

import type { KINDS } from './kinds.ts'

/** The kinds of items. */
export type SyncedKind = keyof typeof KINDS

export type PayloadKind = SyncedKind | 'rating' | 'favorite' | 'preference' | 'version' | 'ack'

/** A change that waits here to be written. */
export type OutboxRow = {
  id: number
  library_id: string
  kind: PayloadKind
  item_id: string
  /**
   * "resend" and "resend-delete": queued without an edit, and never in the place of one that
   * waits. Such a line keeps the rank of the item's last change, by that change's time.
   */
  op: 'upsert' | 'delete' | 'restore' | 'seed' | 'resend' | 'resend-delete'
  created_at: string
}

export type ChangePayload = {
  kind: PayloadKind
  op: 'upsert' | 'delete' | 'restore'
  id: string
  row: Record<string, unknown>
  via: 'app' | 'ai-app'
  aiAssist: { provider: string; model: string } | null
  /** Its versions travel by themselves. */
  history?: 'sent'
  attachments?: ChangeAttachment[]
  /**
   * When the parts of the item were changed, by their names; older versions neither send nor read it.
   * `changedFrom` has those that changed since the item's last line: when what they replaced was made.
   */
  changedAt?: Record<string, string>
  changedFrom?: Record<string, string>
  /** Of a line that says nothing of its parts: it is no edit, and others may have written the words. */
  again?: true
  /** Of the blocks that a prompt names, those that were deleted for good: nobody else may know them. */
  goneBlocks?: string[]
  /** Of what stayed in the place of an item that was moved away: the id of that one. */
  insteadOf?: string
  /** Never sent: a block or prompt left the library, and its text is not ours to see. */
  rowAbsent?: true
  /** The person has deleted the item forever: by their hashes, the texts that it had then. */
  textsSeen?: string[]
  /** It was moved to another library. */
  heard?: Heard
  /** When it had left, as far as whoever deletes it knows: what is restored gets its id by that. */
  leftAt?: string
}

/** What a computer had heard of an item that it moved away. */
export type Heard = {
  /** When each part was last changed, by the parts' names. */
  changedAt: Record<string, string>
  /** And each comment, expected output and file, by their ids. */
  belongings: Record<string, string>
}

/** Of all items but Skill files. */
export type ItemPayload = ChangePayload & { kind: Exclude<SyncedKind, 'skillFile'> }

export type ChangeAttachment = {
  ref: string
  filename: string
  mimeType: string
  dataBase64: string
}

/** Null for a payload that is refused. */
export type ReadPayload = (decoded: unknown, ts: string) => ChangePayload | null

/** What is known of a change besides its payload: never what the payload says of itself. */
export type ChangeMeta = {
  /** Who signed the line. */
  deviceId: string
  memberId: string
  /** Another computer of this person. */
  ownMember: boolean
  selfMemberId: string
  approvedIn?: number
  ts: string
}

export type Applied = 'applied' | 'outranked' | 'skipped' | 'collision' | 'rejected'
