/**
 * When each part of an item was last changed here: a block that one computer files away while another
 * one writes in it keeps both changes. Noted in `sync_item_clock`, as the item's clock is, under the
 * kind "part" and the id "<item id>:<part>". A part without a row is as old as the row of `REST` says,
 * and without that as the item's clock; the row of `ANEW` says that all of it was saved anew.
 *
 * The triggers belong to the connection, not to the file: they ask this program what a text says,
 * since one that is encrypted anew looks like another one.
 */

import type { DatabaseSync } from 'node:sqlite'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { readText } from '../encryption.ts'
import { type Lists, rememberLists } from './earlierLists.ts'
import { changesAny } from './triggers.ts'

type Parts = Readonly<Record<string, readonly string[]>>

/** The columns of each part, by the kind of item. What means something only together is one part. */
export const ITEM_PARTS = {
  block: {
    name: ['name'],
    type: ['type'],
    text: ['content'],
    icon: ['icon', 'icon_image'],
    headings: ['include_name', 'include_type'],
    tags: ['tags'],
    place: ['folder_id'],
    archive: ['archived_at'],
  },
  prompt: {
    name: ['name'],
    description: ['description'],
    type: ['prompt_type', 'category'],
    text: ['save_mode', 'static_text', 'block_ids', 'prompt_ids'],
    skill: ['skill'],
    limit: ['max_char_count'],
    tags: ['tags'],
    place: ['folder_id'],
    archive: ['archived_at'],
  },
  folder: { name: ['name'], place: ['parent_id'] },
  variable: {
    name: ['name'],
    description: ['description'],
    value: [
      'value',
      'runtime',
      'has_default',
      'has_choices',
      'choices',
      'choice_labels',
      'choices_only',
    ],
  },
  note: { text: ['content'], author: ['author'] },
  skillFile: { path: ['path'], text: ['kind', 'content', 'linked_prompt_id', 'bytes'] },
} as const satisfies Record<string, Parts>

type ListPart = {
  part: string
  /** The kind under which `sync_item_clock` has how the lists were (`earlierLists.ts`). */
  clock: 'cards' | 'tags'
  columns: readonly ('block_ids' | 'prompt_ids' | 'tags')[]
}

/** The parts with lists, of which two people may each change something. */
const TAGS = { part: 'tags', clock: 'tags', columns: ['tags'] } as const
const CARDS = { part: 'text', clock: 'cards', columns: ['block_ids', 'prompt_ids'] } as const
export const LIST_PARTS: Partial<Record<keyof typeof ITEM_PARTS, readonly ListPart[]>> = {
  block: [TAGS],
  prompt: [CARDS, TAGS],
}

export const REST = ''
export const ANEW = '*'

const TABLES = {
  block: 'blocks',
  prompt: 'prompts',
  folder: 'folders',
  variable: 'variables',
  note: 'notes',
  skillFile: 'prompt_files',
} as const

export function notePartTimes(db: DatabaseSync) {
  db.function('plain_text', (stored) => {
    const text = typeof stored === 'string' ? readText(stored) : stored
    return typeof text === 'symbol' ? stored : text
  })
  db.function('says_same_as_other_kind', (text, type, textBefore, typeBefore) => {
    const isSkill = isSkillType(String(type))
    if (isSkill === isSkillType(String(typeBefore))) return 0
    const [skill, prompt] = (isSkill ? [text, textBefore] : [textBefore, text]).map((stored) =>
      typeof stored === 'string' ? readText(stored) : null,
    )
    return Number(typeof prompt === 'string' && writtenText(prompt) === skill)
  })
  db.function('remember_lists', (known, lists) =>
    rememberLists(known as string | null, JSON.parse(String(lists)) as Lists),
  )
  db.function('next_after', (last) => (typeof last === 'string' ? afterTime(last) : null))
  db.function('time_after', (last) => {
    const now = new Date().toISOString()
    return typeof last === 'string' && last >= now ? afterTime(last) : now
  })
  for (const [kind, table] of Object.entries(TABLES)) {
    const parts: Parts = ITEM_PARTS[kind as keyof typeof ITEM_PARTS]
    // A deletion, or a save that left all as it was, changes no part, but is a change.
    const others =
      kind === 'block' || kind === 'prompt' ? ['updated_at', 'deleted_at'] : ['updated_at']
    const columns = [...Object.values(parts).flat(), ...others]
    const rows = Object.entries(parts).map(([part, ofPart]) => partRow(part, ofPart))
    const lists = LIST_PARTS[kind as keyof typeof ITEM_PARTS] ?? []
    const after = `UPDATE OF ${columns.join(', ')} ON ${table}`
    const when = `${STAYS} AND ${changesAny(columns)}`
    createTrigger(db, kind, { name: `${table}_parts`, after, when }, [
      restRow(kind),
      ...lists.map((list) => listsBefore(parts[list.part], list)),
      ...rows,
    ])
    const anew = [anewRow(kind), ...lists.map(forgetLists)]
    createTrigger(db, kind, { name: `${table}_anew`, after: `INSERT ON ${table}` }, anew)
    const moves = { after: `UPDATE OF workspace_id ON ${table}`, when: `NOT (${STAYS})` }
    createTrigger(db, kind, { name: `${table}_moved`, ...moves }, anew)
  }
}

