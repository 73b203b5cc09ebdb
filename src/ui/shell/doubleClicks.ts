/**
 * A double click is meant for one thing. Where the first half has put something else under the
 * pointer, be it the next row of a list or another screen, the second half does nothing to it.
 */
export function keepDoubleClicksTogether() {
  // A press acts, too: it opens and closes menus, and takes the focus from the box that has come.
  const isStrayPress = strayHalves()
  const isStrayClick = strayHalves()
  let lastPress: PointerEvent | null = null
  let isStray = false

  addEventListener(
    'pointerdown',
    (event) => {
      isStray = isStrayPress(event, lastPress !== null && isDouble(lastPress, event))
      lastPress = event
      if (isStray) event.stopImmediatePropagation()
    },
    { capture: true },
  )
  addEventListener(
    'click',
    (event) => {
      if (event.detail === 0) return // by the keyboard
      isStray = isStrayClick(event, event.detail > 1)
      if (isStray) drop(event)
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

/** Says of each half whether it is a second one that meets something else than the first. */
function strayHalves() {
  let first: Clicked | null = null
  return ({ target }: Event, isSecond: boolean) => {
    const clicked = clickedOn(target)
    if (!isSecond) first = clicked
    return isSecond && !isSame(first, clicked)
  }
}

/** What a click acts on. */
interface Clicked {
  control: Element | null
  name: string | null
}

/** A button that stands for its row is a part of it. */
const CONTROLS =
  ':is(button, a, input, textarea, select, summary, [role=option], [tabindex]):not([data-for-row])'

function clickedOn(target: EventTarget | null): Clicked {
  if (!(target instanceof Element)) return { control: null, name: null }
  const control = target.closest('label')?.control ?? target.closest(CONTROLS)
  // The same button may go on as another one, "Next" as "Create"; a switch is still the same.
  const isCommand = control?.matches(
    'button:not([aria-pressed], [aria-checked], [aria-expanded], [aria-selected])',
  )
  return { control, name: isCommand ? (control!.ariaLabel ?? control!.textContent) : null }
}

function isSame(first: Clicked | null, second: Clicked): boolean {
  return first?.control === second.control && first.name === second.name
}

function drop(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}
