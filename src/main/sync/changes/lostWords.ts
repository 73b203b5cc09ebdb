/**
 * Two people changed the same words at once, and the newer change counts. Where the item has no
 * history, a notice keeps what this computer's person had written.
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { encryptString } from '../../storage/encryption.ts'
import type { Row } from '../../storage/records.ts'
import { raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'
import type { SyncedKind } from './payload.ts'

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

/** `lost` are columns of the item `here`, as they were, and `ts` is when they were replaced. */
export function keepLostWords(
  db: DatabaseSync,
  libraryId: string,
  kind: SyncedKind,
  here: Row,
  lost: Readonly<Record<string, unknown>>,
  ts: string,
) {
  for (const [column, what] of Object.entries(WORDS[kind] ?? {})) {
    const words = column === 'choices' ? choicesText(lost[column]) : lost[column]
    // The fields of a Skill have its description in their versions.
    const hasHistory = kind === 'prompt' && here.skill !== null
    if (typeof words !== 'string' || words === '' || hasHistory) continue
    const message = SYNC_MESSAGES.wordsReplaced({ what, item: nameOf(db, kind, here), words })
    raiseIssue(libraryId, 'words-replaced', `${here.id}:${column}:${ts}`, encryptString(message))
  }
}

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
