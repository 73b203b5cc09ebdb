import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { openApp } from '../support/app.ts'

const title = (page: Page, text: string) => page.getByRole('heading', { name: text, level: 1 })

test('a question finds its guide, and Back leads the way that one came', async (t) => {
  const { page } = await openApp(t)
  await page.keyboard.press('F1')
  await title(page, 'Brindlewick guides').waitFor()
  // With any alphabet, a field keeps the keys for editing.
  const isLeftToField = await page.getByLabel('Search the guides').evaluate((field) => {
    const press = { key: 'ش', code: 'KeyA', ctrlKey: true, bubbles: true, cancelable: true }
    return field.dispatchEvent(new KeyboardEvent('keydown', press))
  })
  assert.ok(isLeftToField)
  await page.getByLabel('Search the guides').fill('how do I make a variable')
  await page.getByRole('list', { name: 'Search results' }).getByRole('button').first().waitFor()
  await page.keyboard.press('Enter')
  await title(page, 'Variables').waitFor()
  const next = page.getByRole('navigation', { name: 'More guides' }).getByRole('link').last()
  const following = (await next.innerText()).split('\n').at(-1)!.trim()
  await next.click()
  await title(page, following).waitFor()
  await page.getByRole('article').locator('..').getByRole('button', { name: 'Back' }).click()
  await title(page, 'Variables').waitFor()
  const isInSight = (link: Element) => link.getBoundingClientRect().top < innerHeight
  assert.ok(await next.evaluate(isInSight), 'one reads on where one was')

  // The picture of the theme, and no other.
  const pictures = page.locator('.guide-text img')
  for (const theme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme: theme })
    await pictures
      .and(page.locator(`[data-shot=${theme}]:visible`))
      .first()
      .scrollIntoViewIfNeeded()
    const shown = pictures.and(page.locator(':visible'))
    await page.waitForFunction(
      (theme) => document.querySelector<HTMLImageElement>(`[data-shot=${theme}]`)!.naturalWidth > 0,
      theme,
    )
    assert.equal(await shown.count(), (await pictures.count()) / 2)
  }

  // Ctrl+A takes the text that was clicked, and not every word of the window.
  const text = page.locator('.guide-text')
  await text.locator('p').first().click()
  await page.keyboard.press('Control+a')
  const selected = await page.evaluate(() => String(getSelection()))
  const wordsOf = (text: string) => text.trim().split(/\s+/)
  assert.deepEqual(wordsOf(selected), wordsOf(await text.innerText()))
  // So it does from within what is selected, and with the caps lock.
  await text.locator('p').first().click()
  await page.keyboard.press('Control+A')
  assert.equal(await page.evaluate(() => String(getSelection())), selected)

  // Help stays where it was while the person works elsewhere.
  await page.keyboard.press('Control+2')
  await page.keyboard.press('F1')
  await title(page, 'Variables').waitFor()
})

test('a guide opens beside the dialog that it explains, which stays as it is', async (t) => {
  const { page } = await openApp(t)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'Libraries & sharing' }).click()
  await page.getByRole('button', { name: 'Create a team library' }).click()
  await page.getByLabel('Name', { exact: true }).fill('Harbour')
  await page.getByRole('link', { name: 'How do team libraries work?' }).click()
  const help = page.getByRole('dialog', { name: 'Help' })
  await help.getByRole('heading', { level: 1 }).waitFor()
  await help.getByRole('combobox', { name: 'Guide' }).click()
  await page.getByRole('option', { name: 'Home', exact: true }).click()
  await title(page, 'Home').waitFor()
  // Escape first empties the search.
  const search = help.getByLabel('Search the guides')
  await search.fill('kit')
  await page.keyboard.press('Escape')
  assert.equal(await search.inputValue(), '')
  await page.keyboard.press('Escape')
  await help.waitFor({ state: 'detached' })
  assert.equal(await page.getByLabel('Name', { exact: true }).inputValue(), 'Harbour')
})
