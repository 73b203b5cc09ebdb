import assert from 'node:assert/strict'
import type { Page } from 'playwright-core'
import { FOCUS_SEARCH_INPUT_ID } from '../../src/ui/foundation/state/screens.ts'
import { PATIENCE_MS } from './patience.ts'

/** Waits until the keyboard is there. */
export async function reaches(page: Page, name: string) {
  await page.waitForFunction(focusedName, name).catch(async () => {
    assert.fail(`The keyboard is on "${await page.evaluate(focusedName, null)}", not on "${name}"`)
  })
}

/** Goes from control to control, with Tab or back with Shift+Tab, until it reaches this one. */
export async function goTo(page: Page, name: string, direction: 'on' | 'back' = 'on') {
  const passed: string[] = []
  // What a slow machine has yet to draw is found on another round.
  for (const start = Date.now(); passed.length < 99 || Date.now() - start < PATIENCE_MS; ) {
    await page.keyboard.press(direction === 'on' ? 'Tab' : 'Shift+Tab')
    const reached = (await page.evaluate(focusedName, null)) ?? ''
    if (reached === name) return
    passed.push(reached.slice(0, 50))
  }
  assert.fail(`The keyboard does not reach "${name}", only: ${passed.slice(0, 99).join(', ')}`)
}

/** Goes to the search of the screen, once the arrow keys lead on from it to the rows of its list. */
export async function goToSearch(page: Page) {
  const isReady = (id: string) =>
    document.querySelector(`#${id}:not([inert] *, [aria-busy=true] *)`) !== null
  await page.waitForFunction(isReady, FOCUS_SEARCH_INPUT_ID)
  await page.keyboard.press('Control+f')
}

/** Runs in the page. Null while something else has the focus than what is wanted. */
function focusedName(wanted: string | null): string | null {
  const control = document.activeElement as HTMLInputElement | null
  const label = control?.labels?.[0] ?? control
  const name = control?.getAttribute('aria-label') ?? label?.textContent ?? ''
  return wanted === null || name === wanted ? name : null
}
