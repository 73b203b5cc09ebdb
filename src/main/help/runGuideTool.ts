/** Answers questions about the application from its guides, for chat and for AI apps. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { latestBuild } from '../../platform/window/pages.ts'
import { type GuideReader, guideSearchResult } from '../../shared/help/answer.ts'
import type { HelpSearchEntry } from '../../shared/help/entries.ts'
import type { HelpSearch } from '../../shared/help/search.ts'
import { APP_FOLDER } from '../appFolder.ts'

type Guides = { entries: readonly HelpSearchEntry[]; search: HelpSearch }

/** Read when first asked for. */
let guides: Promise<Guides> | null = null

export async function runGuideTool(question: string, reader: GuideReader): Promise<string> {
  guides ??= readGuides().catch((cause) => {
    // They may be there for the next question.
    guides = null
    throw new Error("The guides couldn't be searched.", { cause })
  })
  const { entries, search } = await guides
  return guideSearchResult(search, entries, question, reader)
}

async function readGuides(): Promise<Guides> {
  // The page searches the same file.
  const file = join(latestBuild(APP_FOLDER), 'help', 'search.json')
  const entries: HelpSearchEntry[] = JSON.parse(await readFile(file, 'utf8'))
  const { createHelpSearch } = await import('../../shared/help/search.ts')
  return { entries, search: createHelpSearch(entries) }
}
