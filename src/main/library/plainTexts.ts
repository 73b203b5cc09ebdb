import { readText, type Unreadable } from '../storage/encryption.ts'

/** Decrypted texts, by "block:" or "prompt:" and the item's id. */
export type PlainTexts = Map<string, string | Unreadable>

/** Decrypts a text only the first time that the request asks for it. */
export function decryptOnce(texts: PlainTexts, key: string, stored: string): string | Unreadable {
  const known = texts.get(key)
  if (known !== undefined) return known
  const text = readText(stored)
  texts.set(key, text)
  return text
}
