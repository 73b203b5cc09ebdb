/*
 * Carries blocks and their versions between the database and a bundle. Going out, `ids` picks the
 * rows of blocks that aren't deleted and `entry` turns a row into a bundle entry. Coming in,
 * `check` refuses entries that can't be stored and `insert` writes the rest under the ids from the
 * shared map. Blocks have to be inserted before their versions, which find their owner through
 * that map.
 */
import { insertRow } from '../../storage/rows.ts'
import { parseTags } from '../../storage/storedLists.ts'
import { rowToAiMarker } from '../../storage/versionRecords.ts'
import {
  assertId,
  assertIdOrNone,
  assertMembers,
  checkMarker,
  ratingOf,
  tagsJson,
  timeOf,
  timeOrNone,
} from './fields.ts'
import { type BundleKind, readStored } from './kind.ts'
import { markerColumns } from './markers.ts'

/**
 * Columns are named with their table because the versions' query joins a second one. A version is
 * selected by the state of its block.
 */
const LIVE = 'blocks.workspace_id = :library AND blocks.deleted_at IS NULL'

export const blocks: BundleKind = {
  list: 'blocks',
  thing: 'block',
  table: 'blocks',
  ids: `SELECT rowid AS number FROM blocks WHERE ${LIVE} ORDER BY created_at, rowid`,
  // The favorite flag is a number in the table and a boolean in the bundle; `insert` turns it
  // back, and anything but `true` becomes 0.
  entry: (row, target) => ({
    id: row.id,
    type: row.type,
    name: row.name,
    content: readStored(row.content, target),
    tags: parseTags(String(row.tags)),
    folderId: row.folder_id,
    archivedAt: row.archived_at,
    rating: row.rating,
    favorite: row.favorite !== 0,
    scopedToPromptId: row.scoped_to_prompt_id,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }),
  // Tags, rating and `archivedAt` aren't checked, since `insert` can do without them: an
  // `archivedAt` of "soon", for example, is stored as null.
  check: (_bundle, source) => (block) => {
    assertId(block.id, 'block id', source)
    assertIdOrNone(block.folderId, 'block folderId', source)
    assertIdOrNone(block.scopedToPromptId, 'block scopedToPromptId', source)
    const texts = ['type', 'name', 'content']
    assertMembers(block, 'block', { texts, times: ['createdAt', 'updatedAt'] })
  },
  texts: ['content'],
  // Folders and prompts are looked up, not stored, so their ids must be in the map already. That
  // includes prompts, which stand behind blocks in the list of kinds. An unknown folder leaves the
  // block in none.
  insert({ db, library, bundle, ids, summary }) {
    for (const block of bundle.blocks) {
      insertRow(db, 'blocks', {
        id: ids.store('blocks', block.id),
        workspace_id: library.id,
        type: String(block.type),
        name: String(block.name),
        content: String(block.content),
        tags: tagsJson(block.tags),
        folder_id: ids.find('folders', block.folderId),
        archived_at: timeOrNone(block.archivedAt),
        rating: ratingOf(block.rating),
        favorite: Number(block.favorite === true),
        // A block whose prompt isn't here becomes one of the library.
        scoped_to_prompt_id: ids.find('prompts', block.scopedToPromptId),
        created_at: timeOf(block.createdAt),
        updated_at: timeOf(block.updatedAt),
      })
      summary.blocks++
    }
  },
}

export const blockVersions: BundleKind = {
  list: 'blockVersions',
  thing: 'block version',
  table: 'block_versions',
  ids: `SELECT versions.rowid AS number FROM blocks
    JOIN block_versions AS versions ON versions.block_id = blocks.id
    WHERE ${LIVE} ORDER BY versions.created_at, versions.rowid`,
  entry: (row, target) => ({
    id: row.id,
    blockId: row.block_id,
    name: row.name,
    type: row.type,
    content: readStored(row.content, target),
    tags: parseTags(String(row.tags)),
    aiAssist: rowToAiMarker(row as Parameters<typeof rowToAiMarker>[0]),
    createdAt: row.created_at,
  }),
  // In a backup `checkMarker` may set the version's marker to null, so this has to run before
  // `insert` reads it.
  check: (_bundle, source) => (version) => {
    assertId(version.id, 'block version id', source)
    assertId(version.blockId, 'block version blockId', source)
    checkMarker(version, source)
    assertMembers(version, 'block version', { texts: ['name', 'type', 'content'] })
  },
  texts: ['content'],
  insert(target) {
    const { db, bundle, ids, summary } = target
    for (const version of bundle.blockVersions) {
      // A version without its block is left out and not counted. The row names no library, as it
      // belongs to one through its block.
      const blockId = ids.find('blocks', version.blockId)
      if (!blockId) continue
      insertRow(db, 'block_versions', {
        id: ids.store('blockVersions', version.id),
        block_id: blockId,
        name: String(version.name),
        type: String(version.type),
        content: String(version.content),
        tags: tagsJson(version.tags),
        ...markerColumns(version, target),
        created_at: timeOf(version.createdAt),
      })
      summary.blockVersions++
    }
  },
}
