import type { Page } from 'playwright-core'

/**
 * Does what leads to a text that shows only for a moment, and waits for it. The page itself looks out
 * for it: this process may ask when it has gone again.
 */
export async function showsBriefly(page: Page, text: string, act: () => unknown) {
  const seen = await page.evaluateHandle(lookOutFor, text)
  await act()
  await page.waitForFunction(({ isSeen }) => isSeen, seen)
}

/** Runs in the page. */
function lookOutFor(text: string) {
  const seen = { isSeen: false }
  const observer = new MutationObserver(() => {
    // Not what only a screen reader is told.
    const path = `//*[text()="${text}"][not(ancestor::*[contains(@class, "sr-only")])]`
    const first = XPathResult.FIRST_ORDERED_NODE_TYPE
    const element = document.evaluate(path, document, null, first).singleNodeValue as Element | null
    if (!element?.checkVisibility({ visibilityProperty: true })) return
    seen.isSeen = true
    observer.disconnect()
  })
  observer.observe(document, { subtree: true, childList: true, characterData: true })
  return seen
}
