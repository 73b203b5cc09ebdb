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
  const { type, inputType, isComposing } = nativeEvent as InputEvent
  const isTyped = type === 'compositionend' || (inputType === 'insertText' && !isComposing)
  const isUndone = inputType === 'historyUndo'
  if (!isBox || !(isTyped || isUndone)) return // what is pasted stays as it is
  const caret = target.selectionEnd ?? 0
  const found = withUsualBraces(target.value.slice(0, caret))
  if (!found) return
  // It comes back selected: the next letter would take its place.
  if (isUndone) return target.setSelectionRange(caret, caret)
  target.setSelectionRange(caret - found.token.length, caret)
  document.execCommand('insertText', false, found.usual) // can be undone
}
