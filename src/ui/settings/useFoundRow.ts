import { type RefObject, useLayoutEffect } from 'react'
import { keepFocus } from '../foundation/controls/keepFocus.ts'
import { isLayerOpen } from '../foundation/controls/openLayers.ts'
import type { SettingsFocus } from '../foundation/settings/settingsFocus.ts'

const HIGHLIGHT_MS = 2000
/** Some rows come only once their pane has loaded what it shows, on a slow computer after seconds. */
const FIND_ROW_FRAMES = 900

/** A group of buttons chooses the one for the keyboard only once it is drawn. */
const FIND_CONTROL_FRAMES = 3

const CONTROLS = 'button, input, select, textarea, a, [tabindex="0"]'
/** What only explains the row. */
const EXPLANATIONS = '[data-info-tip], [data-guide]'

/**
 * Brings the row that the person was led to into the middle, marks it for a moment and gives its
 * control the keyboard.
 */
export function useFoundRow(content: RefObject<HTMLElement | null>, focus: SettingsFocus | null) {
  useLayoutEffect(() => {
    if (!focus) return
    const startedAt = document.activeElement
    let row: HTMLElement | null | undefined
    let unmark = () => {}
    let frame = 0
    let looks = 0
    let looksInRow = 0

    function look() {
      if (!row) {
        row = content.current?.querySelector<HTMLElement>(`[data-setting="${focus?.section}"]`)
        if (row) unmark = markInMiddle(row, content.current!)
      }
      // A panel that led here is only just closing, and keeps the keyboard until then.
      const isReady = row && !isLayerOpen()
      if (isReady && (controlIn(row!) || looksInRow++ === FIND_CONTROL_FRAMES)) {
        return takeKeyboard(row!, startedAt)
      }
      // The result that was chosen is gone, and the row may never come.
      keepFocus(content.current)
      if (looks++ < FIND_ROW_FRAMES) frame = requestAnimationFrame(look)
    }
    look()
    onceUsed(content.current!, () => cancelAnimationFrame(frame))
    return () => {
      cancelAnimationFrame(frame)
      unmark()
    }
  }, [content, focus])
}

/** For a moment, or until what it gives is called. */
function markInMiddle(row: HTMLElement, content: HTMLElement): () => void {
  const bringIntoMiddle = () =>
    row.scrollIntoView({ block: row.offsetHeight < content.clientHeight ? 'center' : 'start' })
  // What is loaded only now moves it, until the person does something there.
  const growth = new ResizeObserver(bringIntoMiddle)
  const stopFollowing = () => growth.disconnect()
  growth.observe(content.firstElementChild!)
  onceUsed(content, stopFollowing)

  function unmark() {
    stopFollowing()
    clearTimeout(timer)
    delete row.dataset.found
  }
  bringIntoMiddle()
  row.dataset.found = ''
  const timer = setTimeout(unmark, HIGHLIGHT_MS)
  return unmark
}

/** As soon as the person does something there. */
function onceUsed(content: HTMLElement, stop: () => void) {
  for (const sign of ['wheel', 'pointerdown', 'keydown']) {
    content.addEventListener(sign, stop, { once: true, passive: true })
  }
}

function takeKeyboard(row: HTMLElement, startedAt: Element | null) {
  const focused = document.activeElement
  // The row took its time, and the person has begun to type elsewhere.
  if (focused !== startedAt && focused?.matches('input, textarea, [contenteditable]')) return
  const control = controlIn(row)
  if (!control) row.tabIndex = -1
  ;(control ?? row).focus()
}

function controlIn(row: HTMLElement): HTMLElement | undefined {
  const isForKeyboard = (it: HTMLElement) =>
    it.tabIndex === 0 && it.checkVisibility() && !it.matches(`:disabled, ${EXPLANATIONS}`)
  return [...row.querySelectorAll<HTMLElement>(CONTROLS)].find(isForKeyboard)
}
