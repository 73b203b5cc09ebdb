/** The person's lists of block types and prompt categories; the built-in ones always come first. */

import { textsOf } from '../../shared/json/textsOf.ts'
import type { AppConfigPatch } from '../../shared/schemas/settings.ts'
import type { AppConfig } from '../../shared/settings/defaults.ts'
import {
  categoryList,
  DEFAULT_BLOCK_TYPES,
  DEFAULT_PROMPT_CATEGORIES,
} from '../../shared/text/categories.ts'
import { getDb } from './database.ts'
import { hasSetting, readSetting, writeSetting } from './settingRows.ts'
import { withTransaction } from './transactions.ts'

/** Gives a new library its lists. */
export function ensureConfig() {
  if (!hasSetting('blockTypes')) updateConfig(getConfig())
}

export function getConfig(): AppConfig {
  return {
    blockTypes: blockTypeList(readSetting('blockTypes')),
    promptTypes: promptTypeList(readSetting('promptTypes')),
  }
}

export function updateConfig({ blockTypes, promptTypes }: AppConfigPatch): AppConfig {
  return withTransaction(getDb(), () => {
    if (blockTypes) writeSetting('blockTypes', blockTypeList(blockTypes))
    if (promptTypes) writeSetting('promptTypes', promptTypeList(promptTypes))
    return getConfig()
  })
}

function blockTypeList(stored: unknown): string[] {
  return withDefaults(textsOf(stored), DEFAULT_BLOCK_TYPES)
}

function promptTypeList(stored: unknown): string[] {
  return withDefaults(categoryList(textsOf(stored)), DEFAULT_PROMPT_CATEGORIES)
}

function withDefaults(values: readonly string[], builtIn: readonly string[]): string[] {
  const own = values.map((value) => value.trim()).filter((value) => value !== '')
  return [...new Set([...builtIn, ...own])]
}
