/** Where the diagnostics report and the redaction read the running application. */

import { statfsSync, statSync } from 'node:fs'
import * as os from 'node:os'
import type { UpdateState } from '../../bridge/types.ts'
import { isPackaged } from '../../platform/packaged.ts'
import { KEYED_AI_PROVIDER_IDS } from '../../shared/ai/providers.ts'
import type { AiStatus } from '../../shared/ai/status.ts'
import type { BackupStatus } from '../../shared/backups.ts'
import type { IdentityStatus, Library } from '../../shared/items.ts'
import type { McpClientsOverview } from '../../shared/schemas/connectedApps.ts'
import type { SyncStatus } from '../../shared/schemas/sharing.ts'
import type { AppSettings } from '../../shared/settings/defaults.ts'
import { getAiBaseUrl, getAiKey } from '../ai/providers/keys.ts'
import { getAiStatus } from '../ai/status.ts'
import { getExtensionApiToken, getExternalApiToken, getRendererApiToken } from '../api/tokens.ts'
import { apiPort } from '../apiPort.ts'
import { isAppLockConfigured } from '../appLock/password.ts'
import { getBackupStatus } from '../backup/run.ts'
import { getClientsOverview } from '../connectedApps/connectedApps.ts'
import { dataFolder } from '../dataFolder.ts'
import { accountRedaction } from '../log/accountRedaction.ts'
import { diagnosticsLog } from '../log/log.ts'
import type { LogFileText } from '../log/logFile.ts'
import type { RedactionInput } from '../log/redaction.ts'
import { currentSchemaVersion, getDb, isDbOpen } from '../storage/database.ts'
import { dbFileSet } from '../storage/files.ts'
import { getIdentityStatus, getProfile } from '../storage/identity.ts'
import { listLibraries } from '../storage/libraries.ts'
import { LATEST_SCHEMA_VERSION } from '../storage/migrations/runMigrations.ts'
import { getSettings } from '../storage/settings.ts'
import { listMembers } from '../sync/answers/members.ts'
import { getSyncStatus } from '../sync/answers/syncStatus.ts'
import { syncPassSummary } from '../sync/scheduler.ts'
import { APP_VERSION } from '../version.ts'
import { foreignHost } from './aiRows.ts'
import { countLibraries, type LibraryCounts } from './libraryCounts.ts'
import { type StartupRecord, startupRecord } from './startupRecord.ts'

/**
 * Gathers the readers through which the report sees the running application, and the list of
 * secrets and names that redaction has to remove. appDiagnosticsSources ties each reader to the
 * real module, while the shell passed in supplies the state of updates and the browser version.
 * Values are read when a reader is called, not when the object is made, so each report shows the
 * state of that moment. The report catches what a reader throws; where a single value may be
 * missing instead, orNull turns the failure into null.
 */
export interface UpdateDiagnostics {
  channel: string
  status: UpdateState['status']
  lastCheck: { at: string; result: string } | null
}

/** Each reader may fail: the report then says so in its place. */
export interface DiagnosticsSources {
  now(): Date
  app(): {
    version: string
    packaged: boolean
    updates: UpdateDiagnostics
    uptimeSeconds: number
    language: string
    components: [name: string, version: string | undefined][]
  }
  system(): {
    name: string
    platform: string
    release: string
    architecture: string
    processors: number
    totalMemory: number
    freeMemory: number
  }
  startup(): StartupRecord
  libraryOpen(): boolean
  /**
   * Answers while the library is closed as well; just schemaVersion is null then.
   */
  dataFolder(): {
    schemaVersion: number | null
    newestSchemaVersion: number
    /** Both in bytes; null when unknown. */
    databaseSize: number | null
    freeSpace: number | null
  }
  libraries(): Library[]
  counts(): Map<string, LibraryCounts>
  identity(): IdentityStatus
  sync(libraryId: string): SyncStatus
  /** How many computers a library syncs with, this one included. */
  syncDevices(libraryId: string): number
  syncPasses(): ReturnType<typeof syncPassSummary>
  settings(): AppSettings
  /**
   * The one reader that is asynchronous, so its caller has to await it.
   */
  mcpClients(): Promise<McpClientsOverview>
  ai(): AiStatus
  appLockConfigured(): boolean
  backup(): BackupStatus
  logs(): LogFileText[]
  redaction(): RedactionInput
}

