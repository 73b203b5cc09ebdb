/** Computers that the person was asked about, since a thief could have brought them in, and that are theirs. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'

const SETTING = 'internal:knownComputers'

export function knownComputers(): ReadonlySet<string> {
  const stored = readSetting(SETTING)
  return new Set(Object.keys(isPlainObject(stored) ? stored : {}))
}

export function noteKnown(deviceIds: readonly string[]) {
  if (deviceIds.length === 0) return
  const known = [...knownComputers(), ...deviceIds]
  writeSetting(SETTING, Object.fromEntries(known.map((deviceId) => [deviceId, true])))
}
