/** What a computer does in the story of a theft: it answers its window, by the routes that the server has. */

import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { DatabaseSync } from 'node:sqlite'
import type { Request, RequestHandler, Response, Router } from 'express'
import { kitRoutes } from '../../../src/main/api/routes/kits.ts'
import { libraryRoutes } from '../../../src/main/api/routes/libraries.ts'
import { overviewRoutes } from '../../../src/main/api/routes/overview.ts'
import { syncRoutes } from '../../../src/main/api/routes/sync.ts'
import { createBlock, getBlocks } from '../../../src/main/library/blocks/blocks.ts'
import { listNotifications } from '../../../src/main/notices/notifications.ts'
import { closeDb } from '../../../src/main/storage/database.ts'
import { getIdentityStatus, getProfile } from '../../../src/main/storage/identity.ts'
import { runAsClient } from '../../../src/main/storage/requestContext.ts'
import { testKeystore } from '../../../src/main/storage/testLibrary.ts'
import { membersOf } from '../../../src/main/sync/answers/members.ts'
import { installLibraryNotifications } from '../../../src/main/sync/answers/notifications.ts'
import { getLibrariesOverview } from '../../../src/main/sync/answers/overview.ts'
import { syncedLibraryIds } from '../../../src/main/sync/answers/syncStatus.ts'
import { primaryAction } from '../../../src/main/sync/flows/memberActions.ts'
import { limits, requestPath } from '../../../src/main/sync/format/layout.ts'
import {
  type JoinRequest,
  parseRequest,
  requestDevicePublic,
} from '../../../src/main/sync/format/requests.ts'
import { installSyncHost } from '../../../src/main/sync/host.ts'
import { syncLibrary } from '../../../src/main/sync/pass.ts'
import { AppError } from '../../../src/shared/errors.ts'
import { setChance } from '../../support/ownWorld.ts'
import { reopen } from '../sync/lifeTasks.ts'
import { bring, layFolders, memoryFolder, takeWritten, type Written } from './memoryFolders.ts'

installLibraryNotifications()

const handlers = new Map<string, RequestHandler>()
const router = Object.fromEntries(
  ['get', 'post', 'patch', 'put', 'delete'].map((method) => [
    method,
    (path: string, handle: RequestHandler) =>
      handlers.set(`${method.toUpperCase()} ${path}`, handle),
  ]),
)
for (const route of [...syncRoutes, ...kitRoutes, ...libraryRoutes, ...overviewRoutes]) {
  route.mount(router as unknown as Router)
}

// Nothing here has to outlive a power cut, and waiting for the disk takes most of a story's time.
fs.fsyncSync = () => {}
syncBuiltinESMExports()
const { exec } = DatabaseSync.prototype
DatabaseSync.prototype.exec = function (this: DatabaseSync, sql: string) {
  exec.call(this, sql.replace(/(?<=PRAGMA synchronous = )\w+/, 'OFF'))
}

/** Switched on with a disk and shared folders. */
export async function open(disk: string, seed: number, folders: readonly Written[]) {
  await reopen(disk, seed)
  layFolders(folders)
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: memoryFolder,
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
}

type Answer = { answer?: unknown; refusal?: string }

/** Also gives what was written, and this computer's id, which may be another one now. */
export async function ask(
  seed: number,
  route: string,
  ids: Record<string, string>,
  body: object | undefined,
) {
  setChance(seed)
  const answer = await answerOf(route, ids, body)
  return { ...answer, written: takeWritten(), deviceId: getProfile().deviceId }
}

/** A refusal is an answer; anything else that fails is a fault. */
async function answerOf(
  route: string,
  ids: Record<string, string>,
  body: object | undefined,
): Promise<Answer> {
  let answer: unknown
  const response = {
    status: () => response,
    json(value: unknown) {
      answer = value
    },
    end() {},
  }
  const request = { params: ids, query: ids, body } as unknown as Request
  try {
    await runAsClient('renderer', () =>
      handlers.get(route)!(request, response as unknown as Response, () => {}),
    )
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    return { refusal: error.message }
  }
  const { error } = (answer ?? {}) as { error?: { message: string } }
  return error ? { refusal: error.message } : { answer }
}

/**
 * An altered program gives a member the keys of whoever asks, and the member's computers stay: nobody notices. A
 * sound one takes them out.
 */
export async function resetQuietly(
  seed: number,
  libraryId: string,
  deviceId: string,
  memberId: string,
): Promise<Written[]> {
  setChance(seed)
  await primaryAction(libraryId, async ({ location, syncId }) => {
    const bytes = await location!.read(requestPath(deviceId), limits.requestBytes)
    const request = parseRequest(bytes, syncId) as JoinRequest
    const { identity, certificate } = request
    return [
      {
        type: 'reset-identity',
        memberId,
        identity: identity!,
        device: requestDevicePublic(request),
        certificate: certificate!,
        revokeOthers: false,
      },
    ]
  })
  return takeWritten()
}

/** The cloud brings something, and the timer does its work. Gives what has been written since the last time. */
export async function sync(seed: number, brought: readonly Written[]): Promise<Written[]> {
  setChance(seed)
  bring(brought)
  for (const libraryId of syncedLibraryIds()) await syncLibrary(libraryId)
  return takeWritten()
}

/** All that its screens show of sharing. */
export function look() {
  const { libraries } = getLibrariesOverview()
  return {
    deviceId: getProfile().deviceId,
    hasKeys: getIdentityStatus().exists,
    entries: libraries.map((entry) => ({
      ...entry,
      members: entry.library.location ? membersOf(entry.library.id) : [],
    })),
    notices: listNotifications(),
  }
}

export type Look = ReturnType<typeof look>
export type Entry = Look['entries'][number]

export function write(libraryId: string, text: string) {
  createBlock({ type: 'Task', name: text, content: text }, libraryId)
}

export function texts(): string[] {
  return getBlocks(getLibrariesOverview().libraries.map(({ library }) => library.id)).map(
    ({ name }) => name,
  )
}

/** Its disk may be copied now, or another one put in. */
export function close() {
  closeDb()
}
