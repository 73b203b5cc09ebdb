import { type EmailServiceId, isEmailServiceId } from '../../shared/supportMail.ts'
import { readStoredText, writeStored } from '../foundation/storedChoices.ts'

// Remembered on this computer only: another one may have no such mail program.
const STORAGE_KEY = 'brindlewick.supportEmailService'

/** Which service the person writes their mail with; null when they haven't said. */
export function readEmailService(): EmailServiceId | null {
  const stored = readStoredText(STORAGE_KEY)
  return isEmailServiceId(stored) ? stored : null
}

export function writeEmailService(service: EmailServiceId | null) {
  writeStored(STORAGE_KEY, service)
}
