/**
 * React keeps the default value of a text area like its value. To write each letter there ends the browser's step
 * of typing, and one undo takes back no more: of what was typed, React reads that it is written already.
 */
export function undoWholeSteps() {
  let area: EventTarget | null = null
  let typed = ''
  addEventListener(
    'input',
    ({ target }) => {
      if (target instanceof HTMLTextAreaElement) [area, typed] = [target, target.value]
    },
    { capture: true },
  )

  const defaultValue = Object.getOwnPropertyDescriptor(
    HTMLTextAreaElement.prototype,
    'defaultValue',
  )!
  Object.defineProperty(HTMLTextAreaElement.prototype, 'defaultValue', {
    ...defaultValue,
    get(this: HTMLTextAreaElement) {
      if (this === area && this.value !== typed) area = null // another text was set
      return this === area ? typed : defaultValue.get!.call(this)
    },
  })
}
