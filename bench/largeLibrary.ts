import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { openApp } from '../tests/support/app.ts'
import { createLargeLists } from './browsing.ts'
import { reportBy, workOfPages } from './report.ts'

/** By then the page has put together what a search looks at. */
const IDLE_MS = 2000
const TYPED = Array.from('refund pol', (_, index) => 'refund pol'.slice(0, index + 1))

/** What the person's keys and clicks cost the page with a large library, drawing included. */
export async function benchLargeLibrary(): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const { page } = await openApp({ after: (end) => ends.push(end) })
  const report = reportBy(await workOfPages(page))
  const { blocks, folders } = createLargeLists()
  await answerList(page, 'blocks', blocks)
  await answerList(page, 'folders', folders)
  await page.reload()
  await page.getByRole('combobox', { name: 'Search' }).focus()
  await wait(IDLE_MS)
  await page.evaluate(
    (texts) => Object.assign(window, { texts }),
    blocks.map(({ content }) => content.toLowerCase()),
  )
  await report(
    'type ten letters into the search of Home, over 10,000 items',
    () => page.evaluate(type, TYPED),
    () => page.evaluate(lookThroughTexts, TYPED),
    'ten looks at their bare texts in the page',
  )

  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('radio', { name: 'List view' }).click()
  await page.getByRole('textbox', { name: 'Search' }).focus()
  await wait(IDLE_MS)
  await report(
    'type a letter into the search of 10,000 blocks, and take it back',
    () => page.evaluate(type, TYPED.slice(-2)),
    () => page.evaluate(lookThroughTexts, TYPED.slice(-2)),
    'two looks at their bare texts in the page',
  )
  await page.getByRole('button', { name: 'Clear search' }).click()
  for (const [what, button] of [
    ['turn the order of the list round', '[aria-label^="Sort "][aria-label$="ending"]'],
    ['open or close the filter of its names', 'th [aria-label="Filter this column"]'],
  ] as const) {
    await report(
      what,
      () => page.evaluate(click, button),
      () => page.evaluate(sortTexts),
      'their bare texts, sorted in the page',
    )
  }
  for (const end of ends) await end()
}

/** Lets the page read a list that would take minutes to save. */
function answerList(page: Page, name: string, items: object[]) {
  return page.route(new RegExp(`/${name}\\?news=`), (route) =>
    route.request().method() === 'OPTIONS'
      ? route.fallback()
      : route.fulfill({
          headers: { 'access-control-allow-origin': '*' },
          json: { cursor: 'large', full: true, items },
        }),
  )
}

/** In the page: what typing into the focused field does; each text is drawn before the next. */
async function type(texts: string[]) {
  const field = document.activeElement as HTMLInputElement
  // React has put a property of its own on the field, which would hide the change from it.
  const value = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')
  for (const text of texts) {
    value?.set?.call(field, text)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
    await new Promise((drawn) => requestIdleCallback(drawn))
  }
}

async function click(selector: string) {
  document.querySelector<HTMLElement>(selector)!.click()
  await new Promise((drawn) => requestIdleCallback(drawn))
}

function lookThroughTexts(queries: string[]) {
  const { texts } = window as unknown as { texts: string[] }
  return queries.map((query) => texts.filter((text) => text.includes(query)).length)
}

function sortTexts() {
  const { texts } = window as unknown as { texts: string[] }
  return texts.toSorted().length
}
