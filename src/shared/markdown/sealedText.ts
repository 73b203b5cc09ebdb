// Text that markdown has no say in, such as an answer that a person has filled in. Sealed, it
// consists of characters that no text holds and that read like letters: so it can stand in a
// text until that is rendered.

import { escapeHtml } from './escapeHtml.ts'

const FIRST_DIGIT = 0xfde0
export const SEALED = /[\uFDE0-\uFDEF]{4}/g
/** One character of the text that was sealed, or one that wasn't. */
export const SEALED_OR_NOT = /[\uFDE0-\uFDEF]{4}|[\s\S]/g
const SEALED_RUN = /[\uFDE0-\uFDEF]+/g
/** What the renderer makes of it in the address of a link. */
const SEALED_IN_ADDRESS = /(?:%EF%B7%A[\dA-F])+/g
const SLOT_START = '\uFDDE'
const SLOT_END = '\uFDDF'

/** Stands for an empty text, where stars around nothing would be signs. */
const NOTHING = '\uFFFF'

export function seal(text: string): string {
  if (text === '') return seal(NOTHING)
  let sealed = ''
  for (let index = 0; index < text.length; index += 1) {
    for (const shift of [12, 8, 4, 0]) {
      sealed += String.fromCharCode(FIRST_DIGIT + ((text.charCodeAt(index) >> shift) & 15))
    }
  }
  return sealed
}

/** A sealed text that a preview shows as a place to fill in. */
export function sealedSlot(text: string): string {
  return SLOT_START + seal(text) + SLOT_END
}

export function unseal(text: string): string {
  return text.replace(SEALED, (digits) => {
    let code = 0
    for (const digit of digits) code = code * 16 + digit.charCodeAt(0) - FIRST_DIGIT
    const character = String.fromCharCode(code)
    return character === NOTHING ? '' : character
  })
}

/** For rendered text that isn't sanitised yet. */
export function unsealHtml(html: string): string {
  return html
    .replace(SEALED_IN_ADDRESS, (sealed) => {
      const address = unseal(decodeURI(sealed)).toWellFormed()
      return escapeHtml(encodeURI(address).replaceAll('%25', '%'))
    })
    .replace(SEALED_RUN, (sealed) => escapeHtml(unseal(sealed)).replaceAll('\n', '<br>'))
    .replaceAll(SLOT_START, '<span class="runtime-slot">')
    .replaceAll(SLOT_END, '</span>')
}
