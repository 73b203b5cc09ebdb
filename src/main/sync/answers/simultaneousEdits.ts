import type { EntityType } from '../../../shared/items.ts'
import { getDb, onDbClosing } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { changedIds, startNewsRead } from '../../storage/listCursor.ts'
import { wasNoted } from '../../storage/remembered/queries.ts'
import { AT_ONCE_SECONDS } from '../changes/bothChanged/readWords.ts'
import { VERSIONS } from '../changes/items/kinds.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const WINDOW_DAYS = 14

export type Edit = {
  entityType: EntityType
  versionId: string
  authorId: string
  createdAt: string
  id: string
  name: string
  libraryId: string
}

/** The bell asks every few seconds, and mostly nothing has changed. */
let last: { own: string; cursor: string; now: Date; edits: Edit[] } | null = null
onDbClosing(() => {
  last = null
})

/** What others saved within the last weeks while this person was at the same item. */
export function simultaneousEdits(now: Date): Edit[] {
  const db = getDb()
  const { cursor, after } = startNewsRead(db, 'simultaneous-edits', last?.cursor ?? '')
  const own = thisDeviceId(db)
  const held = last?.own === own && last.now <= now && after !== null ? last : null
  const isSame = held && changedIds(db, after!, ['block', 'prompt']).length === 0
  const edits = isSame
    ? held.edits
    : (['block', 'prompt'] as const).flatMap((kind) => findEdits(kind, own, now))
  last = { own, cursor, now, edits }
  const since = firstTime(now)
  return edits.filter(({ createdAt }) => createdAt >= since)
}

function firstTime(now: Date, secondsBefore = 0): string {
  return new Date(now.getTime() - WINDOW_DAYS * DAY_MS - secondsBefore * 1000).toISOString()
}

/**
 * Versions by others whose makers hadn't read the one that this computer had stored last. Where that isn't noted
 * (`readWords.ts`), its own one isn't more than some seconds older. What says the same is no news.
 */
function findEdits(entityType: EntityType, own: string, now: Date): Edit[] {
  const db = getDb()
  const since = firstTime(now)
  const ownSince = firstTime(now, AT_ONCE_SECONDS)
  const recent = `FROM ${entityType}_versions WHERE created_at >= :ownSince AND author_id`
  const count = (whose: string) =>
    Number(
      db.prepare(`SELECT count(*) AS count ${recent} ${whose} :own`).get({ own, ownSince })?.count,
    )
  // Few items of a large team are this person's, and few of a busy person's are anybody else's: only
  // those of the smaller side are looked at closely.
  const [ours, theirs] = [count('='), count('<>')]
  if (ours === 0 || theirs === 0) return []
  const isOther = VERSIONS[entityType].compared
    .map((column) => `plain_text(mine.${column}) IS NOT plain_text(theirs.${column})`)
    .join(' OR ')
  // People know a prompt's own block as a part of the prompt, and find its history there.
  const owner = entityType === 'block' ? 'item.scoped_to_prompt_id' : 'NULL'
  return db
    .prepare(`
      SELECT iif(owner.id IS NULL, '${entityType}', 'prompt') AS entityType, theirs.id AS versionId,
        theirs.author_id AS authorId, theirs.created_at AS createdAt,
        coalesce(owner.id, item.id) AS id, coalesce(owner.name, item.name) AS name,
        item.workspace_id AS libraryId
      FROM (SELECT DISTINCT ${entityType}_id AS id ${recent} ${ours < theirs ? '=' : '<>'} :own) AS few
      CROSS JOIN ${entityType}_versions AS theirs ON theirs.${entityType}_id = few.id
      CROSS JOIN ${entityType}s AS item ON item.id = few.id
      CROSS JOIN ${entityType}_versions AS mine ON mine.rowid = (
        SELECT max(rowid) FROM ${entityType}_versions
        WHERE ${entityType}_id = few.id AND author_id = :own AND rowid < theirs.rowid)
      LEFT JOIN prompts AS owner ON owner.id = ${owner}
      WHERE theirs.author_id IS NOT NULL AND theirs.author_id <> :own AND theirs.created_at >= :since
        AND item.deleted_at IS NULL
        AND iif(julianday(mine.created_at) >= julianday(theirs.created_at) - :seconds / 86400.0,
          NOT ${wasNoted('read')}, ${wasNoted('unread')})
        AND (${isOther})`)
    .all({ own, since, ownSince, seconds: AT_ONCE_SECONDS }) as Edit[]
}
