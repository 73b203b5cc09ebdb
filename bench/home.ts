/*
 * Measures how long Home, showing one widget of each type, blocks the page while a person acts on
 * it. `fillLibrary` writes the library before `openApp` starts on the same folder. Each act goes
 * to `report` as a function that first brings the page into its starting state, untimed, and then
 * returns the act itself. The acts follow each other in one page, so each has to leave it fit for
 * the next.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { defaultWidgetConfig, WIDGET_TYPES } from '../src/shared/home/widgets.ts'
import { openApp } from '../tests/support/app.ts'
import { fillLibrary } from './fillLibrary.ts'

const ITEMS = 10_000
const TIMES = 7
/** The browser tells of no shorter pause. */
const SHORTEST_MS = 50
/** After this long, nothing that an act has set off still runs. */
const QUIET_MS = 500

/** How long Home with every widget lets a person wait at most, in a large library. */
export async function benchHome(): Promise<void> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  const ends: (() => Promise<void>)[] = []
  try {
    fillLibrary(dataFolder, ITEMS)
    const homeWidgets = WIDGET_TYPES.map((type, index) => ({
      id: type,
      type,
      gridPos: { row: index, col: 0 },
      config: defaultWidgetConfig(type),
    }))
    const { page } = await openApp(
      { after: (end) => ends.push(end) },
      {
        dataFolder,
        prepare: ({ request }) =>
          request('renderer', 'PATCH', '/settings', { homeWidgets, homeGridRows: 12 }),
      },
    )
    page.setDefaultTimeout(0) // a busy machine takes as long as it takes
    // Rows in this widget show that its data has arrived, so loading doesn't fall into the first
    // act.
    await page.locator('[data-widget=blockUsage] [data-row]').first().waitFor()
    const button = (name: string) => page.getByRole('button', { name, exact: true }).first()

    await report(page, 'open Home', async () => {
      await button('Archive').click()
      return () => button('Home').click()
    })
    await report(page, 'drag a widget over it', async () => {
      // Ends the drag of the run before, since the act leaves the button pressed.
      await page.mouse.up()
      await page.locator('[data-widget=favorites]').hover()
      await page.getByLabel('Drag to move Favorites widget').hover()
      await page.mouse.down()
      return () => page.mouse.move(900, 700, { steps: 40 })
    })
    // The last drag is still going on and would take the next moves of the mouse for its own.
    await page.keyboard.press('Escape')
    await page.mouse.up()
    const search = page.locator('[data-widget=sankey] input[role=combobox]')
    await report(page, 'type into the search of its chart', async () => {
      await search.fill('')
      return () => search.pressSequentially('refund p')
    })
    await search.fill('')
    await page.locator('[data-widget=favorites]').hover()
    await button('Configure Favorites widget').click()
    const option = page.getByRole('switch', { name: 'Show kind' })
    // Nothing to prepare: each click turns the switch the other way, so the seven runs alternate
    // between on and off.
    await report(page, 'switch an option of a widget', async () => () => option.click())
  } finally {
    // The app goes first, as it works in the folder that is then removed.
    for (const end of ends) await end()
    rmSync(dataFolder, { recursive: true })
  }
}

/** The median of the longest pauses of an act. */
async function report(page: Page, job: string, prepare: () => Promise<() => Promise<void>>) {
  const pauses: number[] = []
  while (pauses.length < TIMES) {
    const act = await prepare()
    await wait(QUIET_MS)
    // Sets the longest pause back to 0 after the preparation has died down. It lives on `window`,
    // so an act must not load a new document.
    await page.evaluate(noteLongTasks)
    await act()
    // An act may resolve before its effects are over, and the browser reports long tasks a little
    // later.
    await wait(QUIET_MS)
    pauses.push(await page.evaluate(() => (window as unknown as { longest: number }).longest))
  }
  // Of seven sorted pauses this is the fourth, so three outliers can't move it beyond the others.
  // Without the comparison, numbers would be sorted as strings, 120 before 60.
  const median = pauses.sort((a, b) => a - b)[TIMES >> 1]!
  const pause = median > 0 ? `${median.toFixed(0)} ms` : `less than ${SHORTEST_MS} ms`
  console.log(`${job}, the longest pause: ${pause}`)
}

/** In the page. */
function noteLongTasks() {
  // `Object.assign` returns `window` itself, so what the observer notes can be read from there
  // later.
  const noted = Object.assign(window, { longest: 0 })
  new PerformanceObserver((list) => {
    noted.longest = Math.max(noted.longest, ...list.getEntries().map(({ duration }) => duration))
  }).observe({ type: 'longtask' })
}