export function afterTime(ts: string): string {
  return new Date(Date.parse(ts) + 1).toISOString()
}

const STAYS = 'NEW.workspace_id IS OLD.workspace_id'
const INTO = `INSERT INTO sync_item_clock
    (library_id, kind, item_id, ts, device_id, row_hash, seed)`
const THIS_DEVICE = '(SELECT device_id FROM this_device)'

/** Of an item that nobody has heard of, the time of its first line says all. */
function createTrigger(
  db: DatabaseSync,
  kind: string,
  { name, after, when = 'TRUE' }: { name: string; after: string; when?: string },
  run: readonly string[],
) {
  db.exec(`CREATE TEMP TRIGGER IF NOT EXISTS ${name} AFTER ${after}
    WHEN (SELECT applying FROM sync_guard WHERE singleton = 1) IS NOT 1
      AND ${when} AND EXISTS (${clockOf(kind)})
    BEGIN ${run.map((statement) => `${statement};`).join('\n')} END`)
}

function clockOf(kind: string, id = 'NEW.id'): string {
  return `SELECT ts FROM sync_item_clock
    WHERE library_id = NEW.workspace_id AND kind = '${kind}' AND item_id = ${id}`
}

function partId(part: string): string {
  return `NEW.id || ':${part}'`
}

function lastTime(part: string): string {
  return `coalesce((${clockOf('part', partId(part))}), (${clockOf('part', partId(REST))}))`
}

/** What the lists of a part were, before the first save that nobody has heard of. */
function listsBefore(ofPart: readonly string[], { part, clock, columns }: ListPart): string {
  const lists = columns.map((column) => `'${column}', OLD.${column}`).join(', ')
  return `${INTO}
    SELECT NEW.workspace_id, '${clock}', NEW.id, '', '',
      remember_lists((SELECT row_hash FROM sync_item_clock
        WHERE library_id = NEW.workspace_id AND kind = '${clock}' AND item_id = NEW.id),
        json_object(${lists}, 'madeAt', ${lastTime(part)})), 0
    WHERE ${changesAny(ofPart)} AND NOT EXISTS (${clockOf('part', partId(part))} AND seed = 1)
    ON CONFLICT DO UPDATE SET row_hash = excluded.row_hash`
}

function forgetLists({ clock }: ListPart): string {
  return `DELETE FROM sync_item_clock
    WHERE library_id = NEW.workspace_id AND kind = '${clock}' AND item_id = NEW.id`
}

/** Before a part of the item gets a time of its own. */
function restRow(kind: string): string {
  return `${INTO}
    SELECT NEW.workspace_id, 'part', ${partId(REST)}, ts, device_id, NULL, 0 FROM sync_item_clock
    WHERE library_id = NEW.workspace_id AND kind = '${kind}' AND item_id = NEW.id
    ON CONFLICT DO NOTHING`
}

/** Until the change has left, it is one that began where the first save found the part. */
function partRow(part: string, columns: readonly string[]): string {
  const last = lastTime(part)
  // To make a prompt a Skill changes how its text is written, and isn't newer than what somebody wrote.
  const time = columns.includes('static_text')
    ? `iif(${onlyReadsOther(columns)}, next_after(${last}), time_after(${last}))`
    : `time_after(${last})`
  return `${INTO}
    SELECT NEW.workspace_id, 'part', ${partId(part)}, ${time}, ${THIS_DEVICE}, ${last}, 1
    WHERE ${columns.map(saysOther).join(' OR ')}
    ON CONFLICT DO UPDATE SET ts = excluded.ts, device_id = excluded.device_id,
      row_hash = iif(seed = 1, row_hash, excluded.row_hash), seed = 1`
}

function saysOther(column: string): string {
  return `(NEW.${column} IS NOT OLD.${column}
    AND plain_text(NEW.${column}) IS NOT plain_text(OLD.${column}))`
}

function onlyReadsOther(columns: readonly string[]): string {
  const others = columns.filter((column) => column !== 'static_text')
  return `NOT ${changesAny(others)} AND says_same_as_other_kind(
    NEW.static_text, NEW.prompt_type, OLD.static_text, OLD.prompt_type)`
}

function anewRow(kind: string): string {
  return `${INTO}
    VALUES (NEW.workspace_id, 'part', ${partId(ANEW)}, time_after((${clockOf(kind)})),
      ${THIS_DEVICE}, NULL, 1)
    ON CONFLICT DO UPDATE SET ts = excluded.ts, seed = 1`
}
