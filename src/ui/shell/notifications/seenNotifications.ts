import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'

// What has been shown as a toast isn't shown again after a restart.
const STORAGE_KEY = 'notifications-seen'

export function readSeen(): string[] {
  try {
    const stored: unknown = JSON.parse(readStoredText(STORAGE_KEY) ?? '')
    return Array.isArray(stored) ? stored : []
  } catch {
    return [] // nothing yet, or no JSON
  }
}

export function writeSeen(ids: string[]) {
  writeStored(STORAGE_KEY, JSON.stringify(ids))
}
