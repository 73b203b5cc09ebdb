/** Which versions of the application a library's computers run, as far as they have said. */

import { isPackaged } from '../../../platform/packaged.ts'
import { compareAppVersions } from '../../../shared/appVersions.ts'
import { getDb } from '../../storage/database.ts'
import { APP_VERSION } from '../../version.ts'
import type { MemberListRecord } from '../format/records.ts'
import { syncHost } from '../host.ts'
import { activeDeviceIds } from '../members/record.ts'
import { getSyncRow } from './syncRow.ts'

/** Replaces this version while the application runs from its sources. */
const TEST_APP_VERSION_ENV = 'BRINDLEWICK_TEST_APP_VERSION'

const MAX_VERSION_LENGTH = 64
const NUMBER = '(?:0|[1-9][0-9]{0,8})'
const PARTS = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*'
const VERSION_RE = new RegExp(`^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-${PARTS})?(?:\\+${PARTS})?$`)

const DAY_MS = 86_400_000
/** An older computer that wrote within these days is still in use. */
const VERSION_ACTIVE_DAYS = 30

/** Null for anything but a version in its usual form. */
export function cleanAppVersion(value: unknown): string | null {
  const isVersion =
    typeof value === 'string' && value.length <= MAX_VERSION_LENGTH && VERSION_RE.test(value)
  return isVersion ? value : null
}

export function thisAppVersion(): string | null {
  const replaced = isPackaged() ? undefined : process.env[TEST_APP_VERSION_ENV]
  return cleanAppVersion(replaced || APP_VERSION)
}

type Report = { version: string; at: string }

export function rememberAppVersion(
  libraryId: string,
  deviceId: string,
  version: string,
  ts: string,
  db = getDb(),
) {
  db.prepare(`
    INSERT INTO sync_device_versions (library_id, device_id, app_version, reported_at)
    VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET
      app_version = excluded.app_version, reported_at = excluded.reported_at
    WHERE excluded.reported_at >= reported_at`).run(libraryId, deviceId, version, ts)
}

export function reportedAppVersions(libraryId: string, db = getDb()): Map<string, Report> {
  const rows = db
    .prepare(`
      SELECT device_id, app_version, reported_at FROM sync_device_versions WHERE library_id = ?`)
    .all(libraryId) as { device_id: string; app_version: string; reported_at: string }[]
  return new Map(
    rows.map((row) => [row.device_id, { version: row.app_version, at: row.reported_at }]),
  )
}

type VersionStanding = {
  mine: string | null
  older: Set<string>
  olderInUse: string[]
  newer: string[]
}

/** Which other computers run an older version than this one, and which a newer one. */
export function versionStanding(
  libraryId: string,
  head: MemberListRecord,
  deviceId: string,
  now = new Date(),
): VersionStanding {
  const db = getDb()
  const mine = thisAppVersion()
  const standing: VersionStanding = { mine, older: new Set(), olderInUse: [], newer: [] }
  if (!mine) return standing

  const takesPreReleases = syncHost().takesPreReleases(mine)
  const reportingSince = getSyncRow(libraryId, db)?.reporting_since ?? null
  const reports = reportedAppVersions(libraryId, db)
  const lastWrites = lastLineTimes(libraryId, db)
  const inUseSince = new Date(now.getTime() - VERSION_ACTIVE_DAYS * DAY_MS).toISOString()
  for (const other of activeDeviceIds(head)) {
    if (other === deviceId) continue
    const report = reports.get(other)
    const lastWrite = lastWrites.get(other)
    if (report) {
      const order = compareAppVersions(report.version, mine)
      if (order > 0 && (takesPreReleases || !isPrerelease(report.version))) {
        standing.newer.push(other)
      }
      if (order >= 0) continue
    } else if (!reportingSince || !lastWrite || lastWrite <= reportingSince) {
      // It says nothing of its version, but may not have written since versions are told.
      continue
    }
    standing.older.add(other)
    const lastSign = [report?.at, lastWrite]
      .filter((time) => time !== undefined)
      .sort()
      .at(-1)!
    if (lastSign >= inUseSince) standing.olderInUse.push(other)
  }
  return standing
}

function isPrerelease(version: string): boolean {
  return version.split('+')[0].includes('-')
}

/** The time of the latest line read of each computer. */
function lastLineTimes(libraryId: string, db = getDb()): Map<string, string> {
  const rows = db
    .prepare(`
      SELECT device_id, last_ts FROM sync_applied WHERE library_id = ? AND last_ts IS NOT NULL`)
    .all(libraryId) as { device_id: string; last_ts: string }[]
  return new Map(rows.map((row) => [row.device_id, row.last_ts]))
}
