/** The message that the person is writing, of which there is one. It outlasts the window. */
import { encryptString } from '../storage/encryption.ts'
import { deleteSetting, readSetting, writeSetting } from '../storage/settingRows.ts'
import { readableText } from './messages.ts'

const DRAFT_ROW = 'internal:chatDraft'

export function readChatDraft(): string {
  const stored = readSetting(DRAFT_ROW)
  return typeof stored === 'string' ? readableText(stored) : ''
}

export function keepChatDraft(text: string) {
  if (text === '') deleteSetting(DRAFT_ROW)
  else writeSetting(DRAFT_ROW, encryptString(text))
}
