import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openApp } from '../support/app.ts'

test('what Escape takes away comes back with one click, until the screen is left', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      for (const name of ['Tone', 'Task']) {
        const block = { name, type: 'Role', content: `${name} here.`, tags: [] }
        await request('renderer', 'POST', '/blocks', block)
      }
    },
  })
  const { keyboard } = page
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const text = page.getByRole('textbox', { name: 'Text' })
  const bringBack = button('Bring it back')

  await button('Blocks').click()
  await button('Tone').click()
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.press('Control+End')
  await keyboard.type(' Mine.')
  await page.keyboard.press('Escape')
  await button('Edit block').waitFor()
  await keyboard.press('Escape')
  await button('Task').click()
  await page.getByText('“Tone” was closed without saving.').waitFor()
  await bringBack.click()
  await text.getByText('Tone here. Mine.').waitFor()
  await keyboard.press('Control+s')
  await button('Edit block').waitFor()
  assert.equal(await bringBack.count(), 0)

  // An editor that is opened as usual begins with what is stored.
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.type('Not this. ')
  await keyboard.press('Escape')
  await bringBack.waitFor()
  await button('Edit block').click()
  await text.getByText('Tone here. Mine.', { exact: true }).waitFor()
  await button('Home').click()
  await bringBack.waitFor({ state: 'detached' })
})
