/** Files that a power cut leaves either whole or not there. */

import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname } from 'node:path'

/** Writes a file whole: whoever finds its name finds all of its bytes. */
export function writeWholeFile(path: string, bytes: Uint8Array) {
  const draft = `${path}.tmp`
  try {
    writeFileSync(draft, bytes, { flush: true })
    moveDurably(draft, path)
  } finally {
    rmSync(draft, { force: true })
  }
}

/** The file must have been flushed before: some disks keep a new name and lose the bytes. */
export function moveDurably(from: string, to: string) {
  renameSync(from, to)
  flushFolder(dirname(to))
}

/** Gives a flushed file its final name, and fails when that name is taken. */
export function publishExclusively(draft: string, path: string) {
  try {
    linkSync(draft, path)
    rmSync(draft)
  } catch (error) {
    // Some memory sticks and network folders know no links.
    if (existsSync(path)) throw error
    renameSync(draft, path)
  }
  flushFolder(dirname(path))
}

export function flushFile(path: string) {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

function flushFolder(path: string) {
  // Windows opens no folders as files, and writes new names through by itself.
  if (process.platform === 'win32') return
  const folder = openSync(path, 'r')
  try {
    fsyncSync(folder)
  } finally {
    closeSync(folder)
  }
}
