/** A computer that once ran a pre-release keeps getting them: its channel is remembered in a file. */

import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export const UPDATE_CHANNEL_FILE = 'update-channel.txt'
const DEFAULT_CHANNEL = 'latest'

/** Which channel a build writes down, and which one it follows because an earlier build did. */
function updateChannelFor(
  currentVersion: string,
  remembered: string | null,
): { remember: string | null; read: string | null } {
  const preRelease = currentVersion.split('-')[1] ?? ''
  const word = preRelease.split('.')[0]
  return word ? { remember: word, read: null } : { remember: null, read: remembered }
}

/** Remembers this build's channel if it has one, and gives the one that its updates come from. */
export function followRememberedChannel(dataFolder: string, currentVersion: string): string {
  const file = join(dataFolder, UPDATE_CHANNEL_FILE)
  const remembered = readRememberedChannel(file)
  const { remember, read } = updateChannelFor(currentVersion, remembered)
  if (remember && remember !== remembered) {
    try {
      writeFileSync(file, `${remember}\n`)
    } catch {
      // This build still follows its channel.
    }
  }
  return read ?? remember ?? DEFAULT_CHANNEL
}

/** Whether this build's updates may be pre-releases, now or because of an earlier build. */
export function updatesIncludePrereleases(dataFolder: string, currentVersion: string): boolean {
  const remembered = readRememberedChannel(join(dataFolder, UPDATE_CHANNEL_FILE))
  const { remember, read } = updateChannelFor(currentVersion, remembered)
  return remember !== null || read !== null
}

function readRememberedChannel(file: string): string | null {
  try {
    return readFileSync(file, 'utf8').trim() || null
  } catch {
    return null
  }
}
