// A bundle carries a whole library as one JSON file: the items, list by list, the files of
// expected outputs, and, of one's own library, the settings.

import type { AiRun } from '../../shared/ai/runs.ts'
import { AppError } from '../../shared/errors.ts'
import type { WaitingFile } from '../library/attachments.ts'

export const BUNDLE_FORMAT = 'brindlewick/workspace-bundle/v2'

/** In the order of the file, which is also the order in which they are checked and stored. */
export const BUNDLE_LISTS = [
  'folders',
  'blocks',
  'blockVersions',
  'prompts',
  'promptVersions',
  'skillFiles',
  'promptFileVersions',
  'variables',
  'notes',
  'expectedOutputs',
] as const
export type BundleList = (typeof BUNDLE_LISTS)[number]

/** Libraries without Skill files have none of these lists. */
export const OPTIONAL_LISTS: readonly BundleList[] = ['skillFiles', 'promptFileVersions']

export type Entry = Record<string, unknown>

export type Bundle = Record<BundleList, Entry[]> & {
  /** By their refs. They lie on the disk from the moment they are read, without a name yet. */
  attachments: Map<string, WaitingFile>
  /** One's other computers may be in that team, and have the items in its library. */
  ofTeam: boolean
  /** What prompts and their versions name of blocks that were deleted. */
  deletedBlocks: string[]
  /** Stored as they are: every reader cleans them. */
  settings: Entry
  config: Entry
  aiRuns: AiRun[]
}

/** A file that can't be imported; the sentence is for the person. */
export class BundleImportError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** What a backup holds was in a library once, so it is judged more mildly than a chosen file. */
export type BundleSource = 'file' | 'backup'
