import { decryptString } from '../storage/encryption.ts'

/** Texts that one request has decrypted, by "block:" or "prompt:" and the item's id. */
export type PlainTexts = Map<string, string>

/** Decrypts a text only the first time that the request asks for it. */
export function decryptOnce(texts: PlainTexts, key: string, stored: string): string {
  const known = texts.get(key)
  if (known !== undefined) return known
  const text = decryptString(stored)
  texts.set(key, text)
  return text
}
