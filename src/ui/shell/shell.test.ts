import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { openApp } from '../../../tests/support/app.ts'
import type { BackEnd } from '../../../tests/support/backEnd.ts'
import type { NotificationItem } from '../../shared/answers.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import type { Block } from '../../shared/items.ts'

const link = (page: Page, name: string) =>
  page.getByRole('navigation').getByRole('button', { name })
const heading = (page: Page, name: string) => page.getByRole('heading', { name, level: 1 })

async function addBlock(backEnd: BackEnd, name: string) {
  const block = { name, type: 'Role', content: 'You are kind.', tags: [], folderId: null }
  return (await backEnd.request<Block>('mcp', 'POST', '/blocks', block)).body
}

test('the person moves between screens, and back the way they came', async (t) => {
  const { page } = await openApp(t)
  await link(page, 'Blocks').click()
  await heading(page, 'Blocks').waitFor()
  await page.keyboard.press('Control+6')
  await heading(page, 'Archive').waitFor()

  await link(page, 'Back').click()
  await heading(page, 'Blocks').waitFor()
  await link(page, 'Back').click()
  await heading(page, 'Home').waitFor()
  assert.equal(await link(page, 'Back').isDisabled(), true)
})

test('a list follows what an outside agent adds, once the window is looked at', async (t) => {
  const { page, backEnd } = await openApp(t)
  await link(page, 'Blocks').click()
  await addBlock(backEnd, 'Careful research assistant')
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await page.getByText('Careful research assistant').waitFor()
})

test('a locked window shows nothing but the lock, and keeps what it was doing', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: (backEnd) =>
      backEnd.request('renderer', 'POST', '/app-lock/enable', { password: 'open' }),
  })
  const field = page.getByRole('textbox', { name: 'App Lock password' })
  await field.fill('wrong')
  await page.keyboard.press('Enter')
  await page.getByText('Incorrect password.').waitFor()
  assert.equal(await page.getByRole('navigation').count(), 0)
  await page.keyboard.type('open')
  await page.keyboard.press('Enter')
  await heading(page, 'Home').waitFor()
})
