/** The libraries on this computer: the personal one, and the team libraries made or joined here. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { isDeepStrictEqual } from 'node:util'
import { cutText } from '../../shared/cutText.ts'
import { AppError } from '../../shared/errors.ts'
import {
  type AiAppAccess,
  type Library,
  type LibraryRole,
  type LibrarySettings,
  PERSONAL_LIBRARY_ID,
} from '../../shared/items.ts'
import {
  DEFAULT_TEAM_AI_APP_CHANGES_PER_HOUR,
  MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES,
  READ_ONLY_FOR_AI_APPS,
  READER_CANNOT_EDIT,
} from '../../shared/libraries.ts'
import { getDb } from './database.ts'
import { thisDeviceId } from './device.ts'
import { ensureIdentity } from './identity.ts'
import { isAiAppRequest } from './requestContext.ts'
import { runInTransaction } from './transactions.ts'

const MAX_LIBRARY_NAME_LENGTH = 120

const DEFAULT_TEAM_LIBRARY_SETTINGS: LibrarySettings = {
  aiAppAccess: 'read-only',
  attachmentMaxBytes: MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES,
  aiAppChangesPerHour: DEFAULT_TEAM_AI_APP_CHANGES_PER_HOUR,
}

/** A rule of a library that refuses what was asked. */
export class LibraryRuleError extends AppError {}

export const LIBRARY_MESSAGES = {
  readerCannotEdit: READER_CANNOT_EDIT,
  ownerOnlyRestore: 'Only a library owner can restore deleted items.',
  ownerOnlyExport: 'Only a library owner can export this library.',
  ownerOnlyImport: 'Only a library owner can import into this library.',
  ownerOnlySettings: 'Only a library owner can change library settings.',
  aiAppReadOnly: READ_ONLY_FOR_AI_APPS,
  aiAppRateLimited: 'Too many changes from an AI app. Try again later.',
  teamAttachmentTooLarge: 'Attachments in team libraries can be up to 25 MB.',
  personalNotDeletable: 'Your personal library can’t be removed.',
  personalNotRenamable: 'Your personal library can’t be renamed.',
  libraryNotFound: 'Library not found',
} as const

export function isPersonalLibrary(libraryId: string): boolean {
  return libraryId === PERSONAL_LIBRARY_ID
}

export function getLibrary(libraryId: string, db: DatabaseSync = getDb()): Library | null {
  const row = db.prepare('SELECT * FROM libraries WHERE id = ?').get(libraryId)
  return row ? rowToLibrary(row as LibraryRow) : null
}

export function requireLibrary(db: DatabaseSync, libraryId: string): Library {
  const library = getLibrary(libraryId, db)
  if (!library) throw new LibraryRuleError(404, LIBRARY_MESSAGES.libraryNotFound)
  return library
}

/** The personal library first, then the others in the order of their making. */
export function listLibraries(db: DatabaseSync = getDb()): Library[] {
  const rows = db
    .prepare("SELECT * FROM libraries ORDER BY kind <> 'personal', created_at, rowid")
    .all()
  return rows.map((row) => rowToLibrary(row as LibraryRow))
}

/** A library that is off for AI apps doesn't exist for them. */
export function isLibraryVisible(libraryId: string, db: DatabaseSync = getDb()): boolean {
  const library = getLibrary(libraryId, db)
  return library !== null && aiAppAccessFor(library) !== 'off'
}

/** The ids of the libraries that the current request may see. */
export function visibleScope(db: DatabaseSync = getDb()): string[] {
  return listLibraries(db)
    .filter((library) => aiAppAccessFor(library) !== 'off')
    .map((library) => library.id)
}

/** What the current request may do as an AI app; the limits of AI apps bind nobody else. */
export function aiAppAccessFor(library: Library): AiAppAccess {
  return isAiAppRequest() ? library.settings.aiAppAccess : 'full'
}

export function createLibrary(input: { name: string }): Library {
  const db = getDb()
  const name = assertLibraryName(input.name)
  const id = randomUUID()
  runInTransaction(db, () => {
    ensureIdentity('team-library', db)
    // Read only now: making the keys can give this computer another id.
    const createdBy = thisDeviceId(db)
    insertTeamLibrary(db, { id, name, location: null, role: 'owner', createdBy })
  })
  return requireLibrary(db, id)
}

/** Puts a library that this person joins on this computer; its record follows by sync. */
export function adoptTeamLibrary(libraryId: string, givenName: string, location: string): Library {
  const db = getDb()
  const name = assertLibraryName(givenName)
  if (getLibrary(libraryId, db)) return setLibraryLocation(libraryId, location)
  insertTeamLibrary(db, { id: libraryId, name, location, role: 'reader', createdBy: null })
  return requireLibrary(db, libraryId)
}

type LibraryPatch = { name?: string; settings?: Partial<LibrarySettings> }

export function updateLibrary(libraryId: string, patch: LibraryPatch): Library {
  const db = getDb()
  const library = requireLibrary(db, libraryId)
  if (patch.name !== undefined) assertCanRename(library)
  const settings = normalizeSettingsPatch(patch.settings ?? {})
  if (Object.keys(settings).length > 0 && library.role !== 'owner') {
    throw new LibraryRuleError(403, LIBRARY_MESSAGES.ownerOnlySettings)
  }
  const name = patch.name === undefined ? library.name : assertLibraryName(patch.name)
  return saveLibrary(db, { ...library, name, settings: { ...library.settings, ...settings } })
}

