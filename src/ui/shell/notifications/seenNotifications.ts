// What has been shown as a toast isn't shown again after a restart.
const STORAGE_KEY = 'notifications-seen'

export function readSeen(): string[] {
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(stored) ? stored : []
  } catch {
    return []
  }
}

/** Where it can't be stored, a notification may show a second time. */
export function writeSeen(ids: string[]) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(ids))
  } catch {}
}
