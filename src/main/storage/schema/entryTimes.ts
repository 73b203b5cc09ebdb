/**
 * When each entry of a setting was last changed here, for the settings of `settingEntries.ts`. Noted in
 * `sync_item_clock` under the kind "entry" and the id "<setting>:<entry>", as the parts of items are.
 */

import type { DatabaseSync } from 'node:sqlite'
import { changedEntries, ENTRY_SETTINGS } from '../settingEntries.ts'

/** After `notePartTimes`, whose functions it uses. */
export function noteEntryTimes(db: DatabaseSync) {
  db.function('changed_entries', (key, before, after) =>
    JSON.stringify(
      changedEntries(String(key), before === null ? null : String(before), String(after)),
    ),
  )
  for (const [event, before] of [
    ['UPDATE', 'OLD.value'],
    ['INSERT', 'NULL'],
  ]) {
    db.exec(`CREATE TEMP TRIGGER IF NOT EXISTS settings_entries_${event} AFTER ${event} ON settings
      WHEN (SELECT applying FROM sync_guard WHERE singleton = 1) IS NOT 1
        AND NEW.key IN (${KEYS}) AND NEW.value IS NOT ${before} AND EXISTS (${CLOCK})
      BEGIN
        INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash, seed)
        SELECT 'local', 'entry', NEW.key || ':' || entry.value, time_after(${LAST}),
          (SELECT device_id FROM this_device), ${LAST}, 1
        FROM json_each(changed_entries(NEW.key, ${before}, NEW.value)) AS entry
        WHERE TRUE
        ON CONFLICT DO UPDATE SET ts = excluded.ts, device_id = excluded.device_id,
          row_hash = iif(seed = 1, row_hash, excluded.row_hash), seed = 1;
      END`)
  }
}

const KEYS = Object.keys(ENTRY_SETTINGS)
  .map((key) => `'${key}'`)
  .join(', ')
/** Of a setting that nobody has heard of, its first line says all. */
const CLOCK = `SELECT ts FROM sync_item_clock
  WHERE library_id = 'local' AND kind = 'preference' AND item_id = NEW.key`
const entryTime = (id: string) => `SELECT ts FROM sync_item_clock
  WHERE library_id = 'local' AND kind = 'entry' AND item_id = ${id}`
const LAST = `coalesce((${entryTime("NEW.key || ':' || entry.value")}),
  (${entryTime("NEW.key || ':'")}), (${CLOCK}))`
