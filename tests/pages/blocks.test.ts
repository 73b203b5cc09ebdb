import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, BlockVersion, ExpectedOutput } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'

async function addVariables(backEnd: BackEnd) {
  await backEnd.request('renderer', 'POST', '/variables', { name: 'company', value: 'Harbour' })
  await backEnd.request('renderer', 'POST', '/variables', { name: 'customer', runtime: true })
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function clipboard(page: Page) {
  return await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (await item!.getType(type)).text()
    return { plain: await read('text/plain'), html: await read('text/html') }
  })
}

test('a block from its first word to the copied prompt', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: addVariables,
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  const only = async <Item>(path: string) =>
    (await backEnd.request<Item[]>('renderer', 'GET', path)).body

  // Written with formatting and a variable, and saved by the keyboard.
  await button(page, 'Blocks').click()
  await button(page, 'New block').first().click()
  await page.keyboard.type('Answer')
  await page.locator('.text-editor').click()
  await page.keyboard.type('You write for {{comp')
  await page.getByText('{{company}}').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('. Be ')
  await page.keyboard.press('Control+b')
  await page.keyboard.type('kind')
  await page.keyboard.press('Control+b')
  await page.keyboard.type('.')
  await page.keyboard.press('Enter')
  await button(page, 'Bullet list').click()
  await page.keyboard.type('Greet {{customer}}')
  await page.keyboard.press('Control+s')
  await button(page, 'Copy to Clipboard').waitFor()
  const [block] = await only<Block>('/blocks')
  assert.equal(block?.content, 'You write for {{company}}. Be **kind**.\n\n- Greet {{customer}}')
})
