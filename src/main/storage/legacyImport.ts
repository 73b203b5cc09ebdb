/** The oldest versions kept the library in JSON files: read once, into a new database, and left as they are. */

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { z } from 'zod'
import { AppError } from '../../shared/errors.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { isSafeId } from '../../shared/schemas/ids.ts'
import { dataFolder } from '../dataFolder.ts'
import { withTransaction } from './transactions.ts'

/**
 * Nothing has a default here: a block that lacks one of these fields stops the import. Fields that
 * aren't listed are dropped by the parse.
 */
const LegacyBlockSchema = z.object({
  id: z.string(),
  type: z.string(),
  name: z.string(),
  content: z.string(),
  createdAt: z.string(),
  updatedAt: z.string(),
})

/**
 * A default fills in for a missing field, not for null. So null passes in staticText and blockIds,
 * which are nullable, but is refused in description and tags.
 */
const LegacyPromptSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string().default(''),
  promptType: z.string(),
  tags: z.array(z.string()).default([]),
  saveMode: z.string(),
  staticText: z.string().nullable().default(null),
  blockIds: z.array(z.string()).nullable().default(null),
  createdAt: z.string(),
  updatedAt: z.string(),
})

/**
 * Either key may be missing, and other keys are dropped, so the config gives two settings rows at
 * most.
 */
const LegacyConfigSchema = z.object({ blockTypes: z.unknown(), promptTypes: z.unknown() }).partial()

export function migrateFromJson(db: DatabaseSync) {
  // One transaction spans the three files, so that a bad entry in a later one doesn't leave the
  // rows of an earlier one behind. Blocks go first, because the prompts need the map of their new
  // ids.
  withTransaction(db, () => {
    const blockIds = importBlocks(db)
    importPrompts(db, blockIds)
    importConfig(db)
  })
}

/** Gives the new ids of the blocks whose own are none: an export would be refused with those. */
function importBlocks(db: DatabaseSync): ReadonlyMap<string, string> {
  const newIds = new Map<string, string>()
  const insert = db.prepare(`
    INSERT INTO blocks (id, workspace_id, type, name, content, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  importEntries('blocks.json', LegacyBlockSchema, (block) => {
    if (!isSafeId(block.id)) newIds.set(block.id, randomUUID())
    insert.run(
      newIds.get(block.id) ?? block.id,
      PERSONAL_LIBRARY_ID,
      block.type,
      block.name,
      block.content,
      block.createdAt,
      block.updatedAt,
    )
  })
  return newIds
}

function importPrompts(db: DatabaseSync, newBlockIds: ReadonlyMap<string, string>) {
  const insert = db.prepare(`
    INSERT INTO prompts (id, workspace_id, name, description, prompt_type, tags, save_mode,
      static_text, block_ids, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
  importEntries('prompts.json', LegacyPromptSchema, (prompt) => {
    // Only replaced ids are in the map; others stay as they are. With old → new in the map,
    // ['old', 'k1'] becomes ['new', 'k1']. A prompt without a list gives undefined here and null
    // in its column.
    const blockIds = prompt.blockIds?.map((id) => newBlockIds.get(id) ?? id)
    insert.run(
      isSafeId(prompt.id) ? prompt.id : randomUUID(),
      PERSONAL_LIBRARY_ID,
      prompt.name,
      prompt.description,
      prompt.promptType,
      JSON.stringify(prompt.tags),
      prompt.saveMode,
      prompt.staticText,
      blockIds ? JSON.stringify(blockIds) : null,
      prompt.createdAt,
      prompt.updatedAt,
    )
  })
}

function importConfig(db: DatabaseSync) {
  const file = 'config.json'
  const found = readJson(file)
  if (found === undefined) return
  const config = LegacyConfigSchema.safeParse(found)
  // A list, a plain text or null ends here; an empty object passes and adds no rows.
  if (!config.success) throw importFailure(file, 'it holds no settings')
  const insert = db.prepare('INSERT INTO settings (key, value) VALUES (?, ?)')
  for (const [key, value] of Object.entries(config.data)) {
    // JSON.stringify gives no text for undefined, so there would be nothing to store. A null in
    // the file is kept, as the text null.
    if (value !== undefined) insert.run(key, JSON.stringify(value))
  }
}

function importEntries<Entry>(file: string, schema: z.ZodType<Entry>, add: (entry: Entry) => void) {
  const entries = readJson(file)
  if (entries === undefined) return
  if (!Array.isArray(entries)) throw importFailure(file, 'it holds no list')
  for (const [index, entry] of entries.entries()) {
    try {
      // The insert runs inside the try as well, so a row that the database refuses is also
      // reported with its entry, counted from 1.
      add(schema.parse(entry))
    } catch (error) {
      throw importFailure(file, `entry ${index + 1} can’t be read (${reason(error)})`)
    }
  }
}

/** Undefined when there is no such file. */
function readJson(file: string): unknown {
  // No JSON text parses to undefined, so callers can take it to mean a missing file. A file that
  // holds null is refused by them instead.
  const path = join(dataFolder(), file)
  if (!existsSync(path)) return undefined
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch (error) {
    throw importFailure(file, reason(error))
  }
}

function reason(error: unknown): string {
  if (error instanceof z.ZodError) {
    // A wrong second tag reads as "tags.1: " and the message; several problems are joined by
    // semicolons.
    return error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')
  }
  return error instanceof Error ? error.message : String(error)
}

/**
 * Returns the error for the caller to throw, so that the compiler sees the path end there.
 */
function importFailure(file: string, problem: string) {
  return new AppError(
    500,
    `Brindlewick can’t take over ${join(dataFolder(), file)}: ${problem}. Mend the file or move it to another folder, then start Brindlewick again.`,
  )
}
