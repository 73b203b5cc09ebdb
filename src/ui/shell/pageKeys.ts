const KEYS = /^(Page(Up|Down)|Home|End|Arrow(Up|Down)| )$/
/** Screens, panes and dialogs: they have the focus after a click on a text in them. */
const FRAMES = ':is(main, section, div)[tabindex="-1"]:is(:not([role]), [role=dialog])'

/**
 * Page Down and its like scroll the text that was clicked, or opened by keyboard: the browser scrolls
 * only what is around the focus.
 */
export function scrollWhatIsRead() {
  addEventListener(
    'keydown',
    ({ key }) => {
      const frame = document.activeElement
      if (!KEYS.test(key) || !frame?.matches(FRAMES) || scrolls(frame)) return
      // Not a box: the space would be typed there.
      const scrollers = [...frame.querySelectorAll<HTMLElement>(':not(textarea)')].filter(scrolls)
      const clicked = getSelection()?.anchorNode ?? null
      const scroller =
        scrollers.findLast((each) => each.contains(clicked)) ??
        scrollers.sort((a, b) => b.clientHeight - a.clientHeight)[0]
      scroller?.focus({ preventScroll: true, focusVisible: false })
    },
    { capture: true },
  )
}

function scrolls(element: Element): boolean {
  const isLonger = element.scrollHeight > element.clientHeight
  return isLonger && /auto|scroll/.test(getComputedStyle(element).overflowY)
}
