/**
 * A person's settings follow them to their other computers, with the personal library. A computer
 * that begins to sync also has settings that nobody has chosen lately: it sends them as seeds,
 * which any real choice overrides, whenever that was made. Of two seeds, that of the computer
 * which has belonged to the library longer counts.
 */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../../../shared/isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { wellFormed } from '../../../../shared/json/wellFormed.ts'
import { normalizePackItems } from '../../../../shared/packs.ts'
import {
  AppConfigPatchSchema,
  AppSettingsPatchSchema,
} from '../../../../shared/schemas/settings.ts'
import { readFeatureSwitches } from '../../../../shared/settings/features.ts'
import { headerMarkerProblem } from '../../../../shared/text/blocks.ts'
import { withChosenModels } from '../../../storage/aiSettings.ts'
import { UNREADABLE, type Unreadable } from '../../../storage/encryption.ts'
import { hasEntries } from '../../../storage/settingEntries.ts'
import { parseSetting, writeSetting } from '../../../storage/settingRows.ts'
import { readPreferenceSource, settingsSynced } from '../../../storage/settings.ts'
import { onCommit } from '../../../storage/transactions.ts'
import { joinEntries } from '../bothChanged/entrySettings.ts'
import { noteApplied, wins } from '../items/clocks.ts'
import type { Applied, ChangeMeta, ChangePayload } from '../items/payload.ts'
import { keepReplacedPackItems } from '../twice/packCopies.ts'

/** In the order in which they are seeded. The triggers of storage/schema/syncCapture.ts watch the same. */
export const SYNCED_PREFERENCE_KEYS = [
  'features',
  'homeWidgets',
  'homeGridColumns',
  'homeGridRows',
  'recentDays',
  'homeExcludePacks',
  'quickLaunchLayouts',
  'blockHeaderMarker',
  'blankLinesBetweenBlocks',
  'defaultIncludeName',
  'defaultIncludeType',
  'defaultIncludeStep',
  'defaultIncludeStepName',
  'customShortcuts',
  'blockTypes',
  'promptTypes',
  'aiInstructions',
  'packItems',
  'theme',
  'spellcheckEnabled',
  'commentsDefaultExpanded',
  'hiddenColumns',
  'ai',
  'webBookmarks',
  'webHistoryDays',
] as const
type PreferenceKey = (typeof SYNCED_PREFERENCE_KEYS)[number]

function isSyncedPreferenceKey(key: string): key is PreferenceKey {
  return (SYNCED_PREFERENCE_KEYS as readonly string[]).includes(key)
}

export function capturePreference(
  db: DatabaseSync,
  libraryId: string,
  key: string,
  isSeed: boolean,
): ChangePayload | Unreadable | null {
  if (libraryId !== PERSONAL_LIBRARY_ID || !isSyncedPreferenceKey(key)) return null
  // A damaged setting is at its default here; that is nobody's choice.
  const stored = db.prepare('SELECT value FROM settings WHERE key = ?').get(key)
  if (stored && parseSetting(stored.value) === undefined) return UNREADABLE

  const source = readPreferenceSource()
  const { noticeAcknowledged: _ownToThisPc, ...ai } = source.ai
  const value = wellFormed(key === 'ai' ? ai : source[key])
  const row = { value, ...(isSeed && { seed: true }) }
  return { kind: 'preference', op: 'upsert', id: key, row, via: 'app', aiAssist: null }
}

/** `approvedIn`: the version of the member list that let the sending computer in. */
export function seedRank(row: ChangePayload['row'], approvedIn: number | undefined): number {
  if (!row.seed) return 0
  if (row.approving) return 1
  return approvedIn === undefined ? Number.MAX_SAFE_INTEGER : 1 + Math.max(1, approvedIn)
}

/** Keys that were stored, and whose effects are still due. */
const storedKeys = new Set<string>()

export function applyPreference(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  const { id: key, row } = payload
  if (libraryId !== PERSONAL_LIBRARY_ID || !isSyncedPreferenceKey(key)) return 'skipped'
  const value = checkPreference(key, row.value)
  if (value === undefined) return 'skipped'
  const rank = seedRank(row, meta.approvedIn)
  if (hasEntries(key)) {
    const joined = joinEntries(db, payload, value, meta, rank)
    if (!joined) return 'outranked'
    storeSetting(key, key === 'ai' ? checkPreference(key, joined.value) : joined.value)
    return 'applied'
  }
  const counts = wins(db, libraryId, payload, meta, rank)
  if (key === 'packItems') keepReplacedPackItems(counts ? readPreferenceSource().packItems : value)
  if (!counts) return 'outranked'
  storeSetting(key, value)
  noteApplied(db, libraryId, payload, meta, { seed: rank })
  return 'applied'
}

function storeSetting(key: PreferenceKey, value: unknown) {
  writeSetting(key, value)
  onCommit(() => storedKeys.add(key))
}

/** After a pass: what depends on the settings that it brought takes effect, once. */
export function finishPreferences() {
  if (storedKeys.size === 0) return
  const keys = new Set(storedKeys)
  storedKeys.clear()
  settingsSynced(keys)
}

/** The value as a save here would store it; undefined when it would refuse it. */
function checkPreference(key: PreferenceKey, value: unknown): unknown {
  switch (key) {
    case 'features': {
      const isMap = isPlainObject(value)
      const areSwitches = isMap && Object.values(value).every((on) => typeof on === 'boolean')
      return areSwitches ? readFeatureSwitches(value) : undefined
    }
    case 'packItems':
      return isPlainObject(value) ? normalizePackItems(value, null) : undefined
    // One that is in use may be older than the rules for new ones.
    case 'blockHeaderMarker':
      return headerMarkerProblem(value) === null ? value : undefined
    case 'blockTypes':
    case 'promptTypes':
      return AppConfigPatchSchema.safeParse({ [key]: value }).data?.[key]
    case 'ai': {
      if (!isPlainObject(value)) return undefined
      // Older versions know no extra models.
      const { extraModels, noticeAcknowledged } = readPreferenceSource().ai
      const ai = { extraModels, ...value, noticeAcknowledged }
      const checked = AppSettingsPatchSchema.safeParse({ ai }).data?.ai
      return checked && withChosenModels(checked)
    }
    default:
      return AppSettingsPatchSchema.safeParse({ [key]: value }).data?.[key]
  }
}
