/** A person writes, and an AI app or another computer changes the same thing meanwhile. */

import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, ExpectedOutput, Note, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const inDialog = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name, exact: true })
const comeBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event('focus')))

test('what is written about an item outlives it', async (t) => {
  let tone = ''
  let letter = ''
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'who', value: '', runtime: true })
      const block = { name: 'Tone', type: 'Role', content: 'Write to {{who}}.' }
      tone = (await request<Block>('renderer', 'POST', '/blocks', block)).body.id
      const prompt = { name: 'Letter', description: '', tags: [], saveMode: 'static' }
      letter = (await request<Prompt>('renderer', 'POST', '/prompts', prompt)).body.id
    },
  })
  const get = async <Answer>(path: string) =>
    (await backEnd.request<Answer>('renderer', 'GET', path)).body
  const row = page.getByRole('row', { name: 'Tone' })
  async function archive() {
    await backEnd.request('mcp', 'POST', `/blocks/${tone}/archive`)
    await comeBack(page)
    await row.waitFor({ state: 'detached' })
  }
  /** Says where it is, and shows it again once it is back. */
  async function restore() {
    await page.getByText('“Tone” is archived').waitFor()
    await backEnd.request('renderer', 'POST', `/blocks/${tone}/restore`)
    await comeBack(page)
    await button(page, 'Copy to Clipboard').waitFor()
  }

  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Add comment').click()
  await page.getByPlaceholder('Add a comment…').fill('Too short.')
  await archive()
  await inDialog(page, 'Save').click()
  await restore()
  assert.equal((await get<Note[]>(`/blocks/${tone}/notes`))[0]?.content, 'Too short.')

  // What is copied is what is stored by then, whatever the list has.
  const content = 'Write kindly to {{who}}.'
  await backEnd.request('mcp', 'PATCH', `/blocks/${tone}`, { content })
  await button(page, 'Copy to Clipboard').click()
  await page.getByLabel('who').fill('Ann')
  await archive()
  await inDialog(page, 'Copy').click()
  await restore()
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Write kindly to Ann.')

  await button(page, 'Edit block').click()
  await field(page, 'Text').fill('Be kind.')
  await backEnd.request('mcp', 'POST', `/blocks/${tone}/archive`)
  await page.keyboard.press('Control+s')
  await restore()
  assert.equal((await get<Block>(`/blocks/${tone}`)).content, 'Be kind.')

  // An item that only becomes another kind of item is shown differently, too.
  await button(page, 'Prompts').click()
  await button(page, 'Letter').click()
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await field(page, 'Expected output').fill('Dear Ann')
  await backEnd.request('mcp', 'PATCH', `/prompts/${letter}`, { kind: 'skill' })
  await comeBack(page)
  await page.getByRole('row', { name: 'Letter' }).getByText('Skill').waitFor()
  await field(page, 'AI Tool').fill('Tool')
  await field(page, 'Model').fill('M1')
  await button(page, 'Save').click()
  await button(page, 'Edit Skill').waitFor()
  const [result] = await get<ExpectedOutput[]>(`/prompts/${letter}/expected-outputs`)
  assert.equal(result?.content, 'Dear Ann')
})
