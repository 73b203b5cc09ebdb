/**
 * Enter and Escape do one thing for each press, however long they are held: what has come under
 * the keyboard meanwhile, the next row of a list or the dialog beneath, isn't what was meant. Only
 * a text in which Enter was pressed goes on with new lines.
 */
export function actOncePerPress() {
  let pressedIn: EventTarget | null = null
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      if (!event.repeat) {
        pressedIn = event.target
      } else if (event.key === 'Escape' || event.target !== pressedIn || !hasLines(event.target)) {
        event.preventDefault()
        event.stopImmediatePropagation()
      }
    },
    { capture: true },
  )
}

function hasLines(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLElement && target.isContentEditable)
  )
}
