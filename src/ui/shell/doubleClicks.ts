/**
 * A double click is meant for one thing. Where the first half has put something else under the
 * pointer, be it the next row of a list or another screen, the second half does nothing to it.
 */
export function keepDoubleClicksTogether() {
  let lastPress: PointerEvent | null = null
  let pressed = clickedOn(null)
  let clicked = clickedOn(null)
  let isNext = false
  let count = 0
  let isStray = false

  // A press acts, too: it opens and closes menus, and takes the focus from the box that has come.
  addEventListener(
    'pointerdown',
    (event) => {
      const now = clickedOn(event.target)
      isNext = lastPress !== null && isDouble(lastPress, event)
      if (!isNext) pressed = now
      lastPress = event
      isStray = isOther(pressed, now)
      if (isStray) event.stopImmediatePropagation()
    },
    { capture: true },
  )
  addEventListener(
    'click',
    (event) => {
      if (event.detail === 0) return // by the keyboard
      const now = clickedOn(event.target)
      // The menu that a press has closed no longer keeps the click from what is beneath.
      // Of quick clicks, the browser counts three, and begins anew: an arrow takes those, too.
      if (event.detail === 1 && !(isNext && count === 3 && isArrow(clicked))) {
        clicked = pressed && now
      }
      count = event.detail
      isStray = isOther(clicked, now)
      if (!isStray) return
      drop(event)
      if (isArrow(clicked)) clicked.control.click()
    },
    { capture: true },
  )
  for (const type of ['mousedown', 'pointerup', 'dblclick']) {
    addEventListener(type, (event) => isStray && drop(event), { capture: true })
  }
}

/** Presses aren't counted by the browser, as clicks are. */
function isDouble(first: PointerEvent, second: PointerEvent): boolean {
  const away = Math.hypot(second.clientX - first.clientX, second.clientY - first.clientY)
  return second.button === first.button && second.timeStamp - first.timeStamp < 500 && away < 5
}

/** What a click acts on. */
interface Clicked {
  control: HTMLElement | null
  name: string | null
}

/** A button that stands for its row is a part of it. */
const CONTROLS =
  ':is(button, a, input, textarea, select, summary, [role=option], [tabindex]):not([data-for-row])'

/** Null beside an open menu, which takes everything else out of reach: that only closes it. */
function clickedOn(target: EventTarget | null): Clicked | null {
  if (!(target instanceof Element) || target === document.documentElement) return null
  const control = target.closest('label')?.control ?? target.closest<HTMLElement>(CONTROLS)
  // The same button may go on as another one, "Next" as "Create"; a switch is still the same.
  const isCommand = control?.matches(
    'button:not([aria-pressed], [aria-checked], [aria-expanded], [aria-selected])',
  )
  return { control, name: isCommand ? (control!.ariaLabel ?? control!.textContent) : null }
}

/** An arrow goes along with the row that it moves, and so do quick clicks on it. */
function isArrow(clicked: Clicked | null): clicked is Clicked & { control: HTMLElement } {
  return clicked?.control?.matches('[data-moves-row]') ?? false
}

/** After a click that has only closed a menu, the next one is for itself. */
function isOther(first: Clicked | null, second: Clicked | null): boolean {
  if (!first) return false
  return first.control !== second?.control || first.name !== second.name
}

function drop(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
