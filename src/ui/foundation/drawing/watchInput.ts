export const INPUT_IDLE_MS = 120_000

const INPUT_EVENTS = ['pointerdown', 'pointermove', 'wheel', 'keydown', 'touchstart']

/**
 * Tells when there has been no input for so long, and when the person is back; gives what stops it.
 * Input comes many times a second, so it only notes its time: the one timer isn't set anew.
 */
export function watchInput(
  target: EventTarget,
  limit: number,
  onChange: (isPresent: boolean) => void,
  now = () => performance.now(),
): () => void {
  let isPresent = true
  let lastInput = now()
  let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(look, limit)

  function look() {
    const quiet = now() - lastInput
    if (quiet < limit) {
      timer = setTimeout(look, limit - quiet)
      return
    }
    timer = undefined
    isPresent = false
    onChange(false)
  }
  function noteInput() {
    lastInput = now()
    timer ??= setTimeout(look, limit)
    if (isPresent) return
    isPresent = true
    onChange(true)
  }

  const options = { capture: true, passive: true }
  for (const type of INPUT_EVENTS) target.addEventListener(type, noteInput, options)
  return () => {
    clearTimeout(timer)
    for (const type of INPUT_EVENTS) target.removeEventListener(type, noteInput, options)
  }
}
