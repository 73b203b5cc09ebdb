/**
 * The feed behind the lists on screen: triggers write down what changed, one row for each
 * thing with a number that only grows, so a refresh reads just what is newer than its last.
 * Where a list can't be mended from such rows (something left it for good, or a library
 * came or went), the generation rises and the reader takes the whole list again.
 */

import { randomBytes } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { hasColumn } from './extendSchema.ts'
import { changesAny, replaceTrigger, type Trigger, words } from './triggers.ts'

/** Safe to repeat. The step that gives prompts their Skill fields runs it again to watch those. */
export function installListChanges(db: DatabaseSync) {
  db.prepare('INSERT OR IGNORE INTO list_change_state VALUES (1, ?, 1)').run(
    randomBytes(8).toString('hex'),
  )
  const skillColumns = hasColumn(db, 'prompts', 'skill') ? SKILL_COLUMNS : []
  for (const trigger of itemTriggers(skillColumns)) replaceTrigger(db, trigger)
}

export function installFileListChanges(db: DatabaseSync) {
  for (const trigger of belongingTriggers('prompt_files', 'prompt', 'prompt_id')) {
    replaceTrigger(db, trigger)
  }
}

const BUMP = 'UPDATE list_change_state SET generation = generation + 1'

/** Any change to what the used-by lists of variables are worked out from. */
const VARIABLES_USED = record('vars', "'*'")

/** The columns of a prompt in which variables may stand, or that decide whether they count. */
const VARIABLE_COLUMNS = words(
  'id name workspace_id archived_at deleted_at format save_mode static_text block_ids',
)
const SKILL_COLUMNS = words('prompt_type description skill')

/** The names by which a reader tells whether this file keeps the feed. */
export const LIST_CHANGE_TRIGGERS = itemTriggers([]).map(({ name }) => name)

function itemTriggers(skillColumns: readonly string[]): Trigger[] {
  return [
    ...blockTriggers(),
    ...promptTriggers(skillColumns),
    ...belongingTriggers('folders', 'folder', 'id'),
    ...belongingTriggers('variables', 'variable', 'id'),
    ...belongingTriggers('block_versions', 'block', 'block_id'),
    ...belongingTriggers('prompt_versions', 'prompt', 'prompt_id'),
    ...ratingTriggers(),
    ...libraryTriggers(),
  ]
}

function blockTriggers(): Trigger[] {
  return [
    {
      name: 'list_changes_blocks_insert',
      after: 'INSERT ON blocks',
      run: [...record('block', 'NEW.id'), ...record('block-rating', 'NEW.id'), ...VARIABLES_USED],
    },
    {
      name: 'list_changes_blocks_update',
      after: 'UPDATE ON blocks',
      run: recordBoth('block', 'id'),
    },
    {
      name: 'list_changes_blocks_update_usage',
      after: 'UPDATE ON blocks',
      when: changesAny(
        words('id name content workspace_id archived_at deleted_at scoped_to_prompt_id'),
      ),
      run: VARIABLES_USED,
    },
    {
      name: 'list_changes_blocks_update_rating',
      after: 'UPDATE ON blocks',
      when: changesAny(['id', 'rating', 'deleted_at']),
      run: recordBoth('block-rating', 'id'),
    },
    {
      name: 'list_changes_blocks_delete',
      after: 'DELETE ON blocks',
      run: [
        ...record('block', 'OLD.id'),
        ...record('block-rating', 'OLD.id'),
        ...VARIABLES_USED,
        BUMP,
      ],
    },
    moveTrigger('blocks'),
  ]
}

function promptTriggers(skillColumns: readonly string[]): Trigger[] {
  return [
    {
      name: 'list_changes_prompts_insert',
      after: 'INSERT ON prompts',
      run: [...record('prompt', 'NEW.id'), ...recordBlocksOf('NEW'), ...VARIABLES_USED],
    },
    {
      name: 'list_changes_prompts_update',
      after: 'UPDATE ON prompts',
      run: recordBoth('prompt', 'id'),
    },
    {
      name: 'list_changes_prompts_update_vars',
      after: 'UPDATE ON prompts',
      when: changesAny([...VARIABLE_COLUMNS, ...skillColumns]),
      run: VARIABLES_USED,
    },
    {
      name: 'list_changes_prompts_update_usage',
      after: 'UPDATE ON prompts',
      when: changesAny(
        words('id name workspace_id save_mode block_ids archived_at deleted_at created_at'),
      ),
      run: recordBlocksOf('NEW', 'OLD'),
    },
    {
      name: 'list_changes_prompts_delete',
      after: 'DELETE ON prompts',
      run: [...record('prompt', 'OLD.id'), ...recordBlocksOf('OLD'), ...VARIABLES_USED, BUMP],
    },
    moveTrigger('prompts'),
  ]
}

