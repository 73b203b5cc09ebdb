import { isAiProviderId } from '../../../shared/ai/providers.ts'
import { AI_RUN_OUTCOMES, AI_RUN_TARGETS, type AiRun } from '../../../shared/ai/runs.ts'
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { textsOf } from '../../../shared/json/textsOf.ts'
import { dropRetiredFeatureIds } from '../../../shared/settings/features.ts'
import type { Steps } from '../../storage/transactions.ts'
import {
  BUNDLE_FORMAT,
  BUNDLE_LISTS,
  type Bundle,
  BundleImportError,
  type BundleSource,
  type Entry,
  OPTIONAL_LISTS,
} from '../bundle.ts'
import { assertId, assertIdOrNone, isBundleId, isTime } from '../kinds/fields.ts'
import type { BundleKind } from '../kinds/kind.ts'
import { BUNDLE_KINDS } from '../kinds/kinds.ts'

/** Everything but the attachments, which are taken out before. */
type ReadBundle = Omit<Bundle, 'attachments'>

/**
 * Checks a parsed bundle and brings older forms up to date. What passes can be stored, listed,
 * exported and synced; the first problem is told in a sentence.
 */
export function* validateBundle(value: unknown, source: BundleSource = 'file'): Steps<ReadBundle> {
  if (!isPlainObject(value) || value.brindlewickBundle !== BUNDLE_FORMAT) {
    throw new BundleImportError('That file is not a Brindlewick workspace bundle (v2).')
  }
  for (const list of [value.prompts, value.promptVersions]) upgradeBlockIds(list, value.blocks)
  checkLists(value)
  for (const key of ['settings', 'config']) {
    if (typeof value[key] !== 'object' || value[key] === null) {
      throw new BundleImportError(`Bundle is missing the "${key}" object.`)
    }
  }
  const settings = value.settings as Entry
  if (settings.features) settings.features = dropRetiredFeatureIds(settings.features)
  const aiRuns = value.aiRuns ?? []
  if (!Array.isArray(aiRuns)) {
    throw new BundleImportError('Bundle has an "aiRuns" entry that is not a list.')
  }

  // Only the lists are known to be lists so far; the kinds look at their entries.
  const bundle = value as unknown as Bundle
  for (const kind of BUNDLE_KINDS) {
    bundle[kind.list] = yield* checkEntries(kind, bundle, source)
    if (source === 'file') kind.checkTogether?.(bundle)
  }
  bundle.ofTeam = value.ofTeam === true
  bundle.deletedBlocks = textsOf(value.deletedBlocks)
  bundle.aiRuns = checkAiRuns(aiRuns, source)
  return bundle
}

/** Older files name only the blocks of a prompt; how each appears stands in the block. */
function upgradeBlockIds(list: unknown, blocks: unknown) {
  if (!Array.isArray(list)) return
  const older = list.filter(
    (entry) => isPlainObject(entry) && !entry.blockRefs && Array.isArray(entry.blockIds),
  )
  if (older.length === 0) return
  const known = new Map(
    (Array.isArray(blocks) ? blocks : [])
      .filter(isPlainObject)
      .map((block) => [block.id, block] as const),
  )
  for (const entry of older) {
    entry.blockRefs = entry.blockIds.map((blockId: unknown) => ({
      blockId,
      includeName: known.get(blockId)?.includeName === true,
      includeType: known.get(blockId)?.includeType === true,
    }))
  }
}

function checkLists(value: Entry) {
  const required = BUNDLE_LISTS.filter((list) => !OPTIONAL_LISTS.includes(list))
  for (const list of [...required, 'attachments']) {
    if (!Array.isArray(value[list])) {
      throw new BundleImportError(`Bundle is missing the "${list}" array.`)
    }
  }
  for (const list of OPTIONAL_LISTS) {
    value[list] ??= []
    if (!Array.isArray(value[list])) {
      throw new BundleImportError(`Bundle has a "${list}" entry that is not a list.`)
    }
  }
  for (const list of BUNDLE_LISTS) {
    if (!(value[list] as unknown[]).every(isPlainObject)) {
      throw new BundleImportError(`Bundle has an entry in "${list}" that can't be read.`)
    }
  }
}

const ENTRIES_AT_ONCE = 100

/** A backup gives all that can be stored: one entry that can't be never takes the rest with it. */
function* checkEntries(kind: BundleKind, bundle: Bundle, source: BundleSource): Steps<Entry[]> {
  const check = kind.check(bundle, source)
  const ids = new Set<unknown>()
  const sound: Entry[] = []
  for (const [at, entry] of bundle[kind.list].entries()) {
    if (at % ENTRIES_AT_ONCE === 0) yield
    try {
      check(entry)
      if (ids.has(entry.id)) {
        throw new BundleImportError(`Bundle contains the ${kind.thing} "${entry.id}" twice.`)
      }
      ids.add(entry.id)
      sound.push(entry)
    } catch (error) {
      if (source === 'file') throw error
    }
  }
  const lost = bundle[kind.list].length - sound.length
  if (lost > 0) console.warn(`[backup] left out of ${kind.list}: ${lost} that can't be read`)
  return sound
}

/** A backup may hold runs that only a newer version can read: they are left out. */
function checkAiRuns(runs: readonly unknown[], source: BundleSource): AiRun[] {
  if (source === 'backup') return runs.filter((run) => isAiRun(run, source)) as AiRun[]
  for (const run of runs) {
    const fields = isPlainObject(run) ? run : {}
    assertId(fields.id, 'AI assist run id', source)
    assertIdOrNone(fields.itemId, 'AI assist run itemId', source)
    if (!isAiRun(run, source)) {
      throw new BundleImportError(`Bundle contains an invalid AI assist run: "${fields.id}".`)
    }
  }
  return runs as AiRun[]
}

function isAiRun(run: unknown, source: BundleSource): boolean {
  if (!isPlainObject(run)) return false
  const { id, itemId, outcome, target, errorMessage, durationMs } = run
  return (
    isBundleId(id, source) &&
    (itemId === null || itemId === undefined || isBundleId(itemId, source)) &&
    isTime(run.createdAt) &&
    isAiProviderId(run.provider) &&
    typeof run.model === 'string' &&
    (AI_RUN_TARGETS as readonly unknown[]).includes(target) &&
    (AI_RUN_OUTCOMES as readonly unknown[]).includes(outcome) &&
    (errorMessage === null || typeof errorMessage === 'string') &&
    [run.inputTokens, run.outputTokens, run.reasoningTokens].every(isCountOrNull) &&
    [run.cacheReadTokens ?? null, run.cacheWriteTokens ?? null].every(isCountOrNull) &&
    typeof run.tokensEstimated === 'boolean' &&
    typeof durationMs === 'number' &&
    durationMs >= 0 &&
    durationMs < Number.POSITIVE_INFINITY
  )
}

function isCountOrNull(value: unknown): boolean {
  return value === null || (Number.isSafeInteger(value) && Number(value) >= 0)
}
