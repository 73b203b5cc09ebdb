import type { KeyboardEvent as KeyPress } from 'react'
import { isComposing } from './openLayers.ts'

/**
 * Fields and editors get each key press before the shortcuts do. What they do with keys by themselves
 * gives way to a shortcut that acts while one types: a key does one thing, the one that the person
 * chose for it.
 */
let pressed: Event | null = null

export function isForShortcut(event: Event): boolean {
  return event === pressed
}

/** Whether a field has nothing to do with a key press: it is a shortcut's, or an input method's. */
export function isForOthers({ nativeEvent }: { nativeEvent: KeyboardEvent }): boolean {
  return isComposing(nativeEvent) || isForShortcut(nativeEvent)
}

/** As the `onKeyDown` of a field: the key leads to what is written next. */
export const goOnWith = (key: 'Enter' | 'Tab', goOn: () => void) => (event: KeyPress) => {
  if (event.key !== key || event.shiftKey || isForOthers(event)) return
  event.preventDefault()
  goOn()
}

/** Before anything else hears of a key press. */
export function noteShortcutPress(event: Event | null) {
  pressed = event
}
