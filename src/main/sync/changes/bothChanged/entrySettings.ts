/**
 * The settings with entries of people's own (`storage/settingEntries.ts`). A line carries the whole
 * value, and says beside it when each entry was changed: of each the newest change counts, so that what
 * was added, changed or taken away on any computer is so on all.
 *
 * What has no time of its own is as old as the whole value was: as a line of an older version, which
 * tells no times, or as what a computer had before it synced. That ranks by the computer, as `seedRank`
 * says, below any choice; but where nothing else is known of an entry, it stays.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { encryptString } from '../../../storage/encryption.ts'
import { readClock, writeClock } from '../../../storage/remembered/clocks.ts'
import { readTimes, writeTimes } from '../../../storage/remembered/partTimes.ts'
import {
  ENTRY_SETTINGS,
  type EntrySettingKey,
  leftOut,
  type SettingEntries,
} from '../../../storage/settingEntries.ts'
import { readPreferenceSource } from '../../../storage/settings.ts'
import { canonical } from '../../format/canonical.ts'
import { raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { heldClock, newer } from '../items/clocks.ts'
import { enqueueNew } from '../items/outbox.ts'
import type { ChangeMeta, ChangePayload } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'

type EntryTime = {
  ts: string
  /** When what it replaced was made; null where that isn't told. */
  from: string | null
  /** Made on this computer. */
  isOwn: boolean
  /** Nobody has heard of it yet. */
  isNew: boolean
}

type State = {
  /** Of all entries that have no time of their own. Empty before the setting was ever synced. */
  whole: string
  entries: SettingEntries
  times: ReadonlyMap<string, EntryTime>
}

const WHOLE = ''
/** The key of a line's time for all entries that it doesn't name. */
const OTHERS = 'others'

/** No choice is as old as what was there before anybody synced. */
const FIRST_CHOICE = Date.UTC(2000, 0, 1)
const FIRST_CHOICE_TIME = new Date(FIRST_CHOICE).toISOString()

export function seedTime(rank: number): string {
  return new Date(FIRST_CHOICE - Math.min(rank, 1e9)).toISOString()
}

/** The computers that join a library take nothing away from it. */
const FOUNDED_TIME = seedTime(2)

/** The value to store, or null where it stays as it is. */
export function joinEntries(
  db: DatabaseSync,
  payload: ChangePayload,
  value: unknown,
  { ts, deviceId }: ChangeMeta,
  seed: number,
): { value: unknown } | null {
  const key = payload.id as EntrySettingKey
  const setting = ENTRY_SETTINGS[key]
  const held = heldState(db, key)
  const told = toldState(payload, setting.entriesOf(value), seed ? seedTime(seed) : ts, ts)
  const line = { ts, deviceId, seed }
  const isLater = newer(line, heldClock(db, PERSONAL_LIBRARY_ID, 'preference', key))
  const joined = join(held, told, isLater)
  const isAs = ({ entries }: State) => canonical([...entries]) === canonical([...joined.entries])
  const next = isAs(told) ? value : isAs(held) ? null : setting.valueOf(joined.entries)

  for (const id of joined.lost) keepWords(key, id, held.entries.get(id), ts)
  if (next !== null) {
    for (const id of leftOut(key, joined.entries, next)) {
      if (held.entries.has(id)) keepWords(key, id, held.entries.get(id), ts)
    }
  }
  saveEntryTimes(db, key, joined)
  const isNewest = newer(line, readClock(db, PERSONAL_LIBRARY_ID, 'preference', key))
  if (isNewest) {
    const rowHash = entriesHash(payload)
    writeClock(db, PERSONAL_LIBRARY_ID, 'preference', key, { ...line, rowHash })
  }
  // The newest line lacks something: older versions, and whoever comes later, know only whole lines.
  if (isNewest ? joined.hasHeld : joined.hasTold) {
    enqueueNew(db, PERSONAL_LIBRARY_ID, [{ kind: 'preference', id: key, op: 'resend' }])
  }
  return next === null ? null : { value: next }
}

/** Whether it is sent as a seed says nothing of the value. */
export function entriesHash({ op, via, row }: ChangePayload): string {
  return payloadHash({ op, via, row: { value: row.value } })
}

/** Whether an entry was changed of which the others haven't heard, if only to be as it was before. */
export function hasNewEntries(db: DatabaseSync, key: EntrySettingKey): boolean {
  return heldState(db, key)
    .times.values()
    .some(({ isNew }) => isNew)
}

/** For the line of a setting. `ownSeed` is the time of what this computer had before it synced. */
export function entryTimesToSend(
  db: DatabaseSync,
  key: EntrySettingKey,
  ownSeed: string,
): Pick<ChangePayload, 'changedAt' | 'changedFrom'> {
  const { whole, times } = heldState(db, key)
  const news = [...times].filter(([, { isNew }]) => isNew)
  return {
    changedAt: Object.fromEntries([
      [OTHERS, whole || ownSeed],
      ...[...times].map(([id, { ts }]) => [id, ts || ownSeed]),
    ]),
    changedFrom: Object.fromEntries(news.map(([id, { from }]) => [id, from || ownSeed])),
  }
}

