/**
 * The person's API keys and the address of their own server. They lie encrypted, outside
 * the settings record: no answer, sync, export or log can carry them. Only requests and
 * the redaction of reports read them.
 */
import { AI_PROVIDERS, type AiProviderId } from '../../../shared/ai/providers.ts'
import { decryptString, encryptString } from '../../storage/encryption.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'

const HINT_LENGTH = 4
/** The end of a shorter key would give away too much of it. */
const MIN_HINTED_KEY = 12

const BASE_URL_ROW = 'internal:aiServerAddress'
const keyRow = (provider: AiProviderId) => `internal:aiKey:${provider}`

export function getAiKey(provider: AiProviderId): string | null {
  return readSecret(keyRow(provider))
}

export function setAiKey(provider: AiProviderId, key: string) {
  writeSetting(keyRow(provider), encryptString(key))
}

export function clearAiKey(provider: AiProviderId) {
  deleteSetting(keyRow(provider))
}

export function getAiBaseUrl(): string | null {
  return readSecret(BASE_URL_ROW)
}

export function setAiBaseUrl(url: string) {
  writeSetting(BASE_URL_ROW, encryptString(url))
}

export function clearAiBaseUrl() {
  deleteSetting(BASE_URL_ROW)
}

/** What the settings show of a saved key. */
export function keyHint(key: string): string {
  return key.length < MIN_HINTED_KEY ? '' : key.slice(-HINT_LENGTH)
}

/** Whether the person has given what a provider needs; not for the local model. */
export function isKeyedProviderSetUp(provider: AiProviderId): boolean {
  const needed = AI_PROVIDERS[provider].requiresBaseUrl ? getAiBaseUrl() : getAiKey(provider)
  return needed !== null
}

/** What can't be decrypted any more has to be entered anew, like what was never saved. */
function readSecret(row: string): string | null {
  const stored = readSetting(row)
  if (typeof stored !== 'string') return null
  try {
    return decryptString(stored)
  } catch {
    return null
  }
}