/** Null: the library is kept on this computer only. */
export function setLibraryLocation(libraryId: string, location: string | null): Library {
  const db = getDb()
  const { kind } = requireLibrary(db, libraryId)
  return runInTransaction(db, () => {
    if (location !== null && kind === 'personal') ensureIdentity('personal-sync', db)
    // Read only now: making the keys can also change who the library was created by.
    return saveLibrary(db, { ...requireLibrary(db, libraryId), location })
  })
}

export function setLibraryConnected(libraryId: string, connected: boolean): Library {
  const db = getDb()
  return saveLibrary(db, { ...requireLibrary(db, libraryId), connected })
}

type SharedLibraryRecord = {
  name: string
  role: LibraryRole
  settings: LibrarySettings
  createdBy?: string | null
}

/** Takes over what a library's owners have signed. The personal library keeps its name and owner. */
export function applyLibraryRecord(libraryId: string, record: SharedLibraryRecord) {
  const db = getDb()
  const library = requireLibrary(db, libraryId)
  const shared = library.kind === 'team'
  const changed = {
    ...library,
    name: shared ? assertLibraryName(record.name) : library.name,
    role: shared ? record.role : 'owner',
    settings: {
      ...record.settings,
      attachmentMaxBytes: Math.max(1, cappedAttachmentLimit(record.settings.attachmentMaxBytes)),
    },
    createdBy: library.createdBy ?? record.createdBy ?? null,
  }
  // Each look into a shared folder comes by here.
  if (!isDeepStrictEqual(changed, library)) saveLibrary(db, changed)
}

function assertLibraryName(name: string): string {
  const trimmed = name.trim()
  if (trimmed === '') throw new LibraryRuleError(409, 'Give the library a name.')
  return cutText(trimmed, MAX_LIBRARY_NAME_LENGTH)
}

export function assertCanRename(library: Library) {
  if (library.kind === 'personal') {
    throw new LibraryRuleError(409, LIBRARY_MESSAGES.personalNotRenamable, 'PERSONAL_LIBRARY')
  }
  if (library.role !== 'owner') {
    throw new LibraryRuleError(403, 'Only a library owner can rename this library.')
  }
}

function normalizeSettingsPatch(patch: Partial<LibrarySettings>): Partial<LibrarySettings> {
  const settings: Partial<LibrarySettings> = {}
  if (patch.aiAppAccess !== undefined) settings.aiAppAccess = patch.aiAppAccess
  if (patch.attachmentMaxBytes !== undefined) {
    const limit = patch.attachmentMaxBytes
    if (!(Number.isFinite(limit) && limit >= 1)) {
      throw new LibraryRuleError(409, 'The attachment limit must be at least 1 byte.')
    }
    settings.attachmentMaxBytes = cappedAttachmentLimit(limit)
  }
  if (patch.aiAppChangesPerHour !== undefined) {
    const limit = patch.aiAppChangesPerHour
    if (limit !== null && !(Number.isFinite(limit) && limit >= 1)) {
      throw new LibraryRuleError(409, 'The AI app limit must be at least 1 change an hour.')
    }
    settings.aiAppChangesPerHour = limit === null ? null : Math.floor(limit)
  }
  return settings
}

function cappedAttachmentLimit(bytes: number): number {
  return Math.min(Math.floor(bytes), MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES)
}

type NewTeamLibrary = Pick<Library, 'id' | 'name' | 'location' | 'role' | 'createdBy'>

function insertTeamLibrary(db: DatabaseSync, library: NewTeamLibrary) {
  const now = new Date().toISOString()
  const { aiAppAccess, attachmentMaxBytes, aiAppChangesPerHour } = DEFAULT_TEAM_LIBRARY_SETTINGS
  db.prepare(`
    INSERT INTO libraries (id, name, kind, location, role, created_by, connected, ai_app_access,
      attachment_max_bytes, ai_app_changes_per_hour, created_at, updated_at)
    VALUES (?, ?, 'team', ?, ?, ?, 1, ?, ?, ?, ?, ?)`).run(
    library.id,
    library.name,
    library.location,
    library.role,
    library.createdBy,
    aiAppAccess,
    attachmentMaxBytes,
    aiAppChangesPerHour,
    now,
    now,
  )
}

function saveLibrary(db: DatabaseSync, library: Library): Library {
  db.prepare(`
    UPDATE libraries SET name = ?, location = ?, role = ?, created_by = ?, connected = ?,
      ai_app_access = ?, attachment_max_bytes = ?, ai_app_changes_per_hour = ?, updated_at = ?
    WHERE id = ?`).run(
    library.name,
    library.location,
    library.role,
    library.createdBy,
    library.connected ? 1 : 0,
    library.settings.aiAppAccess,
    library.settings.attachmentMaxBytes,
    library.settings.aiAppChangesPerHour,
    new Date().toISOString(),
    library.id,
  )
  return requireLibrary(db, library.id)
}

type LibraryRow = {
  id: string
  name: string
  kind: 'personal' | 'team'
  location: string | null
  role: LibraryRole
  created_by: string | null
  connected: number
  ai_app_access: AiAppAccess
  attachment_max_bytes: number
  ai_app_changes_per_hour: number | null
  created_at: string
  updated_at: string
}

function rowToLibrary(row: LibraryRow): Library {
  return {
    id: row.id,
    name: row.name,
    kind: row.kind,
    location: row.location,
    role: row.role,
    createdBy: row.created_by,
    // Where there is no folder, none can be out of reach.
    connected: row.location === null || row.connected === 1,
    settings: {
      aiAppAccess: row.ai_app_access,
      attachmentMaxBytes: row.attachment_max_bytes,
      aiAppChangesPerHour: row.ai_app_changes_per_hour,
    },
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}
