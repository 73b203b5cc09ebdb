/**
 * The person's computers that were lost. One library's member list says so, and it holds for them all:
 * also once that library has left this computer.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import { findDevice } from '../members/record.ts'
import { loadDeviceKeys } from './deviceKeys.ts'
import { loadChain } from './records.ts'
import { listSyncRows } from './syncRow.ts'

const SETTING = 'internal:lostComputers'

/** By device id: whether the person has removed it on this computer. */
type Lost = Record<string, boolean>

/** Never this one: whoever has another of the person's computers may have said so. */
export function lostComputers(): ReadonlySet<string> {
  const noted = readLost()
  const listed = listSyncRows().flatMap((row) => listedAsLost(row.library_id))
  const isNews = listed.some((deviceId) => !Object.hasOwn(noted, deviceId))
  if (isNews) writeSetting(SETTING, { ...toLost(listed, false), ...noted })
  const lost = new Set([...listed, ...Object.keys(noted)])
  lost.delete(loadDeviceKeys()?.deviceId ?? '')
  return lost
}

/** Those that the person has removed on this computer: it takes them out wherever it may. */
export function computersRemovedHere(): ReadonlySet<string> {
  const noted = readLost()
  return new Set(Object.keys(noted).filter((deviceId) => noted[deviceId]))
}

export function noteRemovedHere(deviceIds: readonly string[]) {
  writeSetting(SETTING, { ...readLost(), ...toLost(deviceIds, true) })
}

function listedAsLost(libraryId: string): string[] {
  const head = loadChain(libraryId).at(-1)
  const deviceId = loadDeviceKeys()?.deviceId
  const me = head && deviceId ? findDevice(head, deviceId) : null
  return (me?.member.devices ?? [])
    .filter(({ revokedIn, revokedAsLost }) => revokedIn !== null && revokedAsLost === true)
    .map((device) => device.deviceId)
}

function readLost(): Lost {
  const stored = readSetting(SETTING)
  return isPlainObject(stored) ? (stored as Lost) : {}
}

function toLost(deviceIds: readonly string[], isRemovedHere: boolean): Lost {
  return Object.fromEntries(deviceIds.map((deviceId) => [deviceId, isRemovedHere]))
}