/** After the line was written. */
export function noteEntriesSent(db: DatabaseSync, payload: ChangePayload, ts: string) {
  const key = payload.id as EntrySettingKey
  const held = heldState(db, key)
  const told = toldState(payload, held.entries, '', ts)
  const times = [...told.times].map(([id, time]): [string, EntryTime] => [
    id,
    { ...time, from: null, isNew: false, isOwn: held.times.get(id)?.isOwn ?? false },
  ])
  saveEntryTimes(db, key, { ...told, times: new Map(times) })
}

type Claim = { ts: string; entry: unknown }

/** Of what stands in both, the order of the later line counts. */
function join(held: State, told: State, isToldLater: boolean) {
  const whole = [held.whole, told.whole].sort()[1]
  const [first, second] = isToldLater ? [told, held] : [held, told]
  const ids = [first, second].flatMap(({ entries, times }) => [...entries.keys(), ...times.keys()])
  const entries = new Map<string, unknown>()
  const times = new Map<string, EntryTime>()
  const lost: string[] = []
  let hasHeld = false
  let hasTold = false
  for (const id of new Set(ids)) {
    const [here, there] = [claimOf(held, id, whole), claimOf(told, id, whole)]
    const isTold = compare(there, here) > 0
    const { ts, entry } = isTold ? there : here
    if (entry !== undefined) entries.set(id, entry)
    const time = (isTold ? told : held).times.get(id)
    if (ts !== whole || time?.isNew) {
      if (ts !== '' || entry !== undefined) times.set(id, time ?? { ...CARRIED, ts })
    }
    if (textOf(here) === textOf(there)) continue
    hasTold ||= isTold
    hasHeld ||= !isTold
    if (isTold && wasWrittenMeanwhile(held, told, id)) lost.push(id)
  }
  return { whole, entries, times, lost, hasHeld, hasTold }
}

const CARRIED: EntryTime = { ts: '', from: null, isOwn: false, isNew: false }

/** The least for an entry of which a state says nothing, or nothing that still counts. */
function claimOf({ whole, entries, times }: State, id: string, since: string): Claim {
  const entry = entries.get(id)
  const ts = times.get(id)?.ts ?? (entry === undefined ? '' : whole)
  const isReplaced = ts >= FIRST_CHOICE_TIME && ts < since
  const takesAway = entry === null && ts < FOUNDED_TIME
  return isReplaced || takesAway ? { ts: '', entry: undefined } : { ts, entry }
}

function compare(a: Claim, b: Claim): number {
  if (a.ts !== b.ts) return a.ts > b.ts ? 1 : -1
  const [textA, textB] = [textOf(a), textOf(b)]
  return textA === textB ? 0 : textA > textB ? 1 : -1
}

function textOf({ entry }: Claim): string {
  return entry === undefined ? '' : canonical(entry)
}

/** Whoever made the change that counts hadn't read what was written here. */
function wasWrittenMeanwhile(held: State, told: State, id: string): boolean {
  if (held.entries.get(id) == null) return false
  if (held.whole === '') return true
  const mine = held.times.get(id)
  if (!mine?.isOwn) return false
  const from = told.times.get(id)?.from
  return from ? from < mine.ts : mine.isNew
}

function keepWords(key: EntrySettingKey, id: string, entry: unknown, ts: string) {
  const kept = entry == null ? null : ENTRY_SETTINGS[key].wordsOf(id, entry)
  if (!kept) return
  const message = encryptString(SYNC_MESSAGES.choiceReplaced(kept))
  raiseIssue(PERSONAL_LIBRARY_ID, 'words-replaced', `${key}:${id}:${ts}`, message)
}

function heldState(db: DatabaseSync, key: EntrySettingKey): State {
  const device = thisDeviceId(db)
  const known = readTimes(db, PERSONAL_LIBRARY_ID, { kind: 'entry', id: key })
  const times = new Map(
    [...known].map(([id, { ts, deviceId, from, isNew }]): [string, EntryTime] => [
      id,
      { ts, from, isNew, isOwn: deviceId === device },
    ]),
  )
  const clock = readClock(db, PERSONAL_LIBRARY_ID, 'preference', key)
  const clockTime = clock && (clock.seed ? seedTime(clock.seed) : clock.ts)
  const whole = times.get(WHOLE)?.ts ?? clockTime ?? ''
  times.delete(WHOLE)
  const entries = ENTRY_SETTINGS[key].entriesOf(readPreferenceSource()[key])
  return { whole, entries, times }
}

/** `ofAll` is the time of a line that tells no others; none is later than `latest`. */
function toldState(
  { changedAt, changedFrom }: ChangePayload,
  entries: SettingEntries,
  ofAll: string,
  latest: string,
): State {
  if (!changedAt) return { whole: ofAll, entries, times: new Map() }
  const { [OTHERS]: whole = '', ...own } = changedAt
  const times = Object.entries(own).map(([id, ts]): [string, EntryTime] => [
    id,
    { ...CARRIED, ts: ts < latest ? ts : latest, from: changedFrom?.[id] ?? null },
  ])
  return { whole: whole < latest ? whole : latest, entries, times: new Map(times) }
}

function saveEntryTimes(
  db: DatabaseSync,
  key: EntrySettingKey,
  { whole, times }: Pick<State, 'whole' | 'times'>,
) {
  const device = thisDeviceId(db)
  const all = [[WHOLE, { ...CARRIED, ts: whole }] as const, ...times].map(
    ([id, { isOwn, ...time }]) => [id, { ...time, deviceId: isOwn ? device : '' }] as const,
  )
  writeTimes(db, PERSONAL_LIBRARY_ID, { kind: 'entry', id: key }, all)
}
