/** This computer's row: its id and the names that its person chose. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'

type DeviceRow = {
  device_id: string
  display_name: string | null
  device_name: string | null
}

/** The device row, made again with a new id when it has gone missing. */
export function readDevice(db: DatabaseSync): DeviceRow {
  const row = db
    .prepare('SELECT device_id, display_name, device_name FROM this_device WHERE singleton = 1')
    .get()
  if (row) return row as DeviceRow

  const deviceId = randomUUID().replaceAll('-', '')
  db.prepare('INSERT INTO this_device (singleton, device_id, created_at) VALUES (1, ?, ?)').run(
    deviceId,
    new Date().toISOString(),
  )
  return { device_id: deviceId, display_name: null, device_name: null }
}

/** Never kept by its callers: making keys for this computer gives it another id. */
export function thisDeviceId(db: DatabaseSync): string {
  return readDevice(db).device_id
}
