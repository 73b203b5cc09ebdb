import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { goTo, reaches } from '../support/keyboard.ts'

const card = (page: Page, name: string) => page.getByRole('listitem', { name, exact: true })
const cards = (page: Page) => page.locator('[data-canvas-entry] h3').allTextContents()

/** A prompt of so many library blocks: Block 1, Block 2, … */
async function addLongPrompt({ request }: BackEnd, count: number) {
  const blockRefs = []
  for (let number = 1; number <= count; number++) {
    const block = { name: `Block ${number}`, type: 'Role', content: 'Some words.', tags: [] }
    const { body } = await request<Block>('renderer', 'POST', '/blocks', block)
    blockRefs.push({ blockId: body.id, includeName: false, includeType: false })
  }
  const prompt = { name: 'Long', description: '', tags: [], saveMode: 'dynamic', blockRefs }
  await request('renderer', 'POST', '/prompts', prompt)
}

async function openLongPrompt(page: Page) {
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  await page.getByRole('button', { name: 'Long', exact: true }).dblclick()
  await card(page, 'Block 30').waitFor()
}

/** Runs in the page: whether all of the card with the focus can be seen on the canvas. */
function isFocusInSight(): boolean {
  const focused = document.activeElement?.closest('[data-canvas-entry]')?.getBoundingClientRect()
  const canvas = document.querySelector('[class*="@container/canvas"]')!.getBoundingClientRect()
  return focused !== undefined && focused.top >= canvas.top && focused.bottom <= canvas.bottom
}

test('a long canvas is worked on by keyboard', async (t) => {
  const { page } = await openApp(t, { prepare: (backEnd) => addLongPrompt(backEnd, 30) })
  const { keyboard } = page
  await openLongPrompt(page)

  // One card for the Tab key, arrows between the cards.
  await goTo(page, 'Embedded Block')
  await keyboard.press('Tab')
  await reaches(page, 'Block 1')
  await keyboard.press('ArrowDown')
  await reaches(page, 'Block 2')
  for (let stop = 0; stop < 8; stop++) await keyboard.press('Tab')
  assert.equal(await page.evaluate(() => document.activeElement?.closest('ol')), null)
  await keyboard.press('Shift+Tab')
  await reaches(page, 'Include Type')

  await goTo(page, 'Move block down', 'back')
  for (let place = 2; place < 30; place++) await keyboard.press('Enter')
  assert.equal((await cards(page)).at(-1), 'Block 2')
  await reaches(page, 'Move block down')
  await page.waitForFunction(isFocusInSight)

  // What stands in the place of a card that has gone has the keyboard: nothing above it changes.
  await keyboard.press('Home')
  await reaches(page, 'Block 1')
  await goTo(page, 'Remove block from canvas')
  for (const _ of 'held') await keyboard.down('Enter')
  await keyboard.up('Enter')
  await reaches(page, 'Block 3')
  await keyboard.press('Space')
  assert.equal(await page.getByRole('checkbox', { name: 'Include Name', checked: true }).count(), 0)
  await goTo(page, 'Convert to embedded block')
  await keyboard.press('Enter')
  await card(page, 'Block 3').getByText('New', { exact: true }).waitFor()
  await reaches(page, 'Block 3')
  await keyboard.press('End')
  await reaches(page, 'Block 2')
  await goTo(page, 'Remove block from canvas')
  await keyboard.press('Enter')
  await reaches(page, 'Block 30')
  await page.waitForFunction(isFocusInSight)
})

test('a drag touches cards only where it lands elsewhere, and reaches the far end of a long canvas', async (t) => {
  const { page } = await openApp(t, { prepare: (backEnd) => addLongPrompt(backEnd, 60) })
  await openLongPrompt(page)
  await card(page, 'Block 60').scrollIntoViewIfNeeded()
  const { x, y } = (await card(page, 'Block 55').boundingBox())!
  await card(page, 'Block 60').locator('[data-grip]').hover()
  await page.mouse.down()
  await page.mouse.move(x + 50, y + 40, { steps: 3 })

  await page.evaluate(() => {
    const changes = new MutationObserver((records) => {
      document.body.dataset.changes = String(records.length)
    })
    const canvas = document.querySelector('[data-drop-over]')!
    changes.observe(canvas, { subtree: true, attributes: true })
  })
  await page.mouse.move(x + 60, y + 30, { steps: 5 })
  assert.equal(await page.locator('body').getAttribute('data-changes'), null)

  const canvas = (await page.locator('[class*="@container/canvas"]').boundingBox())!
  await page.mouse.move(x + 50, canvas.y + 2)
  await card(page, 'Block 1').waitFor()
  await page.waitForFunction(
    () => document.querySelector('[class*="@container/canvas"]')!.scrollTop === 0,
  )
  await page.mouse.up()
  assert.deepEqual((await cards(page)).slice(0, 2), ['Block 60', 'Block 1'])
  assert.equal(await page.locator('[data-canvas-entry][style*=translate]').count(), 0)

  // Quick clicks on an arrow go along with the card. The browser counts three of them, and begins anew.
  const down = card(page, 'Block 60').getByRole('button', { name: 'Move block down' })
  const arrow = (await down.boundingBox())!
  const mouse = await page.context().newCDPSession(page)
  const at = {
    x: arrow.x + 9,
    y: arrow.y + 9,
    button: 'left',
    timestamp: Date.now() / 1000,
  } as const
  for (const clickCount of [1, 2, 3, 1]) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await mouse.send('Input.dispatchMouseEvent', { type, ...at, clickCount })
    }
  }
  assert.deepEqual((await cards(page)).slice(3, 6), ['Block 4', 'Block 60', 'Block 5'])
})
