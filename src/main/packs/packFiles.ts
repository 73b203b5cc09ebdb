/*
 * Finds the folder of the built-in packs and reads one of them from it, afresh at each call.
 */
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type PackMeta, packFilename, readPackMeta } from '../../shared/packs.ts'
import type { Bundle } from '../bundles/bundle.ts'
import { parseBundle } from '../bundles/read/readBundle.ts'

export type Pack = { meta: PackMeta; bundle: Bundle }

/**
 * Counts the starting folder too: from src/main/packs, the fourth one looked in is the folder that
 * holds src.
 */
const MOST_FOLDERS = 4

/** The packs lie among the application's files, some folders above this one. */
function packsDir(): string {
  let folder = import.meta.dirname
  for (let count = 0; count < MOST_FOLDERS; count++) {
    const packs = join(folder, 'content', 'packs')
    if (existsSync(packs)) return packs
    folder = dirname(folder)
  }
  throw new Error('The block packs were not found.')
}

export function loadBuiltIn(id: string): Pack {
  const text = readFileSync(join(packsDir(), id, packFilename(id)), 'utf8')
  const bundle = parseBundle(text)
  const meta = readPackMeta(bundle)
  // Also catches a file without readable details, as its id is then undefined.
  if (meta?.id !== id) throw new Error(`The ${id} pack file is missing its details.`)
  return { meta, bundle }
}
