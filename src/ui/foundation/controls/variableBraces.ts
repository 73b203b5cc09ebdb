// Some input methods write braces wide. Nobody sees that a variable in such braces is none: they
// become the usual ones as the last is typed.

import type { SyntheticEvent } from 'react'

const TYPED_TOKEN = /[{｛]{2}([^{}｛｝\n]+)[}｝]{2}$/

/** The variable or comment that a text ends with, in the usual braces; null where it has them already. */
export function withUsualBraces(text: string): { token: string; usual: string } | null {
  const [token, inner] = TYPED_TOKEN.exec(text) ?? []
  if (token === undefined) return null
  const usual = `{{${inner.replace(/^！/, '!')}}}`
  return token === usual ? null : { token, usual }
}

/** For a plain box whose text may use variables, or for what is around several. */
export const variableBox = { onInput: takeUsualBraces, onCompositionEnd: takeUsualBraces }

function takeUsualBraces({ target, nativeEvent }: SyntheticEvent) {
  const isBox = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
  if (!isBox || (nativeEvent as InputEvent).isComposing) return
  // The browser has to be done with what was typed.
  setTimeout(() => {
    const caret = target.selectionStart ?? 0
    const found = withUsualBraces(target.value.slice(0, caret))
    if (!found || target !== document.activeElement) return
    target.setSelectionRange(caret - found.token.length, caret)
    document.execCommand('insertText', false, found.usual) // can be undone
  })
}
