/**
 * The settings that hold people's own words and choices, as single entries: what one computer adds and
 * another one changes is then there on both.
 */

import { isScope } from '../../shared/ai/instructions/ids.ts'
import {
  type AiInstructionSet,
  defaultAiInstructionSet,
  normalizeAiInstructionSet,
} from '../../shared/ai/instructions/instructionSet.ts'
import { isShippedSetScope } from '../../shared/ai/instructions/shippedSets.ts'
import { AI_PROVIDER_IDS, type AiProviderId, type AiSettings } from '../../shared/ai/providers.ts'
import { normalizeQuickLaunchLayouts } from '../../shared/home/quickLaunch.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { textsOf } from '../../shared/json/textsOf.ts'
import { FEATURE_IDS, readFeatureSwitches } from '../../shared/settings/features.ts'
import {
  type CustomShortcuts,
  findComboOwner,
  SHORTCUT_DEFS,
  type ShortcutId,
} from '../../shared/settings/shortcuts.ts'
import { DEFAULT_BLOCK_TYPES, DEFAULT_PROMPT_CATEGORIES } from '../../shared/text/categories.ts'
import {
  defaultWebBookmarks,
  MAX_WEB_BOOKMARKS,
  normalizeWebBookmarks,
  sameBookmarkUrl,
  type WebBookmark,
} from '../../shared/web/webTabs.ts'
import { normalizeAiSettings, withChosenModels } from './aiSettings.ts'

/** In their order. One that is null was taken away, although it is there by default. */
export type SettingEntries = ReadonlyMap<string, unknown>

type Words = { what: string; words: string }

type EntrySetting = {
  /** What differs from the defaults. */
  entriesOf: (value: unknown) => Map<string, unknown>
  /** By the setting's own rules and limits. What stands further behind gives way. */
  valueOf: (entries: SettingEntries) => unknown
  /** What people have written in an entry, and how they know it. */
  wordsOf: (id: string, entry: unknown) => Words | null
}

/** Begins every id: an entry may have any name, also one that means something in a change. */
const MARK = '='

export const ENTRY_SETTINGS = {
  aiInstructions: {
    entriesOf: instructionEntries,
    valueOf: instructionSet,
    wordsOf: instructionWords,
  },
  webBookmarks: {
    entriesOf: bookmarkEntries,
    valueOf: bookmarks,
    wordsOf: (_id, entry) => {
      const { title, url } = entry as WebBookmark
      return { what: 'bookmark', words: `${title}, ${url}` }
    },
  },
  blockTypes: listSetting(DEFAULT_BLOCK_TYPES),
  promptTypes: listSetting(DEFAULT_PROMPT_CATEGORIES),
  customShortcuts: {
    entriesOf: (value) => recordEntries(isPlainObject(value) ? value : {}),
    valueOf: (entries) => withoutDoubles(entriesRecord(entries) as CustomShortcuts),
    wordsOf: (id, combo) => {
      const label = SHORTCUT_DEFS.find((def) => MARK + def.id === id)?.label
      return label === undefined ? null : { what: `shortcut “${label}”`, words: String(combo) }
    },
  },
  quickLaunchLayouts: {
    entriesOf: (value) => recordEntries(normalizeQuickLaunchLayouts(value)),
    valueOf: (entries) => normalizeQuickLaunchLayouts(entriesRecord(entries)),
    wordsOf: () => null,
  },
  features: {
    entriesOf: (value) => goneEntries(FEATURE_IDS.filter((id) => !readFeatureSwitches(value)[id])),
    valueOf: (entries) =>
      readFeatureSwitches(Object.fromEntries(goneNames(entries).map((id) => [id, false]))),
    wordsOf: () => null,
  },
  hiddenColumns: {
    entriesOf: (value) => goneEntries(textsOf(value)),
    valueOf: goneNames,
    wordsOf: () => null,
  },
  ai: { entriesOf: modelEntries, valueOf: modelSettings, wordsOf: () => null },
} as const satisfies Record<string, EntrySetting>

