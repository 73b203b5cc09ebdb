/**
 * The person's computers that were lost. One library's member list says so, and it holds for them all:
 * also once that library has left this computer.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import { approvingDeviceOf, findDevice } from '../members/record.ts'
import { heldDeviceId } from './deviceKeys.ts'
import { loadChain } from './records.ts'
import { listSyncRows } from './syncRow.ts'

const SETTING = 'internal:lostComputers'

/** By computer, the libraries whose owners called it lost although the person has it. */
const FOUND = 'internal:foundComputers'

/** Who has said it: the person on this computer, on another of theirs, or the owner of somebody else's library. */
const WORDS = ['here', 'own', 'others'] as const
type Word = (typeof WORDS)[number]

/** Never this computer: a thief with another one may have called it lost. */
export function lostComputers(): ReadonlySet<string> {
  return new Set(readLost().keys())
}

/**
 * Those that the person has given up themselves; nobody else puts their computers out of their libraries.
 * `onlyHere`: on this computer.
 */
export function lostByOwnWord({ onlyHere }: { onlyHere: boolean }): ReadonlySet<string> {
  const lost = [...readLost()].filter(
    ([, word]) => word === 'here' || (word === 'own' && !onlyHere),
  )
  return new Set(lost.map(([deviceId]) => deviceId))
}

export function noteRemovedHere(deviceIds: readonly string[]) {
  writeLost(new Map([...readLost(), ...deviceIds.map((id) => [id, 'here'] as const)]))
}

/** The list that said so was another one than the person's, unless they have said it here. */
export function forgetLost(deviceIds: readonly string[]) {
  const noted = [...readLost()].filter(([id, word]) => word === 'here' || !deviceIds.includes(id))
  writeLost(new Map(noted))
}

/** Only others have said so, and the person knows better. What anybody says of it later counts again. */
export function noteFound(deviceId: string) {
  const saying = listSyncRows().filter((row) =>
    listedAsLost(row.library_id).some(([id]) => id === deviceId),
  )
  writeSetting(FOUND, { ...readFound(), [deviceId]: saying.map((row) => row.library_id) })
  const noted = [...readLost()].filter(([id, word]) => id !== deviceId || word !== 'others')
  writeLost(new Map(noted))
}

/**
 * Ana's laptop has put this computer out of her own libraries, and she makes new keys here: so the laptop is lost. That
 * counts like the word of others, which puts it out nowhere: Ana is only told where it still is.
 */
export function notePuttingOut(deviceIds: readonly string[]) {
  writeLost(new Map([...deviceIds.map((id) => [id, 'others'] as const), ...readLost()]))
}

/** The computer that has put this one out of a library of its person's own, as lost; null for none. */
export function putOutBy(libraryId: string): string | null {
  const chain = loadChain(libraryId)
  const deviceId = heldDeviceId()
  const me = deviceId && chain.length > 0 ? findDevice(chain.at(-1)!, deviceId) : null
  if (!me?.device.revokedAsLost || me.member.memberId !== chain.at(-1)!.primaryOwner) return null
  return approvingDeviceOf(chain[me.device.revokedIn! - 1])
}

/** What was noted, with what the lists say now. */
function readLost(): Map<string, Word> {
  const stored = readSetting(SETTING)
  const noted = new Map(Object.entries(isPlainObject(stored) ? stored : {}) as [string, Word][])
  const lost = new Map(noted)
  const found = readFound()
  const libraryIds = listSyncRows().map((row) => row.library_id)
  // Whoever has put this computer out may be a thief. What they had said before was taken for the person's word.
  for (const [deviceId] of libraryIds.filter(putOutBy).flatMap(listedAsLost)) {
    if (lost.get(deviceId) === 'own') lost.set(deviceId, 'others')
  }
  for (const libraryId of libraryIds) {
    for (const [deviceId, word] of listedAsLost(libraryId)) {
      if (word === 'others' && found[deviceId]?.includes(libraryId)) continue
      const known = lost.get(deviceId)
      if (!known || WORDS.indexOf(word) < WORDS.indexOf(known)) lost.set(deviceId, word)
    }
  }
  if ([...lost].some(([deviceId, word]) => noted.get(deviceId) !== word)) writeLost(lost)
  lost.delete(heldDeviceId() ?? '')
  return lost
}

function readFound(): Record<string, string[]> {
  const stored = readSetting(FOUND)
  return isPlainObject(stored) ? (stored as Record<string, string[]>) : {}
}

function writeLost(lost: ReadonlyMap<string, Word>) {
  writeSetting(SETTING, Object.fromEntries(lost))
}

function listedAsLost(libraryId: string): [string, Word][] {
  const chain = loadChain(libraryId)
  const head = chain.at(-1)
  const deviceId = heldDeviceId()
  const member = head && deviceId ? findDevice(head, deviceId)?.member : null
  if (!member) return []
  return member.devices.flatMap(({ deviceId, revokedIn, revokedAsLost }): [string, Word][] => {
    if (revokedIn === null || !revokedAsLost) return []
    // The owner of that time has said it: a library can be handed over since.
    const { primaryOwner } = chain[revokedIn - 2]
    const isOwnWord = primaryOwner === member.memberId && !putOutBy(libraryId)
    return [[deviceId, isOwnWord ? 'own' : 'others']]
  })
}
