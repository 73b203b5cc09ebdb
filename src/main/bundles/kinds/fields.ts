// What the members of an entry must be, so that everything that is stored can be read again.

import { AI_PROVIDER_IDS } from '../../../shared/ai/providers.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { AiMarker, BlockRef, PromptSetStep } from '../../../shared/items.ts'
import { textsOf } from '../../../shared/json/textsOf.ts'
import { isSafeId } from '../../../shared/schemas/ids.ts'
import { PROMPT_SET_MAX_STEPS } from '../../../shared/text/promptSets.ts'
import { normalizeRating } from '../../storage/records.ts'
import { normalizePromptSetStep } from '../../storage/storedLists.ts'
import { BundleImportError, type BundleSource, type Entry } from '../bundle.ts'

/**
 * Accepts upper and lower case and doesn't look at the UUID's version digit.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/**
 * A chosen file must use UUIDs, so an id such as "a1" is refused there. A backup is held to
 * `isSafeId` instead.
 */
export function isBundleId(value: unknown, source: BundleSource): value is string {
  return source === 'backup' ? isSafeId(value) : typeof value === 'string' && UUID.test(value)
}

export function assertId(value: unknown, label: string, source: BundleSource) {
  if (!isBundleId(value, source)) throw invalid(label, value)
}

/**
 * An empty text isn't none: it goes on to `assertId`, and in a chosen file it is refused.
 */
export function assertIdOrNone(value: unknown, label: string, source: BundleSource) {
  if (value !== null && value !== undefined) assertId(value, label, source)
}

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the caller and ends the
 * path there for the type checker too.
 */
function invalid(label: string, value: unknown) {
  return new BundleImportError(`Bundle contains an invalid ${label}: "${value}".`)
}

/** Names, texts and times without which an entry can't be stored. */
export function assertMembers(
  entry: Entry,
  thing: string,
  { texts = [], times = ['createdAt'] }: { texts?: string[]; times?: string[] },
) {
  // Holds the name of the first member that fails, texts before times. An empty text passes, since
  // only its type is looked at.
  const lost =
    texts.find((key) => typeof entry[key] !== 'string') ?? times.find((key) => !isTime(entry[key]))
  if (lost) {
    throw new BundleImportError(`Bundle ${thing} ${entry.id} has a "${lost}" that can't be read.`)
  }
}

/**
 * `Date.parse` alone also takes looser forms, so the text must begin like 2024-05-01 as well.
 */
export function isTime(value: unknown): value is string {
  return (
    typeof value === 'string' && /^\d{4}-\d\d-\d\d/.test(value) && !Number.isNaN(Date.parse(value))
  )
}

/** In the one form in which times are compared as texts. */
export function timeOf(value: unknown): string {
  // 2024-05-01T10:00:00+02:00 becomes 2024-05-01T08:00:00.000Z. A text that is no date makes
  // `toISOString` throw, so required times must have passed `isTime` before.
  return new Date(String(value)).toISOString()
}

export function timeOrNone(value: unknown): string | null {
  return isTime(value) ? timeOf(value) : null
}

/**
 * An empty text is kept as it is; a fallback behind `??` applies to other types and missing
 * members.
 */
export function textOrNone(value: unknown): string | null {
  return typeof value === 'string' ? value : null
}

export function ratingOf(value: unknown): number | null {
  return typeof value === 'number' ? normalizeRating(value) : null
}

export function tagsJson(value: unknown): string {
  return JSON.stringify(textsOf(value))
}

/** What a backup holds of references that are no ids is left out. */
export function checkBlockRefs(entry: Entry, label: string, source: BundleSource) {
  const refs = entry.blockRefs
  if (refs === null || refs === undefined) return
  if (!Array.isArray(refs)) throw new BundleImportError(`Bundle contains an invalid ${label}.`)
  // References are held to `isSafeId` for both sources, so in a chosen file they needn't be UUIDs.
  const isRef = (ref: unknown) => isPlainObject(ref) && isSafeId(ref.blockId)
  // Changes the entry itself, so `blockRefsOf` later sees the shortened list. Something that isn't
  // a list at all is refused from either source.
  if (source === 'backup') entry.blockRefs = refs.filter(isRef)
  const wrong = refs.find((ref) => !isRef(ref))
  if (source === 'file' && wrong !== undefined) {
    throw invalid(label, isPlainObject(wrong) ? wrong.blockId : wrong)
  }
}

