import type { Page } from 'playwright-core'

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
    asked: asked.promise,
    end(how: 'answer' | 'refuse') {
      isOver = true
      end.resolve(how)
    },
  }
}