export function appDiagnosticsSources(shell: {
  updates(): UpdateDiagnostics
  /** None as long as there is no window. */
  browserVersion(): string | undefined
}): DiagnosticsSources {
  return {
    now: () => new Date(),
    app: () => ({
      version: APP_VERSION,
      packaged: isPackaged(),
      updates: shell.updates(),
      uptimeSeconds: process.uptime(),
      language: systemLanguage(),
      components: [
        ['Browser', shell.browserVersion()],
        ['Node', process.versions.node],
        ['SQLite', process.versions.sqlite],
      ],
    }),
    // On Windows os.type() is just "Windows_NT", while os.version() names the edition; elsewhere
    // the type, such as "Linux", is the useful name.
    system: () => ({
      name: os.platform() === 'win32' ? os.version() : os.type(),
      platform: os.platform(),
      release: os.release(),
      architecture: os.arch(),
      processors: os.cpus().length,
      totalMemory: os.totalmem(),
      freeMemory: os.freemem(),
    }),
    startup: startupRecord,
    libraryOpen: isDbOpen,
    dataFolder: () => ({
      schemaVersion: isDbOpen() ? currentSchemaVersion() : null,
      newestSchemaVersion: LATEST_SCHEMA_VERSION,
      databaseSize: orNull(databaseSize),
      freeSpace: orNull(freeSpace),
    }),
    libraries: () => listLibraries(),
    // getDb() runs at each call, so the sources can be made before the library is open.
    counts: () => countLibraries(getDb()),
    identity: getIdentityStatus,
    sync: getSyncStatus,
    // Counts devices that aren't revoked, of members who aren't removed. One member with two
    // devices, one of them revoked, and a removed member with one device give 1.
    syncDevices: (libraryId) =>
      listMembers(libraryId)
        .filter(({ removed }) => !removed)
        .flatMap(({ devices }) => devices.filter(({ revoked }) => !revoked)).length,
    syncPasses: syncPassSummary,
    settings: getSettings,
    mcpClients: () => getClientsOverview(apiPort()),
    ai: getAiStatus,
    appLockConfigured: isAppLockConfigured,
    backup: getBackupStatus,
    // Without a log this gives an empty list, which the report shows as "none yet".
    logs: () => diagnosticsLog()?.files() ?? [],
    redaction: appRedaction,
  }
}

/** What no log and no report may tell. Whatever can't be read right now is left out. */
export function appRedaction(): RedactionInput {
  const account = accountRedaction()
  // Each token is read on its own, so one that fails becomes null and the others are still
  // redacted. The nulls are filtered out below.
  const tokens = [getExternalApiToken, getExtensionApiToken, getRendererApiToken].map(orNull)
  // Keys and names are asked for only while the database is open. The guard around each key keeps
  // one unreadable key from dropping the rest.
  const keys = isDbOpen() ? KEYED_AI_PROVIDER_IDS.map((id) => orNull(() => getAiKey(id))) : []
  const names = isDbOpen() ? [...libraryNames(), ...ownServerNames()] : []
  return {
    ...account,
    secrets: [...tokens, ...keys].filter((secret) => secret !== null),
    names: [...account.names, ...names],
  }
}

function libraryNames(): string[] {
  // Profile and libraries are read apart, so that a failure of one still leaves the names from the
  // other to be redacted.
  const profile = orNull(getProfile)
  const libraries = orNull(listLibraries) ?? []
  return [
    // Every personal library has the same name, by which the log tells it from the others.
    ...libraries.filter(({ kind }) => kind !== 'personal').map(({ name }) => name),
    ...(profile ? [profile.displayName, profile.deviceName] : []),
  ]
}

/** The host of the person's own AI server, unless that is this computer. */
function ownServerNames(): string[] {
  const address = orNull(getAiBaseUrl)
  // A null address means that none is set or that it couldn't be read; either way there is no host
  // to add.
  const host = address === null ? null : foreignHost(address)
  return host === null ? [] : [host]
}

export function systemLanguage(): string {
  // A rule for plurals is made at once; one for dates would hold up every start.
  return orNull(() => new Intl.PluralRules().resolvedOptions().locale) ?? 'unknown'
}

function databaseSize(): number {
  // Expects the database itself first in the set, with its companion files after it.
  const [database, ...companions] = dbFileSet()
  // Companion files may be absent and then count as 0. The database must exist: its statSync
  // throws, and orNull makes the whole size null, shown as "unknown". With 4,096 bytes, a
  // companion of 1,000 and a missing one, the sum is 5,096.
  const sizes = companions.map((path) => statSync(path, { throwIfNoEntry: false })?.size ?? 0)
  return sizes.reduce((sum, size) => sum + size, statSync(database).size)
}

function freeSpace(): number {
  // bavail counts the blocks open to ordinary users, which can be fewer than all free ones. Times
  // the block size it gives bytes: 1,000,000 blocks of 4,096 are reported as "3.8 GB".
  const { bavail, bsize } = statfsSync(dataFolder())
  return bavail * bsize
}

/**
 * Works for synchronous readers only: the rejection of a returned promise would pass it by. The
 * caller can't tell a failure from a reader that itself returned null.
 */
function orNull<Value>(read: () => Value): Value | null {
  try {
    return read()
  } catch {
    return null
  }
}
