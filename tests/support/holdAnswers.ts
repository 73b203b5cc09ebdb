import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { PATIENCE_MS } from './patience.ts'

/**
 * Keeps the page waiting for the answers to one kind of request, such as "PATCH" to
 * "/blocks/*", until the test says how they end. What is asked after that is answered as ever.
 */
export async function holdAnswers(page: Page, method: string, path: string) {
  const asked = Promise.withResolvers<void>()
  const end = Promise.withResolvers<'answer' | 'refuse'>()
  let isOver = false
  await page.route(`**/api/v1${path}`, async (route) => {
    if (isOver || route.request().method() !== method) return route.fallback()
    asked.resolve()
    if ((await end.promise) === 'answer') return route.continue()
    return route.fulfill({ status: 400, json: { error: { message: 'Refused by the test.' } } })
  })
  return {
    /** There is such a request. */
    get asked() {
      const tooLate = wait(PATIENCE_MS, undefined, { ref: false }).then(() => {
        throw new Error(`The page never sent ${method} ${path}`)
      })
      return Promise.race([asked.promise, tooLate])
    },
    end(how: 'answer' | 'refuse') {
      isOver = true
      end.resolve(how)
    },
  }
}
