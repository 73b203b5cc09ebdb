/**
 * A double click is meant for one thing. Where the first half has put something else under the
 * pointer, be it the next row of a list or another screen, the second half does nothing to it.
 */
export function keepDoubleClicksTogether() {
  let first: Clicked | null = null
  let isStray = false

  addEventListener(
    'click',
    (event) => {
      if (event.detail === 0) return // by the keyboard
      const clicked = clickedOn(event.target)
      if (event.detail === 1) first = clicked
      isStray = event.detail > 1 && !isSame(first, clicked)
      if (isStray) drop(event)
    },
    { capture: true },
  )
  addEventListener('dblclick', (event) => isStray && drop(event), { capture: true })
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
