import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { openApp } from '../tests/support/app.ts'
import { createLargeLists } from './browsing.ts'
import type { Report } from './text.ts'

/** By then the page has put together what a search looks at. */
const IDLE_MS = 2000
const QUERY = 'refund pol'

/** What key presses in Home's search cost the page. */
export async function benchGlobalSearch(report: Report): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const { page } = await openApp({ after: (end) => ends.push(end) })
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
    () => page.evaluate(type, QUERY),
    () => page.evaluate(lookThroughTexts, QUERY),
    'ten looks at their bare texts in the page',
  )
  for (const end of ends) await end()
}

/** Lets the page read a list that would take minutes to save. */
function answerList(page: Page, name: string, items: object[]) {
  return page.route(new RegExp(`/${name}\\?since=`), (route) =>
    route.request().method() === 'OPTIONS'
      ? route.fallback()
      : route.fulfill({
          headers: { 'access-control-allow-origin': '*' },
          json: { cursor: 'large', full: true, items },
        }),
  )
}

/** In the page: what the browser does for each key. After each, the results are drawn. */
function type(query: string) {
  const field = document.activeElement as HTMLInputElement
  // React has put a property of its own on the field, which would hide the change from it.
  const value = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')
  for (let length = 1; length <= query.length; length += 1) {
    value?.set?.call(field, query.slice(0, length))
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
}

function lookThroughTexts(query: string) {
  const { texts } = window as unknown as { texts: string[] }
  let found = 0
  for (let length = 1; length <= query.length; length += 1) {
    found += texts.filter((text) => text.includes(query.slice(0, length))).length
  }
  return found
}
