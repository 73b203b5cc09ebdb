/** Where this person's data folder lies. It is settled before anything reads or writes in it. */

import { existsSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { isDataFolderInUse } from '../platform/singleInstance.ts'
import {
  resolveUserDataPaths,
  USER_DATA_DIR_ENV,
  type UserDataPaths,
  type UserDataPlace,
} from '../shared/userDataPaths.ts'
import { setDataFolder } from './dataFolder.ts'

export function pinRealUserDataPath() {
  // Other programs get it too, and run in folders of their own.
  setDataFolder(resolve(settleUserData(resolveUserDataPaths(placeOf(process.env)))))
}

/** Where other programs of ours look for the library when nothing tells them its folder. */
export function standardDataFolder(): string {
  return resolveUserDataPaths(placeOf({ ...process.env, [USER_DATA_DIR_ENV]: '' })).dir
}

function placeOf(env: NodeJS.ProcessEnv): UserDataPlace {
  return { platform: process.platform, home: homedir(), env, join }
}

/** Moves the former folder to the new name when only it exists, and gives the folder to use. */
export function settleUserData({ dir, legacyDir }: UserDataPaths): string {
  if (!legacyDir || existsSync(dir) || !existsSync(legacyDir)) return dir
  // A copy that could not move its folder works in it under the former name.
  if (isDataFolderInUse(legacyDir)) return legacyDir
  try {
    renameSync(legacyDir, dir)
    return dir
  } catch (error) {
    console.error(`[Brindlewick] Failed to migrate ${legacyDir} → ${dir}:`, error)
    // The person's library is still there. An empty new folder would hide it for good.
    return existsSync(dir) ? dir : legacyDir
  }
}
