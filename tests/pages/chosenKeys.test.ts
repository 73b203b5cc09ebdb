/*
 * Runs the app with self-chosen shortcuts and checks what those keys do while a text is being
 * edited or shown. The function from choose stores the shortcuts, one block and one variable
 * through the back end, and the tests then work on these through the page. Results are read back
 * from the back end, the clipboard or the editor's elements, so a key that did two things at once
 * would show.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, Variable } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { PATIENCE_MS } from '../support/patience.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/**
 * Takes the shortcuts first and the back end later, because openApp is what calls the returned
 * function.
 */
const choose = (customShortcuts: Record<string, string>) => async (backEnd: BackEnd) => {
  const { request } = backEnd
  await request('renderer', 'PATCH', '/settings', { customShortcuts })
  const block = { name: 'Tone', type: 'Role', content: 'Be calm.\n\n- Be kind', tags: [] }
  await request('renderer', 'POST', '/blocks', block)
  await request('renderer', 'POST', '/variables', { name: 'client', value: 'Ann and Bo' })
}

const selectWord = (page: Page) => page.keyboard.press('Control+Shift+ArrowLeft')

for (const combo of ['Ctrl+Enter', 'Ctrl+B', 'Ctrl+Backspace', 'Ctrl+Shift+Enter']) {
  test(`with "Save" on ${combo}, it saves and changes nothing`, async (t) => {
    const { page, backEnd } = await openApp(t, { prepare: choose({ save: combo }) })
    const press = () => page.keyboard.press(combo.replace('Ctrl', 'Control'))
    await button(page, 'Blocks').click()
    await button(page, 'Tone').click()
    await button(page, 'Edit block').click()
    await page.keyboard.type('er')
    // The selected word makes a second effect visible: Ctrl+Backspace reaching the editor would
    // delete "kinder", and Enter would replace it.
    await selectWord(page)
    await press()
    await button(page, 'Edit block').waitFor()
    const { body: blocks } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
    assert.equal(blocks[0]?.content, 'Be calm.\n\n- Be kinder')

    await button(page, 'Variables').click()
    await button(page, '{{client}}').click()
    await page.getByLabel('Value', { exact: true }).focus()
    await page.keyboard.press('Control+End')
    await page.keyboard.type('b')
    await selectWord(page)
    await press()
    const saved = async () => {
      const { body } = await backEnd.request<Variable[]>('renderer', 'GET', '/variables')
      return body[0]?.value
    }
    // Nothing on the page is awaited after the key press, so the back end is asked repeatedly
    // until "Ann and Bo" has gained its "b".
    await t.waitFor(async () => assert.equal(await saved(), 'Ann and Bob'), {
      timeout: PATIENCE_MS,
    })
  })
}

test('keys for what acts outside of texts keep their meaning in them, and "copy" its own anywhere', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    prepare: choose({ deleteItem: 'Backspace', copyToClipboard: 'Ctrl+C', goHelp: 'Ctrl+I' }),
  })
  const { keyboard } = page
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  const text = page.getByRole('region', { name: 'Tone' }).locator('p', { hasText: 'Be calm.' })
  await text.evaluate((element) => getSelection()?.selectAllChildren(element))
  await keyboard.press('Control+c')
  assert.equal(await copied(), 'Be calm.')
  // Without a selection, the same key has to copy the whole block, list mark included.
  await page.evaluate(() => getSelection()?.empty())
  await keyboard.press('Control+c')
  await page.getByText('Copied').first().waitFor()
  assert.equal(await copied(), 'Be calm.\n\n- Be kind')

  await button(page, 'Edit block').click()
  // Backspace is deleteItem's key too, but here it may only take the "d" from "kind". The copy
  // below then gives "- kin".
  await keyboard.press('Backspace')
  await selectWord(page)
  await keyboard.press('Control+c')
  assert.equal(await copied(), '- kin')
  await keyboard.press('Control+i')
  await button(page, 'Keep Editing').click()
  assert.equal(await page.locator('.text-editor em').count(), 0, 'it only goes to Help')
})
