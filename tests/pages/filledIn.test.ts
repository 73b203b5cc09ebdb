import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openApp } from '../support/app.ts'

test('what is filled in for a text is copied letter by letter', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'message', runtime: true, value: '' })
      const block = {
        name: 'Reply',
        type: 'Task',
        content: '# Answer *this*\n\n- {{message}}',
        tags: [],
      }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByText('Reply').first().click()
  await page.getByRole('button', { name: 'Copy to Clipboard' }).click()
  const box = page.getByRole('dialog').getByRole('textbox', { name: 'message' })
  await box.fill('costs 2*3*4 EUR\n\n\n3) if __name__ == "<main>"')
  await box.press('Enter')
  await page.getByText('Copied').first().waitFor()

  const copied = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (await item.getType(type)).text()
    return { html: await read('text/html'), plain: await read('text/plain') }
  })
  assert.equal(copied.plain, '# Answer *this*\n\n- costs 2*3*4 EUR\n\n\n3) if __name__ == "<main>"')
  assert.match(
    copied.html,
    /<li>costs 2\*3\*4 EUR<br><br><br>3\) if __name__ == "&lt;main&gt;"<\/li>/,
  )
})