export type EntrySettingKey = keyof typeof ENTRY_SETTINGS

export function hasEntries(key: string): key is EntrySettingKey {
  return Object.hasOwn(ENTRY_SETTINGS, key)
}

/** The ids of the entries in which two stored values differ; null stands for no stored value. */
export function changedEntries(key: string, before: string | null, after: string): string[] {
  if (!hasEntries(key)) return []
  const [old, next] = [before, after].map((stored) =>
    ENTRY_SETTINGS[key].entriesOf(stored === null ? null : parseJson(stored)),
  )
  const ids = new Set([...old.keys(), ...next.keys()])
  return [...ids].filter((id) => JSON.stringify(old.get(id)) !== JSON.stringify(next.get(id)))
}

/** Those for which the setting had no room. An address that has another bookmark misses none. */
export function leftOut(key: EntrySettingKey, entries: SettingEntries, value: unknown): string[] {
  const kept = ENTRY_SETTINGS[key].entriesOf(value)
  const urls = key === 'webBookmarks' ? (value as WebBookmark[]).map(({ url }) => url) : []
  const isMissed = (id: string, entry: unknown) =>
    entry !== null &&
    !kept.has(id) &&
    !urls.some((url) => sameBookmarkUrl(url, (entry as WebBookmark).url))
  return [...entries].flatMap(([id, entry]) => (isMissed(id, entry) ? [id] : []))
}

// What is there by default, and was switched off or hidden

function goneEntries(names: readonly string[]): Map<string, unknown> {
  return new Map(names.map((name) => [MARK + name, null]))
}

function goneNames(entries: SettingEntries): string[] {
  return [...entries.keys()].map((id) => id.slice(MARK.length))
}

// AI models

type ModelSettings = Omit<AiSettings, 'noticeAcknowledged'>

/** Who joins a library finds its choices, also where these are the defaults, and adds further models. */
function modelEntries(value: unknown): Map<string, unknown> {
  const { defaultProvider, models, extraModels } = withChosenModels(value)
  return new Map<string, unknown>([
    [`${MARK}provider`, defaultProvider],
    ...AI_PROVIDER_IDS.flatMap((id) => [
      [`${MARK}first ${id}`, { id, model: models[id] ?? '' }] as const,
      ...extraModels[id].map((model) => [`${MARK}extra ${id} ${model}`, { id, model }] as const),
    ]),
  ])
}

function modelSettings(entries: SettingEntries): ModelSettings {
  const { defaultProvider, models, extraModels } = normalizeAiSettings(null)
  const settings = { defaultProvider, models, extraModels }
  for (const [key, entry] of entries) {
    if (key === `${MARK}provider`) settings.defaultProvider = entry as AiProviderId
    else {
      const { id, model } = entry as { id: AiProviderId; model: string }
      if (key.startsWith(`${MARK}first `)) models[id] = model
      else extraModels[id].push(model)
    }
  }
  return settings
}

// Lists of names, and records

function listSetting(builtIn: readonly string[]): EntrySetting {
  return {
    entriesOf: (value) => {
      const own = textsOf(value).filter((name) => !builtIn.includes(name))
      return new Map(own.map((name) => [MARK + name, name]))
    },
    valueOf: (entries) => [...builtIn, ...textsOf([...entries.values()])],
    wordsOf: () => null,
  }
}

function recordEntries(record: Record<string, unknown>): Map<string, unknown> {
  return new Map(Object.entries(record).map(([id, member]) => [MARK + id, member]))
}

function entriesRecord(entries: SettingEntries): Record<string, unknown> {
  return Object.fromEntries([...entries].map(([id, member]) => [id.slice(MARK.length), member]))
}

/** No two shortcuts have one combination. */
function withoutDoubles(custom: CustomShortcuts): CustomShortcuts {
  const kept = new Map(Object.entries(custom))
  for (const [id, combo] of Object.entries(custom).reverse()) {
    const isKnown = SHORTCUT_DEFS.some((def) => def.id === id)
    if (!isKnown || !findComboOwner(combo, Object.fromEntries(kept), id as ShortcutId)) continue
    kept.delete(id)
  }
  return Object.fromEntries(kept)
}

