/**
 * In a text that Undo has emptied, the browser goes on with what was typed before, such as its name,
 * and takes the keyboard there: what is typed next would be the name.
 */
export function keepUndoInEmptyText() {
  let undone: EventTarget | null = null
  let cleared: EventTarget | null = null
  /** What was cleared by hand comes back behind what was typed elsewhere since. */
  const comingBack = new WeakSet<EventTarget>()
  addEventListener(
    'input',
    (event) => {
      const { inputType, target } = event as InputEvent
      if (cleared && cleared !== target) comingBack.add(cleared)
      undone = inputType === 'historyUndo' ? target : null
      cleared = undone || (target as HTMLTextAreaElement).value ? null : target
    },
    { capture: true },
  )
  addEventListener(
    'beforeinput',
    (event) => {
      const text = document.activeElement
      const isOver = event.inputType === 'historyUndo' && event.target !== text && undone === text
      if (!isOver || !(text instanceof HTMLTextAreaElement) || text.value) return
      if (!comingBack.has(text) && !comingBack.has(event.target!)) event.preventDefault()
    },
    { capture: true },
  )
}
