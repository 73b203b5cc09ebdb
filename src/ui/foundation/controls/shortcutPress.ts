/**
 * Fields and editors get each key press before the shortcuts do. What they do with keys by themselves
 * gives way to a shortcut that acts while one types: a key does one thing, the one that the person
 * chose for it.
 */
let pressed: Event | null = null

export function isForShortcut(event: Event): boolean {
  return event === pressed
}

/** Before anything else hears of a key press. */
export function noteShortcutPress(event: Event | null) {
  pressed = event
}
