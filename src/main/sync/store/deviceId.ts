import type { DatabaseSync } from 'node:sqlite'
import { textsOf } from '../../../shared/json/textsOf.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import { runInTransaction } from '../../storage/transactions.ts'
import type { DeviceKeys } from '../format/ids.ts'

/** Where a computer's id stands as the maker of something. */
const STAMP_COLUMNS = [
  ['blocks', 'updated_by'],
  ['blocks', 'deleted_by'],
  ['prompts', 'updated_by'],
  ['prompts', 'deleted_by'],
  ['folders', 'updated_by'],
  ['variables', 'updated_by'],
  ['notes', 'updated_by'],
  ['expected_outputs', 'updated_by'],
  ['prompt_files', 'updated_by'],
  ['prompt_file_versions', 'author_id'],
  ['block_versions', 'author_id'],
  ['prompt_versions', 'author_id'],
  ['libraries', 'created_by'],
] as const

/** Every id that this computer has had by its keys: what it wrote under former ones may come back to it. */
const OWN_IDS = 'internal:ownDeviceIds'

export function isOwnDeviceId(deviceId: string): boolean {
  return textsOf(readSetting(OWN_IDS)).includes(deviceId)
}

function noteOwnId(deviceId: string) {
  if (isOwnDeviceId(deviceId)) return
  writeSetting(OWN_IDS, [...textsOf(readSetting(OWN_IDS)), deviceId])
}

/** A new data folder has a random id until there are keys; theirs then takes its place everywhere. */
export function bindDeviceId(db: DatabaseSync, { deviceId }: Pick<DeviceKeys, 'deviceId'>) {
  noteOwnId(deviceId)
  const row = db.prepare('SELECT device_id FROM this_device WHERE singleton = 1').get()
  if (!row || row.device_id === deviceId) return
  runInTransaction(db, () => {
    db.prepare('UPDATE this_device SET device_id = ? WHERE singleton = 1').run(deviceId)
    for (const [table, column] of STAMP_COLUMNS) {
      db.prepare(`UPDATE ${table} SET ${column} = ? WHERE ${column} = ?`).run(
        deviceId,
        row.device_id,
      )
    }
  })
}
