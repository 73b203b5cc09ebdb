import { prepareAiInstructionSetForSave } from '../../shared/ai/instructions/instructionSet.ts'
import { AppError } from '../../shared/errors.ts'
import type { AppSettingsPatch } from '../../shared/schemas/settings.ts'
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/settings/defaults.ts'
import { readFeatureSwitches } from '../../shared/settings/features.ts'
import { type BlockFormat, normalizeBlockFormat } from '../../shared/text/blocks.ts'
import { withChosenModels } from './aiSettings.ts'
import { cleanExternalAccess, cleanSettings } from './cleanSettings.ts'
import { getConfig } from './config.ts'
import { getDb } from './database.ts'
import { APP_LOCK_HASH_KEY, parseSetting, readSetting, writeSetting } from './settingRows.ts'
import { onCommit, withTransaction } from './transactions.ts'

const ALLOWED_SETTINGS_KEYS: ReadonlySet<string> = new Set(Object.keys(DEFAULT_SETTINGS))

export class InvalidSettingsKeyError extends AppError {
  constructor(key: string) {
    super(400, `"${key}" is not a valid settings key`)
  }
}

export function getSettings(): AppSettings {
  return cleanSettings(readRows("key NOT GLOB 'internal:*' OR key = ?", APP_LOCK_HASH_KEY))
}

// Every outside request and every composed prompt asks for these: they cost less alone.

/** What outside programs may do. */
export function readExternalAccess(): AppSettings['externalAccess'] {
  return cleanExternalAccess(readRows('key = ?', 'externalAccess'))
}

/** How blocks are put together. */
export function readBlockFormat(): BlockFormat {
  return normalizeBlockFormat({
    blockHeaderMarker: readSetting('blockHeaderMarker'),
    blankLinesBetweenBlocks: readSetting('blankLinesBetweenBlocks'),
  })
}

/** Saves the members that have a value: null is one, undefined isn't. */
export function updateSettings(patch: Partial<AppSettings> | AppSettingsPatch): AppSettings {
  const unknownKey = Object.keys(patch).find((key) => !ALLOWED_SETTINGS_KEYS.has(key))
  if (unknownKey !== undefined) throw new InvalidSettingsKeyError(unknownKey)

  const entries = Object.entries(patch).filter(([, value]) => value !== undefined)
  return withTransaction(getDb(), () => {
    for (const [key, value] of entries) writeSetting(key, prepareForSave(key, value))
    const settings = getSettings()
    tellStored(settings, new Set(entries.map(([key]) => key)))
    for (const listener of savedListeners) onCommit(() => listener(settings))
    return settings
  })
}

/**
 * The members of a restored record that are settings, in their usual order. Their
 * values are taken as they are: every read cleans them.
 */
export function pickAllowedSettings(record: Record<string, unknown>): Partial<AppSettings> {
  const keys = [...ALLOWED_SETTINGS_KEYS].filter((key) => Object.hasOwn(record, key))
  return Object.fromEntries(keys.map((key) => [key, record[key]]))
}

// Who hears of changed settings

type StoredListener = (settings: AppSettings, keys: ReadonlySet<string>) => void
const storedListeners: StoredListener[] = []
const savedListeners: ((settings: AppSettings) => void)[] = []
const syncedListeners = new Set<() => void>()

/**
 * Called with the stored keys, whether a save here or another computer brought them, and inside
 * the transaction: for what the database has to forget together with a setting.
 */
export function onSettingsStored(listener: StoredListener) {
  storedListeners.push(listener)
}

/** Called with the new settings after every save on this computer. */
export function onSettingsSaved(listener: (settings: AppSettings) => void) {
  savedListeners.push(listener)
}

/** Called when settings changed without a save here; the answer removes the listener. */
export function onSettingsSynced(listener: () => void): () => void {
  syncedListeners.add(listener)
  return () => syncedListeners.delete(listener)
}

export function settingsChangedInBackground() {
  for (const listener of syncedListeners) listener()
}

function tellStored(settings: AppSettings, keys: ReadonlySet<string>) {
  for (const listener of storedListeners) listener(settings, keys)
}

// Sync between the person's own computers

/** For files and other computers, which may have another version. */
export function settingsToHandOn() {
  const settings = getSettings()
  return { ...settings, ai: withChosenModels(settings.ai) }
}

/** What the person's other computers get: the settings and the config lists in one record. */
export function readPreferenceSource() {
  return { ...settingsToHandOn(), ...getConfig() }
}

/** Puts into effect what sync has checked and written. */
export function settingsSynced(keys: ReadonlySet<string>) {
  withTransaction(getDb(), () => tellStored(getSettings(), keys))
  settingsChangedInBackground()
}

function readRows(condition: string, key: string): Record<string, unknown> {
  const rows = getDb().prepare(`SELECT key, value FROM settings WHERE ${condition}`).all(key)
  return Object.fromEntries(rows.map((row) => [String(row.key), parseSetting(row.value)]))
}

function prepareForSave(key: string, value: unknown): unknown {
  if (key === 'features') return readFeatureSwitches(value)
  if (key === 'aiInstructions') return prepareAiInstructionSetForSave(value)
  if (key === 'ai') return withChosenModels(value)
  return value
}
