import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator } from 'playwright-core'
import { openApp } from '../support/app.ts'

test('a high-contrast theme shows what is chosen, and every switch', async (t) => {
  const { page } = await openApp(t, { page: { forcedColors: 'active' } })
  const outline = (it: Locator) => it.evaluate((element) => getComputedStyle(element).outlineStyle)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'Features', exact: true }).click()
  assert.equal(await outline(page.getByRole('radio', { name: 'Everything' })), 'solid')
  assert.equal(await outline(page.getByRole('radio', { name: 'Simple' })), 'none')

  const box = page.getByRole('switch', { name: 'Home dashboard' })
  const [on, thumb, ground] = await box.evaluate((element) =>
    [element, element.firstElementChild!, document.body].map(
      (drawn) => getComputedStyle(drawn).backgroundColor,
    ),
  )
  assert.ok(on !== thumb && on !== ground, `${on}, ${thumb} on ${ground}`)
})
