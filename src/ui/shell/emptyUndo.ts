/**
 * In a text that Undo has emptied, the browser goes on with what was typed before, such as its name,
 * and takes the keyboard there: what is typed next would be the name.
 */
export function keepUndoInEmptyText() {
  let undone: EventTarget | null = null
  /** By hand: Undo brings that back, be it behind what was typed elsewhere since. */
  const cleared = new WeakSet<EventTarget>()
  addEventListener(
    'input',
    (event) => {
      const { inputType, target } = event as InputEvent
      undone = inputType === 'historyUndo' ? target : null
      if (!undone && !(target as HTMLTextAreaElement).value) cleared.add(target!)
    },
    { capture: true },
  )
  addEventListener(
    'beforeinput',
    (event) => {
      const text = document.activeElement
      const isOver = event.inputType === 'historyUndo' && event.target !== text && undone === text
      if (!isOver || !(text instanceof HTMLTextAreaElement) || text.value) return
      if (!cleared.has(text) && !cleared.has(event.target!)) event.preventDefault()
    },
    { capture: true },
  )
}
