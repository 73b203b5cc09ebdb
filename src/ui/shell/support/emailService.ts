import { type EmailServiceId, isEmailServiceId } from '../../../shared/supportMail.ts'

// Remembered on this computer only: another one may have no such mail program.
const STORAGE_KEY = 'brindlewick.supportEmailService'

/** Which service the person writes their mail with; null when they haven't said. */
export function readEmailService(): EmailServiceId | null {
  try {
    const stored = localStorage.getItem(STORAGE_KEY)
    return isEmailServiceId(stored) ? stored : null
  } catch {
    return null
  }
}

/** Where it can't be stored, the person is asked again. */
export function writeEmailService(service: EmailServiceId | null) {
  try {
    if (service) localStorage.setItem(STORAGE_KEY, service)
    else localStorage.removeItem(STORAGE_KEY)
  } catch {}
}
