import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator } from 'playwright-core'
import { openApp } from '../support/app.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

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

test('a finger drags a block from the palette, and a search tells what it found', async (t) => {
  const { page } = await openApp(t, {
    page: { hasTouch: true },
    prepare: ({ request }) =>
      request('renderer', 'POST', '/blocks', { name: 'Begrüßung', type: 'Task', content: 'Hallo' }),
  })
  await page.getByRole('button', { name: 'Build', exact: true }).click()
  const search = page.getByRole('textbox', { name: 'Search' })
  const isSaid = (hasText: string) => page.getByRole('status').filter({ hasText }).waitFor()
  await search.fill('zzz')
  await isSaid('Nothing matches “zzz”.')
  await search.fill('BEGRÜSSUNG')
  await isSaid('1 result')

  const grip = page.getByRole('group', { name: 'Begrüßung' }).locator('.lucide-grip-vertical')
  const from = (await grip.boundingBox())!
  const to = (await page.getByText('Drag blocks here to build your prompt').boundingBox())!
  const finger = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x = 0, y = 0) =>
    finger.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [{ x, y }],
    })
  await touch('touchStart', from.x + 5, from.y + 5)
  for (let step = 1; step <= 10; step++) {
    const at = (a: number, b: number) => a + ((b - a) * step) / 10
    await touch('touchMove', at(from.x + 5, to.x + 20), at(from.y + 5, to.y + 5))
  }
  await touch('touchEnd')
  await page.getByRole('heading', { name: 'Begrüßung' }).waitFor()
})

test('a block is written, found and copied with an input method', async (t) => {
  const { page } = await openApp(t, {
    page: { locale: 'ja', permissions: ['clipboard-read', 'clipboard-write'] },
    prepare: ({ request }) =>
      request('renderer', 'POST', '/variables', { name: '会社名', value: '青空商店' }),
  })
  const { keyboard } = page
  const method = await page.context().newCDPSession(page)
  /** Each stage takes the place of the one before, and Enter is the input method's own. */
  async function compose(...stages: string[]) {
    for (const text of stages) {
      const [selectionStart, selectionEnd] = [text.length, text.length]
      await method.send('Input.imeSetComposition', { text, selectionStart, selectionEnd })
    }
    const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 }
    await method.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter })
    await method.send('Input.insertText', { text: stages.at(-1)! })
    await method.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter })
  }

  // What isn't there yet as the braces are typed, isn't offered behind them.
  await page.getByRole('button', { name: 'Variables', exact: true }).click()
  const variable = page.getByRole('button', { name: '{{会社名}}' })
  await variable.waitFor()
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('button', { name: 'New block' }).first().click()
  await page.getByRole('textbox', { name: /name/i }).first().click()
  await compose('あ', 'あいさつ', '挨拶')
  await page.getByRole('textbox', { name: 'Text' }).click()
  await compose('あてさき', '宛先は')
  await compose('｛｛')
  await variable.waitFor()
  await keyboard.press('Enter')
  await page.getByRole('combobox', { name: 'Tags' }).click()
  await compose('へ', 'へんしん、', '返信、お礼')
  await page.getByRole('button', { name: 'Remove 返信' }).waitFor()
  await keyboard.press('Enter')
  await keyboard.press('Control+s')
  await page.getByRole('button', { name: 'Edit block' }).waitFor()

  await page.getByRole('textbox', { name: 'Search' }).click()
  await compose('へ', 'へんしん', '返信')
  await page.getByRole('status').filter({ hasText: '1 result' }).waitFor()
  const copy = page.getByRole('button', { name: 'Copy to Clipboard' })
  await showsBriefly(page, 'Copied', () => copy.click())
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), '宛先は青空商店')
})
