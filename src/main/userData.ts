/** Where this person's data folder lies. It is settled before anything reads or writes in it. */

import { existsSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { isDataFolderInUse } from '../platform/singleInstance.ts'
import { setDataFolder } from './dataFolder.ts'

export const USER_DATA_DIR_ENV = 'BRINDLEWICK_USER_DATA_DIR'

const FOLDER_NAME = 'Brindlewick'
const FORMER_FOLDER_NAME = 'marrow-gate'

interface UserDataPlace {
  platform: NodeJS.Platform
  home: string
  env: NodeJS.ProcessEnv
  join: (...parts: string[]) => string
}

interface UserDataPaths {
  dir: string
  /** The folder under the application's former name; null when the person chose a folder. */
  legacyDir: string | null
}

export function resolveUserDataPaths({ platform, home, env, join }: UserDataPlace): UserDataPaths {
  const chosen = env[USER_DATA_DIR_ENV]
  if (chosen) return { dir: chosen, legacyDir: null }
  const base =
    platform === 'win32'
      ? join(home, 'AppData', 'Roaming')
      : platform === 'darwin'
        ? join(home, 'Library', 'Application Support')
        : env.XDG_CONFIG_HOME || join(home, '.config')
  return { dir: join(base, FOLDER_NAME), legacyDir: join(base, FORMER_FOLDER_NAME) }
}

export function pinRealUserDataPath() {
  setDataFolder(settleUserData(resolveUserDataPaths(placeOf(process.env))))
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
