import { announce } from '../announce.ts'

/**
 * For the `ref` of a screen or pane that has just been drawn: it takes the focus when the control
 * that had it has gone with the last content. Otherwise the keyboard would start over at the top.
 * Nobody went there, so only a control shows that it has the focus.
 */
export function keepFocus(pane: HTMLElement | null): void {
  if (document.activeElement !== document.body || !pane) return
  pane.focus({ preventScroll: true, ...(pane.tabIndex < 0 && { focusVisible: false }) })
}

/**
 * For a control that should have got the focus back but has gone by now: the row of the list that
 * took its place does, or else the screen.
 */
export function keepFocusInScreen(): void {
  const row = document.querySelector<HTMLElement>('main [data-row][tabindex="0"]:not([inert] *)')
  keepFocus(row ?? document.querySelector('main'))
}

/**
 * For a menu or popover that has faded out: what was clicked meanwhile, or what a command has
 * opened, keeps the focus.
 */
export function leaveFocus(event: Event): void {
  if (document.activeElement !== document.body) event.preventDefault()
}

const FIRST_CONTROL = ':is(input, textarea, button):enabled:not([hidden], [data-info-tip])'

/**
 * For a control whose work may leave it disabled, or take it away: where it can't have the focus
 * again, the first one of its form, row or panel gets it.
 */
export function keepFocusNear(control: Element | null): () => void {
  const around = control?.closest('form, [data-setting], [role=dialog], section')
  const isByKey = control?.matches(':focus-visible')
  return () => {
    // The browser takes it from a disabled control only when it draws that.
    const focused = document.activeElement
    if (focused instanceof HTMLElement && focused.matches(':disabled')) focused.blur()
    if (control instanceof HTMLElement) keepFocus(control)
    if (document.activeElement !== document.body) return
    const next = around?.querySelector<HTMLElement>(FIRST_CONTROL)
    if (!next) return
    keepFocus(next)
    if (isByKey) ignoreSecondPress(next)
  }
}

const CONTROLS = 'input, textarea, button'

/**
 * For a part of a form that is about to go: the keyboard goes on at the control before it. That is
 * never one that does the same to the part before, which a second press would take away too. Who only
 * hears where the keyboard is now is told that it was done.
 */
export function focusBefore(part: Element | null): void {
  const controls = [...document.querySelectorAll<HTMLElement>(CONTROLS)]
  const pressed = verbOf(document.activeElement)
  const isBefore = (control: HTMLElement) =>
    part?.compareDocumentPosition(control) === Node.DOCUMENT_POSITION_PRECEDING
  const takesFocus = (control: HTMLElement) =>
    control.tabIndex === 0 &&
    !control.matches(':disabled') &&
    (pressed === null || verbOf(control) !== pressed)
  const next = controls.findLast((it) => isBefore(it) && takesFocus(it))
  const isByKey = document.activeElement?.matches(':focus-visible') ?? false
  next?.focus()
  if (isByKey && next) ignoreSecondPress(next)
  announce(pressed === 'Remove' ? 'Removed' : 'Done')
}

/** Whoever presses a key later than that has seen what has the focus. */
const SECOND_PRESS_MS = 2000

/** A key that is held, or pressed twice, was meant for what has gone: here it might send a form, or the next thing away. */
function ignoreSecondPress(control: HTMLElement) {
  const end = new AbortController()
  const { signal } = end
  const deadline = performance.now() + SECOND_PRESS_MS
  const presses = control.localName === 'button' ? ['Enter', ' '] : ['Enter']
  const judge = (event: KeyboardEvent) => {
    if (!event.repeat) end.abort()
    const isLate = !event.repeat && event.timeStamp > deadline
    if (!presses.includes(event.key) || isLate) return
    event.preventDefault()
    event.stopPropagation()
  }
  control.addEventListener('keydown', judge, { capture: true, signal })
  control.addEventListener('blur', () => end.abort(), { signal })
}

/** "Remove" of "Remove model 2"; null where a control has no such name. */
function verbOf(control: Element | null): string | null {
  return control?.ariaLabel?.split(' ')[0] ?? null
}
