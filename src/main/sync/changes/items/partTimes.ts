/**
 * When each part of an item was last changed, here and in a line. The triggers of
 * storage/schema/partTimes.ts note what is changed here; a line says it of the item that it carries.
 * Lines of older versions say nothing: for them all of the item is as new as the line.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { type PartTime, readTimes, writeTimes } from '../../../storage/remembered/partTimes.ts'
import { forget } from '../../../storage/remembered/recall.ts'
import { ANEW, ITEM_PARTS, REST } from '../../../storage/schema/partTimes.ts'
import { heldClock, isChangeTime } from './clocks.ts'
import { KINDS, type Kind } from './kinds.ts'
import { waitingRow } from './outbox.ts'
import type { ChangeMeta, ChangePayload, PayloadKind } from './payload.ts'

export type PartedKind = keyof typeof ITEM_PARTS

/** Of every part of an item. */
export type PartTimes = ReadonlyMap<string, PartTime>

/** The key of a line's times for all parts that it doesn't name. */
const OTHERS = 'others'

export function hasParts(kind: PayloadKind): kind is PartedKind {
  return Object.hasOwn(ITEM_PARTS, kind)
}

export function partsOf(kind: PartedKind): [part: string, columns: readonly string[]][] {
  return Object.entries(ITEM_PARTS[kind])
}

export function heldTimes(
  db: DatabaseSync,
  libraryId: string,
  kind: PartedKind,
  id: string,
): PartTimes {
  const rows = readTimes(db, libraryId, { kind: 'part', id })
  const anew = rows.get(ANEW)
  const rest = anew ?? rows.get(REST) ?? wholeTime(db, libraryId, kind, id)
  return new Map(
    partsOf(kind).map(([part]) => {
      const own = rows.get(part)
      // One of the same time may be what the others haven't heard of.
      const isOwn = own && (own.ts > rest.ts || (own.ts === rest.ts && !anew))
      return [part, isOwn ? own : rest]
    }),
  )
}

function wholeTime(db: DatabaseSync, libraryId: string, kind: PartedKind, id: string): PartTime {
  const { ts, deviceId } = heldClock(db, libraryId, kind, id) ?? { ts: '', deviceId: '' }
  // What is only sent again is no news.
  const op = waitingRow(db, libraryId, kind, id)?.op ?? 'resend'
  return { ts, deviceId, from: null, isNew: op !== 'resend' && op !== 'resend-delete' }
}

export function oldest(times: PartTimes): string {
  return Array.from(times.values(), ({ ts }) => ts).sort()[0]
}

/** As a line tells them. */
export function sentTimes(
  kind: PartedKind,
  { changedAt, changedFrom }: ChangePayload,
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
): PartTimes {
  return new Map(
    partsOf(kind).map(([part]) => {
      const told = changedAt?.[part] ?? changedAt?.[OTHERS] ?? ts
      const from = changedFrom?.[part] ?? null
      const isNew = !changedAt || from !== null
      // What a line only carries along may be anybody's.
      const by = isNew ? deviceId : ''
      return [part, { ts: told < ts ? told : ts, deviceId: by, from, isNew }]
    }),
  )
}

/** Whether a line is the first to tell some of the words that it has, and not only carries them along. */
export function bringsWords({ kind, changedAt, changedFrom = {}, again }: ChangePayload): boolean {
  if (!changedAt || !hasParts(kind)) return !again
  const { versioned = [] }: Kind = KINDS[kind]
  return partsOf(kind).some(
    ([part, columns]) =>
      Object.hasOwn(changedFrom, part) && columns.some((column) => versioned.includes(column)),
  )
}

/** When the words that a line has were written, whoever sends them. */
export function timeOfWords(
  payload: ChangePayload,
  line: Pick<ChangeMeta, 'ts' | 'deviceId'>,
): string {
  const { kind } = payload
  if (!hasParts(kind)) return line.ts
  const { versioned = [] }: Kind = KINDS[kind]
  const times = sentTimes(kind, payload, line)
  const ofWords = partsOf(kind).flatMap(([part, columns]) =>
    columns.some((column) => versioned.includes(column)) ? times.get(part)!.ts : [],
  )
  // What counts as the oldest of all has none.
  return ofWords.sort().at(-1) || line.ts
}

/** For the line of an item; nothing where all of it is as new as the line. */
export function timesToSend(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  id: string,
): Pick<ChangePayload, 'changedAt' | 'changedFrom'> {
  if (!hasParts(kind)) return {}
  const rows = readTimes(db, libraryId, { kind: 'part', id })
  const rest = rows.get(REST)
  if (!rest || rows.has(ANEW)) return {}
  const parts = [...rows].filter(([part]) => part !== REST)
  const news = parts.filter(([, { isNew }]) => isNew)
  return {
    changedAt: {
      [OTHERS]: rest.ts,
      ...Object.fromEntries(parts.map(([part, { ts }]) => [part, ts])),
    },
    changedFrom: Object.fromEntries(news.map(([part, { from }]) => [part, from ?? rest.ts])),
  }
}

