/*
 * Gathers the ten kinds of bundle entries into one ordered list.
 */
import type { BundleList } from '../bundle.ts'
import { expectedOutputs, notes } from './attached.ts'
import { blocks, blockVersions } from './blocks.ts'
import { folders } from './folders.ts'
import type { BundleKind } from './kind.ts'
import { prompts } from './prompts.ts'
import { promptVersions } from './promptVersions.ts'
import { promptFileVersions, skillFiles } from './skillFiles.ts'
import { variables } from './variables.ts'

/**
 * The order of these keys becomes that of `BUNDLE_KINDS`. The type demands an entry for each
 * `BundleList`, so a forgotten one doesn't compile.
 */
const KINDS: Record<BundleList, BundleKind> = {
  folders,
  blocks,
  blockVersions,
  prompts,
  promptVersions,
  skillFiles,
  promptFileVersions,
  variables,
  notes,
  expectedOutputs,
}

/** In the order of the file. */
export const BUNDLE_KINDS = Object.values(KINDS)
