/** A folder that the person has chosen, and the library that lies in it. */

import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { readCapped } from '../folder/files.ts'
import { locationFor } from '../folder/locations.ts'
import { LIBRARY_FILE, limits, TMP_DIR } from '../format/layout.ts'
import { type LibraryFile, verifyLibraryFile } from '../format/libraryFile.ts'
import type { FolderLocation } from '../host.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import { SyncError } from '../texts/syncError.ts'
import { offlineIfFails } from './folderOf.ts'
import { type Invite, isInviteOf, parseInvite } from './invite.ts'

/** Asking for a file has the cloud program fetch it, which takes a moment. */
const CLOUD_WAIT_MS = [250, 500, 1000, 2000, 4000]

const TEAM_ID_RE = /^[0-9a-f-]{36}$/

export type SharedLibrary = {
  location: string
  folder: FolderLocation
  file: LibraryFile
  invite: Invite | null
  /** Its id here. */
  libraryId: string
}

/** Refuses a folder that doesn't hold the library which the person was invited to. */
export async function openSharedLibrary(
  { location, invite: inviteText }: { location: string; invite?: string | undefined },
  isChosen = true,
): Promise<SharedLibrary> {
  const folder = await usableFolder(location)
  let bytes: Uint8Array
  try {
    bytes = await offlineIfFails(() => readLibraryFile(folder))
  } catch (error) {
    const meant = isChosen && isEmptyFolder(error) ? await libraryAt(location, inviteText) : null
    if (meant === null) throw error
    return openSharedLibrary({ location: meant, invite: inviteText }, false)
  }
  const invite = inviteText === undefined ? null : parseInvite(inviteText)
  const file = verifyLibraryFile(bytes, invite?.libraryId)
  // A team library has the same id here: it must not be able to name another library.
  if (!file || !(file.personal === true || TEAM_ID_RE.test(file.libraryId))) {
    throw new SyncError(409, invite ? SYNC_MESSAGES.inviteMismatch : SYNC_MESSAGES.folderMismatch)
  }
  if (invite && !isInviteOf(invite, file.creator.personId)) {
    throw new SyncError(409, SYNC_MESSAGES.inviteMismatch, 'INVITE_MISMATCH')
  }
  const libraryId = file.personal === true ? PERSONAL_LIBRARY_ID : file.libraryId
  return { location, folder, file, invite, libraryId }
}

const isEmptyFolder = (error: unknown) =>
  error instanceof SyncError && error.code === 'FOLDER_EMPTY'

/** Who chooses the folder above a library's, or one within it, means that one; of several, the invite's. */
async function libraryAt(location: string, invite: string | undefined): Promise<string | null> {
  const entries = await readdir(location, { withFileTypes: true }).catch(() => [])
  const inside = entries.filter((entry) => entry.isDirectory())
  const libraries = [dirname(location), ...inside.map(({ name }) => join(location, name))].filter(
    (folder) => existsSync(join(folder, LIBRARY_FILE)),
  )
  const libraryId = invite === undefined ? undefined : parseInvite(invite).libraryId
  const meant: string[] = []
  for (const folder of libraries) {
    const file = await readCapped(locationFor(folder), LIBRARY_FILE, limits.libraryBytes)
    // One that the cloud hasn't brought down may be it.
    if (typeof file === 'string' || verifyLibraryFile(file, libraryId)) meant.push(folder)
  }
  if (meant.length > 1) throw new SyncError(404, SYNC_MESSAGES.severalLibraries, 'FOLDER_EMPTY')
  return meant[0] ?? null
}

/** Refuses a folder that can't be written to. */
export async function usableFolder(location: string): Promise<FolderLocation> {
  // Any other path leads elsewhere after the next start.
  if (isAbsolute(location)) {
    const folder = locationFor(location)
    const probe = await folder.probe()
    if (probe.writable) return folder
    if (probe.isFull) throw new SyncError(503, probe.message, 'OFFLINE')
  }
  throw new SyncError(503, SYNC_MESSAGES.offline, 'OFFLINE')
}

/** Empty for a file that is too large to be one. */
export async function readLibraryFile(folder: FolderLocation): Promise<Uint8Array> {
  for (const waitMs of [...CLOUD_WAIT_MS, null]) {
    const bytes = await readCapped(folder, LIBRARY_FILE, limits.libraryBytes)
    if (bytes === 'too-large') return new Uint8Array()
    if (bytes === 'missing') {
      // What trying to write there has made doesn't belong into a folder of something else.
      await folder.removeEmptyFolders([TMP_DIR])
      throw new SyncError(404, SYNC_MESSAGES.folderEmpty, 'FOLDER_EMPTY')
    }
    if (bytes !== 'not-available') return bytes
    if (waitMs !== null) await wait(waitMs)
  }
  throw new SyncError(503, SYNC_MESSAGES.waitingForCloudToJoin, 'WAITING_FOR_CLOUD')
}
