/**
 * Two computers may change one item before they hear of each other. Of each part the newer change
 * counts, whichever line is newer as a whole: who files a block away takes back nothing of what was
 * written in it. Every computer works out the same, in whatever order the lines come.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import { UNREADABLE } from '../../../storage/encryption.ts'
import type { Row } from '../../../storage/records.ts'
import type { PartTime } from '../../../storage/remembered/partTimes.ts'
import { afterTime } from '../../../storage/schema/partTimes.ts'
import { captureItem } from '../items/itemPayload.ts'
import {
  heldTimes,
  type PartedKind,
  type PartTimes,
  partsOf,
  sentTimes,
} from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload } from '../items/payload.ts'
import { listsOfBoth, noteOlderLists } from './listsOfBoth.ts'
import { type ReadingDoubt, settleDoubts } from './lostWords.ts'
import { textInKind } from './promptText.ts'

type Plain = Record<string, unknown>

export type Merged = {
  times: PartTimes
  /** The columns in which the arriving change counts and says something else, with its values, if any. */
  taken: Plain | null
  /** Those in which it loses, with the values that stay. */
  kept: Plain | null
  /** Something stays that nobody has been told yet. */
  isStillNews: boolean
  /** This computer's words that the arriving change replaces, though its author hadn't read them, or may not have. */
  unread: UnreadPart[]
}

type UnreadPart = { words: Plain; doubt: ReadingDoubt | null }

/** Before the change touches any clock. Null where the item here can't be read. */
export function mergeParts(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload & { kind: PartedKind },
  meta: ChangeMeta,
  here: Row,
): Merged | null {
  const { kind, id, row: sent } = payload
  const present = captureItem(db, kind, here, 'upsert')
  if (present === UNREADABLE) return null
  const held = heldTimes(db, libraryId, kind, id)
  const arriving = sentTimes(kind, payload, meta)
  settleDoubts(db, libraryId, { kind, id }, arriving)
  const times = new Map<string, PartTime>()
  const news = new Set<string>()
  const joined = new Map<string, Plain>()
  const merged: Merged = { times, taken: null, kept: null, isStillNews: false, unread: [] }
  for (const [part, columns] of partsOf(kind)) {
    const [ours, theirs] = [held.get(part)!, arriving.get(part)!]
    const told = columns.filter((column) => Object.hasOwn(sent, column))
    const [stays, comes] = [present.row, sent].map((row) =>
      Object.fromEntries(told.map((column) => [column, row[column]])),
    )
    const [a, b] = [JSON.stringify(stays), JSON.stringify(comes)]
    if (!isNewer(theirs, b, ours, a)) {
      const isTold = theirs.ts === ours.ts && a === b
      times.set(part, isTold ? { ...ours, isNew: false } : ours)
      if (ours.isNew && !isTold) merged.isStillNews = true
      if (a !== b) merged.kept = { ...merged.kept, ...stays }
      if (a !== b) noteOlderLists(db, libraryId, { kind, id, part }, theirs)
      continue
    }
    news.add(part)
    times.set(part, { ...theirs, from: null, isNew: false })
    if (a === b) continue
    merged.taken = { ...merged.taken, ...comes }
    const reading = readingOf(ours, theirs)
    if (reading !== 'read' && ours.deviceId === thisDeviceId(db)) {
      const lost = told.filter((column) => stays[column] !== comes[column])
      const words = Object.fromEntries(lost.map((column) => [column, stays[column]]))
      merged.unread.push({ words, doubt: reading === 'unread' ? null : reading })
      const both = { ours: stays, theirs: comes }
      const lists =
        reading === 'unread' && listsOfBoth(db, libraryId, { kind, id, part }, both, theirs)
      if (lists) joined.set(part, lists)
    }
  }
  if (kind === 'prompt' && !joined.has('text')) {
    const source = (part: string) => (news.has(part) ? sent : present.row)
    const text = textInKind(id, { text: source('text'), type: source('type') })
    if (text) joined.set('text', text)
  }
  for (const [part, values] of joined) {
    times.set(part, timeOfJoined(db, times.get(part)!))
    merged.taken = { ...merged.taken, ...values }
    merged.kept = { ...merged.kept, ...values }
    merged.isStillNews = true
  }
  return merged
}

/** Whether the change that takes the place of ours was made by somebody who had read it. */
function readingOf(ours: PartTime, theirs: PartTime): 'read' | 'unread' | ReadingDoubt {
  if (ours.isNew) return 'unread'
  if (theirs.from === null) {
    // A line of an older version doesn't say what it replaces.
    return theirs.isNew ? 'read' : { madeAt: ours.ts, awaited: theirs.ts }
  }
  if (theirs.from === ours.ts) return 'read'
  return theirs.from < ours.ts ? 'unread' : { madeAt: ours.ts, awaited: theirs.from }
}

/** This computer sends what it joined of two changes: just later than both, so that the next edit counts. */
function timeOfJoined(db: DatabaseSync, { ts, from, isNew }: PartTime): PartTime {
  return {
    ts: afterTime(ts),
    deviceId: thisDeviceId(db),
    from: isNew ? from : ts,
    isNew: true,
  }
}

type SentChange = { payload: ChangePayload & { kind: PartedKind }; meta: ChangeMeta }

/** Two changes of an item that can't be applied yet, as one: the newer, with what counts of the older. */
export function joinChanges(newer: SentChange, older: SentChange): ChangePayload {
  const { kind } = newer.payload
  const [theirs, ours] = [newer, older].map(({ payload, meta }) => sentTimes(kind, payload, meta))
  const row = { ...newer.payload.row }
  const changedAt: Record<string, string> = {}
  for (const [part, columns] of partsOf(kind)) {
    const [a, b] = [newer, older].map(({ payload }) =>
      Object.fromEntries(columns.map((column) => [column, payload.row[column]])),
    )
    const [time, other] = [theirs.get(part)!, ours.get(part)!]
    const isOlderOne = isNewer(other, JSON.stringify(b), time, JSON.stringify(a))
    if (isOlderOne) Object.assign(row, b)
    changedAt[part] = (isOlderOne ? other : time).ts
  }
  return { ...newer.payload, row, changedAt, changedFrom: {} }
}

/** A line may carry changes of others and doesn't say whose: so values decide between two of the same moment. */
function isNewer(a: PartTime, valueA: string, b: PartTime, valueB: string): boolean {
  return a.ts === b.ts ? valueA < valueB : a.ts > b.ts
}

/** The later of two times of saving, for an item that is made of two. */
export function laterSave(a: unknown, b: unknown): string {
  return [a, b].map(String).sort()[1]
}
