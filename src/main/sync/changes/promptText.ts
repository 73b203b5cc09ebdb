/**
 * What two people did at once to the text of a prompt is one part of it, of which the newer change counts.
 * Sometimes both still hold: the text says what its writer meant also where somebody else has made a Skill
 * of the prompt, and cards that only one of the two has touched are as that one left them.
 */

import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { settleSave } from '../../../shared/saves/settleSave.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { textOfKind } from '../../library/prompts/textOfKind.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { commonCards, rememberCards, rememberOlder } from '../../storage/schema/earlierCards.ts'
import { afterTime } from '../../storage/schema/partTimes.ts'
import { readClock, writeClock } from './clocks.ts'
import type { PartTime } from './partTimes.ts'

type Prompt = Record<string, unknown>

/** A Skill's text is written otherwise. `text` and `type` are the prompts from which these two come. */
export function textInKind(id: string, { text, type }: { text: Prompt; type: Prompt }) {
  const [wasSkill, isSkill] = [text, type].map(({ prompt_type }) =>
    isSkillType(String(prompt_type)),
  )
  const { static_text: words, format } = text
  if (typeof words !== 'string' || format !== 'standard' || wasSkill === isSkill) return null
  const static_text = textOfKind(words, isSkill, id)
  return static_text === words ? null : { static_text }
}

const CARDS = { block_ids: 'blockRefs', prompt_ids: 'promptSteps' } as const

/**
 * The blocks of a prompt, or the steps of a set, with what this computer did to them while somebody else
 * changed them too. Null where both have changed the same card: then only the newer list counts.
 * `madeAt` is when theirs were, and `from` when those that they had read.
 */
export function cardsOfBoth(
  db: DatabaseSync,
  libraryId: string,
  id: string,
  { ours, theirs }: { ours: Prompt; theirs: Prompt },
  { ts: madeAt, from }: PartTime,
): Prompt | null {
  const known = readClock(db, libraryId, 'cards', id)?.rowHash ?? null
  const began: Prompt | null = commonCards(known, from)
  if (!began || ours.save_mode !== 'dynamic' || theirs.save_mode !== 'dynamic') return null
  const joined: Prompt = {}
  for (const [column, field] of Object.entries(CARDS)) {
    const [before, mine, present] = [began, ours, theirs].map((lists) => listOf(lists[column]))
    if (!before || !mine || !present) continue
    const save = { [field]: mine, began: { [field]: before } }
    const { patch, overtaken } = settleSave<Prompt>(save, { [field]: present })
    if (Object.keys(overtaken).length > 0) return null
    const list = JSON.stringify(patch[field] ?? present)
    if (list !== JSON.stringify(present)) joined[column] = list
  }
  if (Object.keys(joined).length === 0) return null
  const { block_ids, prompt_ids } = theirs
  const rowHash = rememberCards(known, { block_ids, prompt_ids, madeAt })
  writeClock(db, libraryId, 'cards', id, { ts: '', deviceId: '', seed: 0, rowHash })
  return joined
}

/** For a change that came too late to count: what its maker does next goes on from it. */
export function noteOlderCards(
  db: DatabaseSync,
  libraryId: string,
  id: string,
  { ts, from }: PartTime,
) {
  const clock = readClock(db, libraryId, 'cards', id)
  if (!clock?.rowHash || from === null) return
  const rowHash = rememberOlder(clock.rowHash, { madeAt: ts, from })
  writeClock(db, libraryId, 'cards', id, { ...clock, rowHash })
}

function listOf(stored: unknown): unknown[] | null {
  const list = typeof stored === 'string' ? parseJson(stored) : null
  return Array.isArray(list) ? list : null
}

/** Whoever joins the two tells the others. It is no newer than what it was made of: the next change counts. */
export function timeOfJoined(db: DatabaseSync, { ts, from, isNew }: PartTime): PartTime {
  return {
    ts: afterTime(ts),
    deviceId: thisDeviceId(db),
    from: isNew ? from : ts,
    isNew: true,
  }
}
