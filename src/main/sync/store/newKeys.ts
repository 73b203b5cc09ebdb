/** Which libraries have yet to hear from this computer that their person has new keys. */

import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'

/**
 * "made": they were made here, and nobody else signs for them. "received": they came from another of the
 * person's computers. "asked": the library's owner was asked, once.
 */
export type ToTell = 'made' | 'received' | 'asked'

const setting = (libraryId: string) => `internal:newKeys:${libraryId}`

export function noteNewKeys(libraryId: string, toTell: ToTell) {
  writeSetting(setting(libraryId), toTell)
}

export function newKeysToTell(libraryId: string): ToTell | null {
  return readSetting(setting(libraryId)) as ToTell | null
}

export function forgetNewKeys(libraryId: string) {
  deleteSetting(setting(libraryId))
}
