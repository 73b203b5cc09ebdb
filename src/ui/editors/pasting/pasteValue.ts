import type { ClipboardEvent } from 'react'

/** A cell or line that was copied whole brings its end along, which would break the text around a value. */
export function pasteValue(event: ClipboardEvent<HTMLTextAreaElement>) {
  const { value, selectionEnd } = event.currentTarget
  const [line] = /^.+(?=[\r\n]+$)/.exec(event.clipboardData.getData('text/plain')) ?? []
  if (!line || selectionEnd < value.length) return
  // Unlike a value that is set, it can be undone.
  if (document.execCommand('insertText', false, line)) event.preventDefault()
}
