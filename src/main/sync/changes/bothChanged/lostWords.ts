/**
 * Two people changed the same words at once, and the newer change counts. Where the item has no
 * history, a notice keeps what this computer's person had written.
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { encryptString } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { type PartedKind, type PartTimes, partsOf } from '../items/partTimes.ts'
import type { SyncedKind } from '../items/payload.ts'

/** The columns with words that no version keeps, and how people know them. */
const WORDS: Partial<Record<SyncedKind, Readonly<Record<string, string>>>> = {
  prompt: { description: 'description' },
  folder: { name: 'folder name' },
  variable: {
    name: 'variable name',
    value: 'value',
    choices: 'list of choices',
    description: 'description',
  },
  note: { content: 'comment', author: 'name under the comment' },
}

/**
 * Eva's change takes the place of Ana's words of `madeAt`, and says that it replaced Dan's of `awaited`. Only Dan's line
 * tells whether he had read Ana's, and it hasn't come yet.
 */
export type ReadingDoubt = { madeAt: string; awaited: string }

type Replaced = { ts: string; doubt?: ReadingDoubt | null }

/** `lost` are columns of the item `here`, as they were, and `ts` is when they were replaced. */
export function keepLostWords(
  db: DatabaseSync,
  libraryId: string,
  kind: SyncedKind,
  here: Row,
  lost: Readonly<Record<string, unknown>>,
  { ts, doubt = null }: Replaced,
) {
  for (const [column, what] of Object.entries(WORDS[kind] ?? {})) {
    const words = column === 'choices' ? choicesText(lost[column]) : lost[column]
    // The fields of a Skill have its description in their versions.
    const hasHistory = kind === 'prompt' && here.skill !== null
    if (typeof words !== 'string' || words === '' || hasHistory) continue
    const message = SYNC_MESSAGES.wordsReplaced({ what, item: nameOf(db, kind, here), words })
    const key = `${here.id}:${column}:${ts}`
    const detail = doubt && detailOf(doubt)
    raiseIssue(libraryId, 'words-replaced', key, encryptString(message), detail)
  }
}

/** The change that a notice waits for tells whether its words had been read: then nobody needs it. */
export function settleDoubts(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: PartedKind; id: string },
  arriving: PartTimes,
) {
  const doubts = db
    .prepare(`
      SELECT key, detail FROM sync_issues WHERE library_id = :libraryId AND code = 'words-replaced'
        AND key > :id || ':' AND key < :id || ';' AND detail IS NOT NULL`)
    .all({ libraryId, id }) as { key: string; detail: string }[]
  for (const { key, detail } of doubts) {
    const [awaited, madeAt] = detail.split(' ')
    const [column] = key.slice(id.length + 1).split(':')
    const [part] = partsOf(kind).find(([, columns]) => columns.includes(column))!
    const { ts, from, isNew } = arriving.get(part)!
    if (!isNew || ts !== awaited) continue
    if (from === null || from === madeAt) clearIssue(libraryId, 'words-replaced', key, db)
    else {
      const left = from > madeAt ? detailOf({ madeAt, awaited: from }) : null
      db.prepare(`
        UPDATE sync_issues SET detail = ?
        WHERE library_id = ? AND code = 'words-replaced' AND key = ?`).run(left, libraryId, key)
    }
  }
}

const detailOf = ({ madeAt, awaited }: ReadingDoubt) => `${awaited} ${madeAt}`

function choicesText(stored: unknown): string | null {
  const list = typeof stored === 'string' ? parseJson(stored) : null
  return Array.isArray(list) ? list.join(', ') : null
}

/** Of a comment, the item on which it stands. */
function nameOf(db: DatabaseSync, kind: SyncedKind, here: Row): string {
  if (kind !== 'note') return String(here.name)
  const table = here.entity_type === 'block' ? 'blocks' : 'prompts'
  return String(db.prepare(`SELECT name FROM ${table} WHERE id = ?`).get(here.entity_id)?.name)
}