// Bookmarks

function bookmarkEntries(value: unknown): Map<string, unknown> {
  const stored = normalizeWebBookmarks(value)
  const defaults = new Map(defaultWebBookmarks().map((bookmark) => [bookmark.id, bookmark]))
  const own = stored.filter((bookmark) => {
    const { title, url } = defaults.get(bookmark.id) ?? {}
    return bookmark.title !== title || bookmark.url !== url
  })
  const ids = new Set(stored.map(({ id }) => id))
  const removed = [...defaults.keys()].filter((id) => !ids.has(id))
  return new Map<string, unknown>([
    ...own.map((bookmark): [string, unknown] => [MARK + bookmark.id, bookmark]),
    ...removed.map((id): [string, unknown] => [MARK + id, null]),
  ])
}

/** The default ones stand first, as they do in every list that somebody has added to. */
function bookmarks(entries: SettingEntries): WebBookmark[] {
  const defaults = defaultWebBookmarks().map((it): [string, unknown] => [MARK + it.id, it])
  const all = [...new Map([...defaults, ...entries]).values()].filter(
    (entry) => entry !== null,
  ) as WebBookmark[]
  const isFirst = ({ url }: WebBookmark, at: number) =>
    all.findIndex((other) => sameBookmarkUrl(other.url, url)) === at
  return all.filter(isFirst).slice(0, MAX_WEB_BOOKMARKS)
}

// AI instructions

/** Texts that nobody has changed are the application's, and follow its version. */
function instructionEntries(value: unknown): Map<string, unknown> {
  const { entries, suggestions, ...limits } = normalizeAiInstructionSet(value)
  const { entries: _, suggestions: __, ...defaults } = defaultAiInstructionSet()
  const scopes = new Set(entries.map(({ scope }) => scope))
  const ownScopes = [...scopes].filter((scope) => scope !== 'default' && !isShippedSetScope(scope))
  const ownLimits = Object.entries(limits).filter(
    ([name, limit]) =>
      JSON.stringify(limit) !== JSON.stringify(defaults[name as keyof typeof defaults]),
  )
  return new Map<string, unknown>([
    ...ownScopes.map((scope): [string, unknown] => [`${MARK}set ${scope}`, scope]),
    ...entries
      .filter(({ userModified }) => userModified)
      .map((entry): [string, unknown] => [`${MARK}text ${entry.scope} ${entry.id}`, entry]),
    ...suggestions
      .filter(({ userModified }) => userModified)
      .map((suggestion): [string, unknown] => [`${MARK}suggestion ${suggestion.id}`, suggestion]),
    ...ownLimits.map(([name, limit]): [string, unknown] => [`${MARK}limit ${name}`, limit]),
  ])
}

function instructionSet(own: SettingEntries): AiInstructionSet {
  const ofKind = (kind: string) =>
    [...own].flatMap(([id, entry]): [string, unknown][] =>
      id.startsWith(`${MARK}${kind} `) ? [[id.slice(kind.length + 2), entry]] : [],
    )
  const scopes = ofKind('set').flatMap(([scope]) => (isScope(scope) ? [{ scope }] : []))
  return normalizeAiInstructionSet({
    ...Object.fromEntries(ofKind('limit')),
    entries: [...ofKind('text').map(([, entry]) => entry), ...scopes],
    suggestions: ofKind('suggestion').map(([, suggestion]) => suggestion),
  })
}

function instructionWords(_id: string, entry: unknown): Words | null {
  if (!isPlainObject(entry)) return null
  const { text, label, instruction } = entry
  if (typeof text === 'string') return { what: 'AI instruction', words: text }
  if (typeof instruction !== 'string') return null
  return { what: 'quick suggestion', words: `${label}: ${instruction}` }
}
