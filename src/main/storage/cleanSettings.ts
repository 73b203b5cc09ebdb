/**
 * The settings from whatever is stored: by an older version, by another computer or
 * from a restored file. The rows stay as they were written; every read cleans them.
 */

import { normalizeAiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import { ModelNameSchema } from '../../shared/ai/modelNames.ts'
import { normalizeChatLocalTools } from '../../shared/chat/offering/categories.ts'
import { normalizeQuickLaunchLayouts } from '../../shared/home/quickLaunch.ts'
import { clampGridSize, normalizeLegacyHomeWidgets } from '../../shared/home/storedWidgets.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { normalizePackItems } from '../../shared/packs.ts'
import { type AppSettingsPatch, AppSettingsPatchSchema } from '../../shared/schemas/settings.ts'
import {
  type AppSettings,
  DEFAULT_SETTINGS,
  type LocalModelLicence,
} from '../../shared/settings/defaults.ts'
import { readFeatureSwitches } from '../../shared/settings/features.ts'
import { normalizeBlockFormat } from '../../shared/text/blocks.ts'
import { normalizeWebBookmarks, normalizeWebHistoryDays } from '../../shared/web/webTabs.ts'
import { normalizeAiSettings } from './aiSettings.ts'
import { APP_LOCK_HASH_KEY } from './settingRows.ts'

type ExternalAccess = AppSettings['externalAccess']

/** The complete settings; `stored` holds the values of the rows there are. */
export function cleanSettings(stored: Record<string, unknown>): AppSettings {
  const saved = <Key extends keyof AppSettingsPatch>(key: Key) => savedOrDefault(key, stored[key])
  const grid = clampGridSize(stored.homeGridColumns, stored.homeGridRows)
  const blockFormat = normalizeBlockFormat(stored)
  return {
    theme: saved('theme'),
    spellcheckEnabled: saved('spellcheckEnabled'),
    commentsDefaultExpanded: saved('commentsDefaultExpanded'),
    hiddenColumns: saved('hiddenColumns'),
    customShortcuts: saved('customShortcuts'),
    appLockEnabled: cleanAppLock(stored),
    autoLockMinutes: saved('autoLockMinutes'),
    externalAccess: cleanExternalAccess(stored),
    rememberRuntimeValues: saved('rememberRuntimeValues'),
    autoInstallUpdates: saved('autoInstallUpdates'),
    homeWidgets: normalizeLegacyHomeWidgets(stored.homeWidgets, grid),
    homeGridColumns: grid.columns,
    homeGridRows: grid.rows,
    recentDays: saved('recentDays'),
    homeExcludePacks: saved('homeExcludePacks'),
    quickLaunchLayouts: normalizeQuickLaunchLayouts(stored.quickLaunchLayouts),
    defaultIncludeName: saved('defaultIncludeName'),
    defaultIncludeType: saved('defaultIncludeType'),
    defaultIncludeStep: saved('defaultIncludeStep'),
    defaultIncludeStepName: saved('defaultIncludeStepName'),
    blockHeaderMarker: blockFormat.blockHeaderMarker,
    blankLinesBetweenBlocks: blockFormat.blankLinesBetweenBlocks,
    features: readFeatureSwitches(stored.features),
    featureSetupComplete: saved('featureSetupComplete'),
    packsOfferDismissed: saved('packsOfferDismissed'),
    // Older versions only listed the packs that were added.
    packItems: normalizePackItems(stored.packItems, stored.packsAdded),
    localModelLicence: normalizeLocalModelLicence(stored.localModelLicence),
    localModelChoice: normalizeLocalModelChoice(stored.localModelChoice),
    localModelIdleMinutes: saved('localModelIdleMinutes'),
    webBookmarks: normalizeWebBookmarks(stored.webBookmarks),
    webHistoryDays: normalizeWebHistoryDays(stored.webHistoryDays),
    chatLocalTools: normalizeChatLocalTools(stored.chatLocalTools),
    ai: normalizeAiSettings(stored.ai),
    aiInstructions: normalizeAiInstructionSet(stored.aiInstructions),
  }
}

function normalizeLocalModelLicence(stored: unknown): LocalModelLicence | null {
  if (!isPlainObject(stored)) return null
  const { licence, modelName, modelVersion, acceptedAt } = stored
  if (typeof licence !== 'string' || licence === '') return null
  if (typeof modelName !== 'string' || typeof acceptedAt !== 'string') return null
  if (typeof modelVersion !== 'number' || !Number.isInteger(modelVersion)) return null
  return { licence, modelName, modelVersion, acceptedAt }
}

function normalizeLocalModelChoice(stored: unknown): string | null {
  return ModelNameSchema.safeParse(stored).data ?? null
}

/** What outside programs may do. Nobody knows what a damaged value allowed: nothing, then. */
export function cleanExternalAccess(stored: Record<string, unknown>): ExternalAccess {
  if (!('externalAccess' in stored)) return DEFAULT_SETTINGS.externalAccess
  return AppSettingsPatchSchema.shape.externalAccess.safeParse(stored.externalAccess).data ?? 'off'
}

/** A damaged row must neither open the window nor lock out somebody who has no password. */
function cleanAppLock({ appLockEnabled, ...stored }: Record<string, unknown>): boolean {
  return typeof appLockEnabled === 'boolean' ? appLockEnabled : APP_LOCK_HASH_KEY in stored
}

/** The stored value where a save would accept it, else the default. */
function savedOrDefault<Key extends keyof AppSettingsPatch>(key: Key, value: unknown) {
  const saved = AppSettingsPatchSchema.shape[key].safeParse(value).data
  // Null is a choice of the person's: "never".
  return (saved === undefined ? DEFAULT_SETTINGS[key] : saved) as AppSettings[Key]
}
