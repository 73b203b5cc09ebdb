import type { Page } from 'playwright-core'

/** Waits until a text can be read, be it in a box. */
export async function showsText(page: Page, text: string) {
  await page.waitForFunction((text) => {
    const boxes = [...document.querySelectorAll('textarea')]
    return (
      document.body.textContent.includes(text) || boxes.some(({ value }) => value.includes(text))
    )
  }, text)
}
