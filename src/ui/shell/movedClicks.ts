/**
 * A click is meant for what was pressed. Where a late answer moves that away before the mouse button
 * is released, the browser would only click on what lies around it.
 */
export function clickWhatWasPressed() {
  let pressed: Element | null = null
  let place = { x: 0, y: 0 }

  addEventListener(
    'pointerdown',
    ({ target, clientX: x, clientY: y }) => {
      pressed = target instanceof Element ? target.closest(CONTROLS) : null
      place = { x, y }
    },
    { capture: true },
  )
  addEventListener(
    'click',
    (event) => {
      const { target, clientX, clientY } = event
      const isAround = target instanceof Node && target !== pressed && target.contains(pressed)
      const isStill = Math.hypot(clientX - place.x, clientY - place.y) < DRAGGED_PX
      if (!isAround || !isStill || !pressed || isOver(pressed, place) || !isInReach(pressed)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      pressed.dispatchEvent(new MouseEvent('click', event))
    },
    { capture: true },
  )
}

const CONTROLS = 'button, a, label, summary, [role=option], [role=row]'

const DRAGGED_PX = 4

function isOver(control: Element, { x, y }: { x: number; y: number }): boolean {
  const { left, right, top, bottom } = control.getBoundingClientRect()
  return x >= left && x <= right && y >= top && y <= bottom
}

/** Not where another screen, the lock or a dialog has come in front of it meanwhile. */
function isInReach(control: Element): boolean {
  const isHeldBack =
    control.closest('[inert]') || getComputedStyle(control).pointerEvents === 'none'
  return !isHeldBack && control.checkVisibility()
}