function moveTrigger(table: string): Trigger {
  return {
    name: `list_changes_${table}_move`,
    after: `UPDATE OF workspace_id ON ${table}`,
    when: changesAny(['workspace_id']),
    run: [BUMP],
  }
}

/** A change to a row counts as a change of the thing that its column names. */
function belongingTriggers(table: string, kind: string, column: string): Trigger[] {
  return [
    {
      name: `list_changes_${table}_insert`,
      after: `INSERT ON ${table}`,
      run: record(kind, `NEW.${column}`),
    },
    {
      name: `list_changes_${table}_update`,
      after: `UPDATE ON ${table}`,
      run: recordBoth(kind, column),
    },
    {
      name: `list_changes_${table}_delete`,
      after: `DELETE ON ${table}`,
      run: record(kind, `OLD.${column}`),
    },
  ]
}

function ratingTriggers(): Trigger[] {
  const rated = (row: 'NEW' | 'OLD') =>
    ['block', 'block-rating', 'prompt'].flatMap((kind) => {
      const type = kind === 'prompt' ? 'prompt' : 'block'
      return record(kind, `${row}.entity_id`, `${row}.entity_type = '${type}'`)
    })
  return [
    {
      name: 'list_changes_item_ratings_insert',
      after: 'INSERT ON item_ratings',
      run: rated('NEW'),
    },
    {
      name: 'list_changes_item_ratings_update',
      after: 'UPDATE ON item_ratings',
      run: [...rated('NEW'), ...rated('OLD')],
    },
    {
      name: 'list_changes_item_ratings_delete',
      after: 'DELETE ON item_ratings',
      run: rated('OLD'),
    },
  ]
}

function libraryTriggers(): Trigger[] {
  return [
    { name: 'list_changes_libraries_insert', after: 'INSERT ON libraries', run: [BUMP] },
    {
      name: 'list_changes_libraries_update',
      after: 'UPDATE ON libraries',
      when: changesAny(['id', 'ai_app_access']),
      run: [BUMP],
    },
    { name: 'list_changes_libraries_delete', after: 'DELETE ON libraries', run: [BUMP] },
  ]
}

/** Gives a thing a new, higher number. The id and the condition are SQL. */
function record(kind: string, id: string, condition = 'TRUE'): string[] {
  return [
    `DELETE FROM list_changes WHERE kind = '${kind}' AND entity_id = ${id} AND ${condition}`,
    `INSERT INTO list_changes (kind, entity_id)
    SELECT '${kind}', ${id} WHERE ${id} IS NOT NULL AND ${condition}`,
  ]
}

function recordBoth(kind: string, column: string): string[] {
  return [
    ...record(kind, `NEW.${column}`),
    ...record(kind, `OLD.${column}`, `OLD.${column} IS NOT NEW.${column}`),
  ]
}

/** Every block that the prompt's list names, once; older lists hold bare ids. */
function recordBlocksOf(...rows: ('NEW' | 'OLD')[]): string[] {
  const ids = rows.map(blockIdsOf).join('\n    UNION ')
  return [
    `DELETE FROM list_changes WHERE kind = 'block-usage' AND entity_id IN (${ids})`,
    `INSERT INTO list_changes (kind, entity_id)
    SELECT DISTINCT 'block-usage', block_id FROM (${ids}) WHERE block_id IS NOT NULL`,
  ]
}

function blockIdsOf(row: 'NEW' | 'OLD'): string {
  const list = `${row}.block_ids`
  // As texts: a list that names 7 and "7" would otherwise give the feed the same row twice.
  return `SELECT CAST(CASE type WHEN 'text' THEN value WHEN 'object' THEN value ->> '$.blockId' END
      AS TEXT) AS block_id
    FROM json_each(CASE WHEN json_valid(${list}) THEN ${list} ELSE '[]' END)`
}
