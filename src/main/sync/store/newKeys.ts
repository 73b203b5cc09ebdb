/** Which libraries have yet to hear from this computer that their person has new keys. */

import { deleteSetting, hasSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import type { MemberEntry, MemberListRecord } from '../format/records.ts'
import { keysMadeAt } from '../members/record.ts'

/**
 * "made": they were made here, and nobody else signs for them. "received": they came from another of the
 * person's computers. "asked": the library's owner was asked, once.
 */
export type ToTell = 'made' | 'received' | 'asked'

/** Of two computers that have replaced the keys, the newer ones count: so their age goes with them. */
const MADE_AT = 'internal:keysMadeAt'

type KeysMade = { personId: string; madeAt: string; here: boolean }

export function noteKeysMade(made: KeysMade) {
  writeSetting(MADE_AT, made)
}

/** Null for keys that were here before anybody replaced any. */
export function heldKeysMade(personId: string): KeysMade | null {
  const made = readSetting(MADE_AT) as KeysMade | null
  return made?.personId === personId ? made : null
}

const FROM_TEAMS = 'internal:keysFromTeams'

/**
 * Keys that came through a team's library while nothing here could tell whose they are. They give way to those of a
 * library of the person's own.
 */
export function keysFromTeams(): ReadonlySet<string> {
  return new Set((readSetting(FROM_TEAMS) ?? []) as string[])
}

export function noteKeysFromTeam(personId: string) {
  writeSetting(FROM_TEAMS, [...keysFromTeams(), personId])
}

/** Whether a library knows keys of another computer that were made after those that are held here. */
export function areNewerThanHeld(head: MemberListRecord, member: MemberEntry, held: string) {
  const [madeAt, own] = [keysMadeAt(head, member), heldKeysMade(held)]
  return madeAt !== null && own !== null && madeAt > own.madeAt
}

const setting = (libraryId: string) => `internal:newKeys:${libraryId}`

export function noteNewKeys(libraryId: string, toTell: ToTell) {
  writeSetting(setting(libraryId), toTell)
}

export function newKeysToTell(libraryId: string): ToTell | null {
  return readSetting(setting(libraryId)) as ToTell | null
}

export function forgetNewKeys(libraryId: string) {
  // Most passes have nothing to forget, and write nothing.
  if (hasSetting(setting(libraryId))) deleteSetting(setting(libraryId))
}