/** Up to which change of each part this computer has what the others have. */
export function heardTimes(
  db: DatabaseSync,
  libraryId: string,
  kind: PartedKind,
  id: string,
): Record<string, string> {
  const rows = readTimes(db, libraryId, { kind: 'part', id })
  const rest = rows.get(REST)?.ts ?? readClock(db, libraryId, kind, id)?.ts ?? ''
  const parts = [...rows].filter(([part]) => part !== REST && part !== ANEW)
  return {
    [OTHERS]: rest,
    ...Object.fromEntries(
      parts.map(([part, { ts, from, isNew }]) => [part, isNew ? (from ?? rest) : ts]),
    ),
  }
}

/** Of the parts with somebody's words, whether this computer has changed one since those times. */
export function hasWordsSince(
  db: DatabaseSync,
  libraryId: string,
  id: string,
  times: Readonly<Record<string, string>>,
): boolean {
  const self = thisDeviceId(db)
  // Only an edit gives a part a time of its own: sending the item again makes all of it newer.
  return readTimes(db, libraryId, { kind: 'part', id })
    .entries()
    .some(([part, { ts, deviceId }]) => {
      const hasWords = ![REST, ANEW, 'place', 'archive'].includes(part)
      return hasWords && deviceId === self && ts > (times[part] ?? times[OTHERS] ?? ts)
    })
}

/** Whether anybody has changed one of the parts with somebody's words later than that. */
export function hasWordsAfter(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: PartedKind; id: string },
  time: string,
): boolean {
  return heldTimes(db, libraryId, kind, id)
    .entries()
    .some(([part, { ts }]) => ts > time && part !== 'place' && part !== 'archive')
}

/** Whether a part was changed of which the others haven't heard, if only to be as it was before. */
export function hasNewParts(db: DatabaseSync, libraryId: string, id: string): boolean {
  return readTimes(db, libraryId, { kind: 'part', id })
    .entries()
    .some(([part, { isNew }]) => isNew && part !== ANEW)
}

/** An item that was saved anew as it had been, by an import say, is as old as before. */
export function forgetSavedAnew(db: DatabaseSync, libraryId: string, id: string) {
  forget(db, libraryId, 'part', [id, ANEW])
}

/** After the item's line was written: here they are as the others have them. */
export function noteTimesSent(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  line: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const { kind, id } = payload
  if (!hasParts(kind)) return
  if (!payload.changedAt) return forgetTimes(db, libraryId, id)
  const held = heldTimes(db, libraryId, kind, id)
  const sent = [...sentTimes(kind, payload, line)].map(([part, { ts }]): [string, PartTime] => {
    const { deviceId } = held.get(part)!
    return [part, { ts, deviceId, from: null, isNew: false }]
  })
  saveTimes(db, libraryId, id, new Map(sent))
}

/** Of an item that is as an arriving line says, or that has gone with it. */
export function noteTimesTold(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload & { kind: PartedKind },
  line: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  if (!payload.changedAt) return forgetTimes(db, libraryId, payload.id)
  const told = [...sentTimes(payload.kind, payload, line)].map(
    ([part, time]): [string, PartTime] => [part, { ...time, from: null, isNew: false }],
  )
  saveTimes(db, libraryId, payload.id, new Map(told))
}

export function saveTimes(db: DatabaseSync, libraryId: string, id: string, times: PartTimes) {
  const rest = [...times.values()].reduce((a, b) => (b.ts < a.ts ? b : a))
  const own = [...times].filter(([, { ts, deviceId, isNew }]) => {
    const isAsRest = ts === rest.ts && deviceId === rest.deviceId
    return isNew || !isAsRest
  })
  const ofRest = { ts: rest.ts, deviceId: rest.deviceId, from: null, isNew: false }
  writeTimes(db, libraryId, { kind: 'part', id }, [[REST, ofRest], ...own])
}

/** From then on, all of the item is as new as its clock. */
function forgetTimes(db: DatabaseSync, libraryId: string, id: string) {
  writeTimes(db, libraryId, { kind: 'part', id }, [])
}

/** Of what a line says, what can be a time. */
export function cleanTimes(value: unknown): Record<string, string> | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const times = Object.entries(value).filter(
    ([, time]) => typeof time === 'string' && isChangeTime(time),
  )
  return Object.fromEntries(times)
}