/**
 * Null means that there was no list, which differs from an empty one. The switches are on for
 * exactly `true`.
 */
export function blockRefsOf(entry: Entry): BlockRef[] | null {
  if (!Array.isArray(entry.blockRefs)) return null
  return entry.blockRefs.map((ref: Entry) => ({
    blockId: String(ref.blockId),
    includeName: ref.includeName === true,
    includeType: ref.includeType === true,
  }))
}

/** Another version of the program may have allowed more. */
export function isStepList(value: unknown, source: BundleSource): value is unknown[] {
  return Array.isArray(value) && (source === 'backup' || value.length <= PROMPT_SET_MAX_STEPS)
}

/**
 * Missing steps pass, but null doesn't. Where steps aren't allowed, even an empty list is refused.
 */
export function checkSteps(entry: Entry, owner: string, allowed: boolean, source: BundleSource) {
  const steps = entry.promptSteps
  if (steps === undefined) return
  const unreadable = new BundleImportError(`${owner} has prompt set steps that can't be read.`)
  if (!allowed || !isStepList(steps, source)) throw unreadable
  for (const step of steps) {
    if (!isPlainObject(step)) throw unreadable
    assertId(step.promptId, 'prompt set step', source)
    const choices = [step.includeStep, step.includeName]
    if (choices.some((choice) => choice !== undefined && typeof choice !== 'boolean')) {
      throw unreadable
    }
  }
}

/**
 * `promptSteps` wins when both members are there. Otherwise `promptIds` of ["p1"] gives one step
 * with that `promptId` and no choices.
 */
export function stepsOf({ promptSteps, promptIds }: Entry): PromptSetStep[] {
  if (Array.isArray(promptSteps)) return promptSteps.map(normalizePromptSetStep)
  return textsOf(promptIds).map((promptId) => ({ promptId }))
}

/** A marker that only a newer version knows reads as none in a backup. */
export function checkMarker(version: Entry, source: BundleSource) {
  const marker = version.aiAssist
  if (marker === null || marker === undefined) return
  const isMarker =
    isPlainObject(marker) &&
    (AI_PROVIDER_IDS as readonly unknown[]).includes(marker.provider) &&
    typeof marker.model === 'string' &&
    marker.model !== '' &&
    (marker.runId === null || marker.runId === undefined || typeof marker.runId === 'string')
  if (!isMarker) {
    if (source === 'backup') {
      // Clearing the marker in the entry lets the version be stored without it.
      version.aiAssist = null
      return
    }
    throw new BundleImportError(
      `Bundle contains an invalid AI assist marker on version "${version.id}".`,
    )
  }
  // A well-formed marker can still be refused for its run id, in a backup too.
  assertIdOrNone(marker.runId, 'AI assist marker run id', source)
}

/**
 * The cast relies on `checkMarker` having seen the entry first.
 */
export function markerOf({ aiAssist }: Entry): AiMarker | null {
  return isPlainObject(aiAssist) ? (aiAssist as AiMarker) : null
}

/** Blocks as a prompt remembers them. */
export function checkSnapshots(blocks: unknown, owner: string, source: BundleSource) {
  // One error serves the three refusals below. Tags aren't looked at, as they are turned into a
  // list of texts when stored.
  const unreadable = new BundleImportError(`${owner} has embedded blocks that can't be read.`)
  if (!Array.isArray(blocks)) throw unreadable
  for (const block of blocks) {
    if (!isPlainObject(block)) throw unreadable
    assertId(block.id, 'prompt version embedded block id', source)
    const texts = [block.name, block.type, block.content]
    if (texts.some((text) => typeof text !== 'string')) throw unreadable
  }
}
