/*
 * Checks in a browser page how the layout answers to the size of the window: how an open item
 * makes room for its comments, how two panes share the width, and how a long form scrolls. Tests
 * open an app each, some with data that `prepare` puts in first, and act on it by role and name.
 * Pane widths and the scroll position are waited for, since the page may settle after the call has
 * returned.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

// At 200 %, a window of 1200 by 800 has room for 600 by 400 CSS pixels, so halving the viewport
// does for the zoom.
test('in a window zoomed to 200 %, an open item has its comments with it', async (t) => {
  const { page } = await openApp(t, {
    page: { viewport: { width: 1200, height: 800 } },
    async prepare({ request }) {
      const block = { name: 'Editor', type: 'Role', content: 'You edit texts.', tags: [] }
      const { body } = await request<Block>('renderer', 'POST', '/blocks', block)
      await request('renderer', 'POST', `/blocks/${body.id}/notes`, { content: 'Too short?' })
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('button', { name: 'Editor', exact: true }).click()
  await page.getByRole('button', { name: 'Comments (1)' }).click()
  await page.getByRole('button', { name: 'Add comment' }).click()
  await page.getByRole('textbox', { name: 'Comment' }).fill('Half written')

  // What is being written outlasts the change, in which the list makes way.
  await page.setViewportSize({ width: 600, height: 400 })
  const comment = page.getByRole('textbox', { name: 'Comment' })
  assert.equal(await comment.inputValue(), 'Half written')
  // Saving closes the text box and leaves the text to be clicked, which opens a box again. The
  // locator is looked up anew at each use, so it finds both boxes.
  await page.keyboard.press('Control+s')
  await comment.waitFor({ state: 'detached' })
  await page.getByText('Half written').click()
  await comment.waitFor()
  await page.keyboard.press('Escape')
  await comment.waitFor({ state: 'detached' })

  // Its dock can be made higher, and leaves half of the room.
  const dock = page.getByRole('region', { name: 'Comments' })
  const copy = page.getByRole('button', { name: 'Copy to Clipboard' })
  assert.ok((await dock.boundingBox())!.y >= (await copy.boundingBox())!.y)
  const edge = page.getByRole('separator', { name: 'Resize Comments' })
  // Half of the 400 px is 200, and the dock has to stay below that after all nine steps.
  for (let step = 0; step < 9; step++) await edge.press('ArrowUp')
  const { height } = (await dock.boundingBox())!
  assert.ok(height > 160 && height < 200, `${height} px`)

  await page.getByRole('button', { name: 'Close', exact: true }).click()
  // `count` doesn't wait, so the search of the list has to be back before it.
  await page.getByRole('textbox', { name: 'Search' }).waitFor()
  assert.equal(await dock.count(), 0)
})

test('an open item keeps its width in a wider window, and its share of a narrower one', async (t) => {
  const { page } = await openApp(t, { page: { viewport: { width: 1200, height: 800 } } })
  const open = (screen: string) => page.getByRole('button', { name: screen, exact: true }).click()
  const edge = page.getByRole('separator', { name: 'Resize panes' })
  const widths = () =>
    edge.evaluate((edge) =>
      [edge.previousElementSibling!, edge.nextElementSibling!].map((pane) => pane.clientWidth),
    )
  await open('Prompts')
  const [, first = 0] = await widths()
  // Moves the edge off its first place, so that a width that was kept can be told from the default
  // one.
  await edge.press('ArrowLeft')
  const [list = 0, pane = 0] = await widths()
  assert.ok(pane > first + 20, `${pane} px`)

  const isAsGiven = async (width: number) => {
    await page.waitForFunction(
      ({ edge, list, pane, width }) => {
        const [listNow, paneNow] = [edge!.previousElementSibling!, edge!.nextElementSibling!]
        // If the list had 400 px and the pane 800, a list of 300 in a narrower window calls for a
        // pane of 600. From 1200 px up, the pane is expected at its 800.
        const expected = width < 1200 ? (pane / list) * listNow.clientWidth : pane
        return innerWidth === width && Math.abs(paneNow.clientWidth - expected) < 3
      },
      { edge: await edge.elementHandle(), list, pane, width },
    )
  }
  // Ends at the width it began with: the narrow window in between must not have replaced the width
  // that was set.
  for (const width of [1920, 900, 1200]) {
    await page.setViewportSize({ width, height: 800 })
    await isAsGiven(width)
    await open('Archive')
    await open('Prompts')
    await isAsGiven(width)
  }
})

test('one turn of the wheel leads past all values to what goes on with them', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      const names = Array.from({ length: 9 }, (_, index) => `value ${index + 1}`)
      for (const name of names) {
        await request('renderer', 'POST', '/variables', { name, value: '', runtime: true })
      }
      const content = names.map((name) => `{{${name}}}`).join(' ')
      const block = { name: 'Form', type: 'Task', content, tags: [] }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  const panel = page.getByRole('region', { name: 'Prompts' })
  await panel.getByText('Form', { exact: true }).click()
  await panel.getByRole('button', { name: 'Copy', exact: true }).last().click()
  // The wheel is heard only in a window that is as large as its page.
  await page.setViewportSize({ width: 1200, height: 700 })
  await panel.getByRole('textbox', { name: 'value 1' }).hover()
  await page.mouse.wheel(0, 5000)
  const copy = await panel.getByRole('button', { name: 'Copy', exact: true }).last().elementHandle()
  // `wheel` returns before the scrolling is over, hence the wait for the lower edge of the button.
  await page.waitForFunction((copy) => copy!.getBoundingClientRect().bottom <= innerHeight, copy)
})
