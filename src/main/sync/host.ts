/** What sync is given by the program around it, once, before the database opens. */

import type { Keystore } from '../../platform/keystore.ts'
import type { Leave } from '../library/removeLibrary.ts'
import type { MemberListRecord } from './format/records.ts'

export type SyncHost = {
  keystore: Keystore
  now: () => Date
  /** Gives the store of one shared folder. Nothing is read or made by that. */
  openFolder: (root: string) => FolderLocation
  /** Whether updates of this version may be pre-releases. */
  takesPreReleases: (appVersion: string) => boolean
  /**
   * Into the person's own library: what nobody else has of one that was deleted for everyone, by its member list.
   * If there is anything, the library leaves in the same write, and this gives true.
   */
  copyDeleted: (
    libraryId: string,
    chain: readonly MemberListRecord[],
    leave: Leave,
  ) => Promise<unknown>
}

/** The files of one shared folder. Each call may fail with a `LocationError`. */
export interface FolderLocation {
  readonly root: string
  /**
   * Every file below a folder such as "record/", at any depth, sorted by path; "" is the whole. Those that
   * may rest are looked at every few minutes, and after `noteChange`.
   */
  list(prefix: string, mayRest?: (file: ListedFile) => boolean): Promise<ListedFile[]>
  /** Somebody has changed something; null: it may be anything. */
  noteChange(path: string | null): void
  /** Fails with "too-large" for a file of more bytes, without reading it. */
  read(path: string, maxBytes: number): Promise<Uint8Array>
  /** Whole or not at all. To create what is there already fails with "exists". */
  write(path: string, bytes: Uint8Array, mode: 'create' | 'replace'): Promise<void>
  /** A file that isn't there counts as removed. */
  remove(path: string): Promise<void>
  /** Removes folders that hold nothing but what systems leave there. */
  removeEmptyFolders(folders: readonly string[]): Promise<void>
  probe(): Promise<FolderProbe>
}

/**
 * A changed file has another `tag`. Some cloud programs give a file its size and time before its bytes:
 * only `changedAt` tells when those came, which no program can set.
 */
export type ListedFile = {
  path: string
  size: number
  modifiedAt: number
  changedAt: number
  tag: string
}

export type FolderProbe =
  | { ok: true; writable: true; message?: undefined }
  | { ok: boolean; writable: false; isFull?: boolean; message: string }

export class LocationError extends Error {
  override name = 'LocationError'
  /** "not-available": it is there, but the cloud hasn't brought it down. "full": there is no space left. */
  readonly code: 'io' | 'not-found' | 'not-available' | 'exists' | 'too-large' | 'full'

  constructor(code: LocationError['code'], message: string) {
    super(message)
    this.code = code
  }
}

let installed: SyncHost | null = null

export function installSyncHost(host: SyncHost | null) {
  installed = host
}

export function syncHost(): SyncHost {
  if (!installed) throw new Error('Sync has not been installed: call installSyncHost() first.')
  return installed
}
