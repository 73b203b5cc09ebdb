import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openApp } from '../../../tests/support/app.ts'
import { buildPage } from '../../../tests/support/builds.ts'
import type { Block } from '../../shared/items.ts'

test('a screen that stays mounted and is never still takes nobody’s text or keys', async (t) => {
  const { page, backEnd, tell } = await openApp(t, {
    pages: await buildPage('shell/testing/page.html'),
    async prepare({ request }) {
      const block = { name: 'Tone', type: 'Role', content: 'Be calm.', tags: [] }
      const { body } = await request<Block>('renderer', 'POST', '/blocks', block)
      await request('renderer', 'POST', `/blocks/${body.id}/archive`)
    },
  })
  const { keyboard } = page
  const question = page.getByRole('alertdialog')
  const message = page.getByRole('textbox', { name: 'Message' })
  const heading = (name: string, level = 1) => page.getByRole('heading', { name, level })
  const link = (name: string) => page.getByRole('navigation').getByRole('button', { name })
  const drawings = async () => Number(await page.getByLabel('Drawings').textContent())
  async function waitForDrawings() {
    const before = await drawings()
    while ((await drawings()) < before + 5) await page.waitForTimeout(50)
  }

  // It keeps its text when it is left, so it asks nothing.
  await link('Archive').click()
  await message.fill('Half a message')
  await page.getByRole('button', { name: 'Ask later' }).click()
  await keyboard.press('Control+1')
  await heading('Blocks').waitFor()
  await page.evaluate(() => void window.dispatchEvent(new Event('test:ask')))
  await waitForDrawings()
  assert.equal(await page.getByText('May I?').isVisible(), false)

  // Nor does it hear the keys of the others, or keep their text from being asked about.
  await keyboard.press('Control+n')
  await keyboard.type('Greeting')
  await waitForDrawings()
  await link('Explorer').click()
  await question.getByText('Discard your new block?').waitFor()
  await keyboard.press('Enter')
  await keyboard.type(' card')
  await keyboard.press('Enter')
  await keyboard.type('Hello')
  await keyboard.press('Control+s')
  await heading('Greeting card', 2).waitFor()
  await keyboard.press('Escape')
  await page.getByText('Select a block to view it here.').waitFor()
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(
    body.map(({ name, content }) => [name, content]),
    [['Greeting card', 'Hello']],
  )
  await keyboard.press('Control+s') // which nothing on this screen answers now
  await tell.deepLink({ kind: 'block', id: body[0]!.id })
  await heading('Greeting card', 2).waitFor()
  assert.equal(await page.getByLabel('Answered').textContent(), '')
  assert.ok(await page.getByText('Opened for undefined').count())

  // What it asked meanwhile has waited for the person.
  await keyboard.press('Control+6')
  await page.getByRole('dialog', { name: 'May I?' }).waitFor()
  await keyboard.press('Escape')
  await keyboard.press('Control+n')
  await page.getByText('createNew').waitFor()

  // What would replace its text asks first, and "Keep Editing" leads there.
  await message.focus()
  await link('Home').click()
  await page.getByRole('combobox', { name: 'Search' }).fill('Tone')
  await page.getByRole('option', { name: 'Tone' }).waitFor()
  await keyboard.press('Enter')
  await question.getByText('Discard your message?').waitFor()
  await keyboard.press('Enter')
  await heading('Archive').waitFor()
  await keyboard.type(', and more')
  assert.equal(await message.inputValue(), 'Half a message, and more')

  await link('Home').click()
  page.once('dialog', (dialog) => dialog.dismiss())
  await page.close({ runBeforeUnload: true })
  await Promise.all([
    page.waitForEvent('close'),
    question.getByRole('button', { name: 'Discard Message' }).click(),
  ])
})
