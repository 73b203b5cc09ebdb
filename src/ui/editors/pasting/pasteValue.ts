import type { ClipboardEvent } from 'react'

/** A cell or line that was copied whole brings its end along, which would break the text around a value. */
export function pasteValue(event: ClipboardEvent<HTMLTextAreaElement>) {
  const { value, selectionStart, selectionEnd } = event.currentTarget
  const [line] = /^.+(?=[\r\n]+$)/.exec(event.clipboardData.getData('text/plain')) ?? []
  // Pasted above another line, it stays one.
  const isAboveLine =
    value.includes('\n') &&
    selectionEnd < value.length &&
    (selectionStart === 0 || value[selectionStart - 1] === '\n')
  if (!line || isAboveLine) return
  // Unlike a value that is set, it can be undone.
  if (document.execCommand('insertText', false, line)) event.preventDefault()
}
