/**
 * The one entry for what another computer has changed. Runs inside `withoutSyncCapture`, so that
 * nothing of it flows back.
 */

import type { DatabaseSync } from 'node:sqlite'
import { forgetGoneChoices } from '../../../library/variables/runtimeValues.ts'
import { rowToVariable } from '../../../storage/records.ts'
import { rememberAppVersion } from '../../store/appVersions.ts'
import { rememberPcName } from '../../store/pcNames.ts'
import { applyFavorite, applyRating } from '../belongings/marks.ts'
import { applyVersion } from '../belongings/versions.ts'
import { readItemRow } from '../items/columns.ts'
import type { Applied, ChangeMeta, ChangePayload, ItemPayload } from '../items/payload.ts'
import { applyItem } from './applyItem.ts'
import { applyPreference } from './preferences.ts'
import { applyFileChange } from './skillFiles.ts'

/** The payload comes from `readPayload`. */
export function applyPayload(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  switch (payload.kind) {
    case 'ack':
      return applyAck(db, libraryId, payload, meta)
    case 'rating':
      return applyRating(db, libraryId, payload, meta)
    case 'favorite':
      return applyFavorite(db, libraryId, payload, meta)
    case 'preference':
      return applyPreference(db, libraryId, payload, meta)
    case 'version':
      return applyVersion(db, libraryId, payload, meta)
    case 'skillFile':
      return applyFileChange(db, libraryId, payload, meta)
    case 'variable':
      return applyVariable(db, libraryId, payload as ItemPayload, meta)
    default:
      return applyItem(db, libraryId, payload as ItemPayload, meta)
  }
}

/** The last answers are each computer's own. */
function applyVariable(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemPayload,
  meta: ChangeMeta,
): Applied {
  const before = readItemRow(db, 'variable', payload.id)
  const applied = applyItem(db, libraryId, payload, meta)
  const now = before && readItemRow(db, 'variable', payload.id)
  if (now) forgetGoneChoices(rowToVariable(before), rowToVariable(now))
  return applied
}

function applyAck(
  db: DatabaseSync,
  libraryId: string,
  { row: { deviceName, appVersion } }: ChangePayload,
  { deviceId, ts }: ChangeMeta,
): Applied {
  // From a clock that is ahead, it would stand against all that this computer says later.
  const now = new Date().toISOString()
  const at = ts < now ? ts : now
  if (deviceName !== undefined) {
    rememberPcName(libraryId, deviceId, deviceName as string | null, at, db)
  }
  if (typeof appVersion === 'string') rememberAppVersion(libraryId, deviceId, appVersion, at, db)
  return 'applied'
}
