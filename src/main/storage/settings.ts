import { prepareAiInstructionSetForSave } from '../../shared/ai/instructions/instructionSet.ts'
import { AppError } from '../../shared/errors.ts'
import type { AppSettingsPatch } from '../../shared/schemas/settings.ts'
import {
  type AppConfig,
  type AppSettings,
  DEFAULT_SETTINGS,
} from '../../shared/settings/defaults.ts'
import { readFeatureSwitches } from '../../shared/settings/features.ts'
import { type BlockFormat, normalizeBlockFormat } from '../../shared/text/blocks.ts'
import { clearRuntimeValueHistory } from '../library/runtimeValues.ts'
import { purgeWebHistory } from '../web/webHistory.ts'
import { cleanSettings, savedOrDefault } from './cleanSettings.ts'
import { getConfig } from './config.ts'
import { getDb } from './database.ts'
import { parseJson } from './parseJson.ts'
import { readSetting, writeSetting } from './settingRows.ts'
import { onCommit, withTransaction } from './transactions.ts'

const ALLOWED_SETTINGS_KEYS: ReadonlySet<string> = new Set(Object.keys(DEFAULT_SETTINGS))

export class InvalidSettingsKeyError extends AppError {
  constructor(key: string) {
    super(400, `"${key}" is not a valid settings key`)
  }
}

export function getSettings(): AppSettings {
  const rows = getDb()
    .prepare("SELECT key, value FROM settings WHERE key NOT GLOB 'internal:*'")
    .all()
  return cleanSettings(
    Object.fromEntries(rows.map((row) => [String(row.key), parseJson(String(row.value))])),
  )
}

// Every outside request and every composed prompt asks for these: they cost less alone.

/** What outside programs may do. */
export function readExternalAccess(): AppSettings['externalAccess'] {
  return savedOrDefault('externalAccess', readSetting('externalAccess'))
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

  return withTransaction(getDb(), () => {
    for (const [key, value] of Object.entries(patch)) {
      if (value !== undefined) writeSetting(key, prepareForSave(key, value))
    }
    const settings = getSettings()
    if (!settings.rememberRuntimeValues) clearRuntimeValueHistory(null)
    if (patch.webHistoryDays !== undefined) purgeWebHistory(settings.webHistoryDays)

    onCommit(() => applySpellcheckSetting(settings.spellcheckEnabled))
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

const savedListeners: ((settings: AppSettings) => void)[] = []
const syncedListeners = new Set<() => void>()
let switchSpellchecker: ((enabled: boolean) => void) | null = null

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

/** The window brings the spell checker that the setting switches. */
export function setSpellchecker(switchIt: ((enabled: boolean) => void) | null) {
  switchSpellchecker = switchIt
}

export function applySpellcheckSetting(enabled: boolean) {
  switchSpellchecker?.(enabled)
}

// Sync between the person's own computers

/** What the person's other computers get: the settings and the config lists in one record. */
export function readPreferenceSource(): AppSettings & AppConfig {
  return { ...getSettings(), ...getConfig() }
}

/** Puts into effect what sync has checked and written. */
export function settingsSynced(keys: ReadonlySet<string>) {
  const settings = getSettings()
  if (keys.has('spellcheckEnabled')) applySpellcheckSetting(settings.spellcheckEnabled)
  if (keys.has('webHistoryDays')) purgeWebHistory(settings.webHistoryDays)
  settingsChangedInBackground()
}

function prepareForSave(key: string, value: unknown): unknown {
  if (key === 'features') return readFeatureSwitches(value)
  if (key === 'aiInstructions') return prepareAiInstructionSetForSave(value)
  return value
}
