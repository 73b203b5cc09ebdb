/** How much each library holds, without a name or a text of any of it. */

import type { DatabaseSync } from 'node:sqlite'

/**
 * Counts rows table by table and merges the results into one set of numbers per library, which
 * countsLine then puts into a single line of text. These zeros are the starting point, so a
 * library with rows in just one table still gets a number for the others. The keys must equal the
 * column aliases in COUNTS: under a differing alias the 0 would stay and a stray field would join
 * it.
 */
const NO_COUNTS = {
  blocks: 0,
  archivedBlocks: 0,
  deletedBlocks: 0,
  embeddedBlocks: 0,
  prompts: 0,
  archivedPrompts: 0,
  deletedPrompts: 0,
  promptsFromBlocks: 0,
  markdownDocuments: 0,
  skills: 0,
  variables: 0,
  folders: 0,
  notes: 0,
  expectedOutputs: 0,
  chats: 0,
}
export type LibraryCounts = typeof NO_COUNTS

/**
 * A condition that holds is 1 in SQLite, so sum() counts the rows that meet it, and one pass over
 * a table gives several counts. They overlap: an archived block adds to both blocks and
 * archivedBlocks, a deleted one to deletedBlocks alone.
 */
const COUNTS: { table: string; columns: string }[] = [
  {
    table: 'blocks',
    columns: `
      sum(scoped_to_prompt_id IS NULL AND deleted_at IS NULL) AS blocks,
      sum(scoped_to_prompt_id IS NULL AND deleted_at IS NULL AND archived_at IS NOT NULL) AS archivedBlocks,
      sum(scoped_to_prompt_id IS NULL AND deleted_at IS NOT NULL) AS deletedBlocks,
      sum(scoped_to_prompt_id IS NOT NULL AND deleted_at IS NULL) AS embeddedBlocks`,
  },
  {
    table: 'prompts',
    columns: `
      sum(deleted_at IS NULL) AS prompts,
      sum(deleted_at IS NULL AND archived_at IS NOT NULL) AS archivedPrompts,
      sum(deleted_at IS NOT NULL) AS deletedPrompts,
      sum(deleted_at IS NULL AND save_mode = 'dynamic') AS promptsFromBlocks,
      sum(deleted_at IS NULL AND format = 'markdown') AS markdownDocuments,
      sum(deleted_at IS NULL AND skill IS NOT NULL) AS skills`,
  },
  { table: 'variables', columns: 'count(*) AS variables' },
  { table: 'folders', columns: 'count(*) AS folders' },
  { table: 'notes', columns: 'count(*) AS notes' },
  { table: 'expected_outputs', columns: 'count(*) AS expectedOutputs' },
  { table: 'chat_conversations', columns: 'count(*) AS chats' },
]

/** By library id; a library without anything in it is left out. */
export function countLibraries(db: DatabaseSync): Map<string, LibraryCounts> {
  const libraries = new Map<string, LibraryCounts>()
  for (const { table, columns } of COUNTS) {
    // SQL can't bind table or column names as parameters, so they are put into the text; they come
    // from the constants in COUNTS.
    const rows = db.prepare(`SELECT workspace_id, ${columns} FROM ${table} GROUP BY workspace_id`)
    for (const { workspace_id, ...counts } of rows.all()) {
      const id = String(workspace_id)
      // Adds to what earlier tables found: 3 variables, then 2 notes, end as variables 3, notes 2
      // and 0 elsewhere.
      libraries.set(id, { ...(libraries.get(id) ?? NO_COUNTS), ...counts })
    }
  }
  return libraries
}

export function countsLine(counts: LibraryCounts): string {
  return [
    `${counts.blocks} blocks (${counts.archivedBlocks} archived, ${counts.deletedBlocks} in Recently deleted, ${counts.embeddedBlocks} embedded in prompts)`,
    `${counts.prompts} prompts (${counts.archivedPrompts} archived, ${counts.deletedPrompts} in Recently deleted; ${counts.promptsFromBlocks} built from blocks, ${counts.markdownDocuments} Markdown documents, ${counts.skills} Skills)`,
    `${counts.variables} variables`,
    `${counts.folders} folders`,
    `${counts.notes} notes`,
    `${counts.expectedOutputs} expected outputs`,
    `${counts.chats} chats`,
  ].join('; ')
}
