/*
 * Drives the running app in a page and checks how a list of blocks is searched, filtered, sorted,
 * selected, rated and paged. Each test starts from openBlocks, which creates its blocks through
 * the back end and opens them as a table. The tests then act through accessible roles and names,
 * and wait for the outcome instead of reading it at once, because the list may follow the input
 * with a delay.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { type AppOptions, openApp } from '../../../../tests/support/app.ts'
import type { Block } from '../../../shared/items.ts'

/** Opens the table of these blocks; each is its name and its type. */
async function openBlocks(
  t: Parameters<typeof openApp>[0],
  blocks: readonly (readonly [name: string, type: string])[],
) {
  // The requests run side by side, so tests must not rely on the order in which the blocks were
  // created.
  const prepare: AppOptions['prepare'] = ({ request }) =>
    Promise.all(
      blocks.map(([name, type]) =>
        request('renderer', 'POST', '/blocks', { name, type, content: name, tags: [] }),
      ),
    )
  // At this width the table and the detail pane fit next to each other; the paging test shrinks
  // the page later to take that room away.
  const app = await openApp(t, { prepare, page: { viewport: { width: 1700, height: 800 } } })
  await app.page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await app.page.getByRole('radio', { name: 'List view' }).click()
  return app
}

const row = (page: Page, name: string) => page.getByRole('row', { name, exact: true })

/** Waits until these are the rows of the table. */
function showsRows(page: Page, names: readonly string[]) {
  // The callback runs inside the page and reads the names from the checkbox labels of the body's
  // rows. Both sides are joined to one string, so the order counts as well as the names.
  return page.waitForFunction((expected) => {
    const boxes = document.querySelectorAll('tbody [role=checkbox]')
    return Array.from(boxes, (box) => box.ariaLabel?.replace('Select ', '')).join() === expected
  }, names.join())
}

/**
 * The order by name differs from the order by type, so that a sort by type can be told from the
 * initial one.
 */
const BLOCKS = [
  ['Agent', 'Role'],
  ['Answer', 'Task'],
  ['Summary', 'Task'],
  ['Table', 'Format'],
] as const

test('a list is searched, filtered and sorted', async (t) => {
  const { page } = await openBlocks(t, BLOCKS)
  await page.waitForFunction(() => {
    // One can see which view is chosen.
    const views = document.querySelectorAll('[role=radiogroup][aria-label=View] [role=radio]')
    // Two different backgrounds among the radios mean that the chosen view stands out from the
    // others.
    const grounds = Array.from(views, (view) => getComputedStyle(view).backgroundColor)
    return new Set(grounds).size === 2
  })
  const search = page.getByRole('textbox', { name: 'Search' })
  await search.pressSequentially('aer')
  await search.press('ArrowLeft')
  await search.pressSequentially('nsw') // the list catches up without moving the cursor
  // After "aer" and one step left the cursor stands before the "r", so "nsw" gives "ae" + "nsw" +
  // "r". Had the cursor jumped to the end, the text would be "aernsw".
  assert.equal(await search.inputValue(), 'aenswr')
  await page.getByText('No blocks match “aenswr”.').waitFor()
  await page.getByRole('button', { name: 'Clear filters' }).click()
  await showsRows(page, ['Agent', 'Answer', 'Summary', 'Table'])
  // The keys go by what is typed, also before the list does.
  await search.evaluate((field) => {
    // Text and keys are sent within one call into the page, which leaves no round trip between
    // them in which the list could catch up.
    field.focus()
    document.execCommand('insertText', false, 'sum')
    for (const key of ['ArrowDown', 'Enter']) {
      const press = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
      // The focused element is looked up anew for each key, because the first key may have moved
      // the focus.
      document.activeElement!.dispatchEvent(press)
    }
  })
  await page.getByRole('heading', { name: 'Summary', level: 2 }).waitFor()
  await search.fill('')
  await showsRows(page, ['Agent', 'Answer', 'Summary', 'Table'])

  const header = page.getByRole('columnheader', { name: 'Type' })
  await header.getByRole('button', { name: 'Filter this column' }).click()
  await page.getByRole('checkbox', { name: 'Task' }).click()
  // The click took the tick away from Task, which leaves the blocks of type Role and Format.
  await showsRows(page, ['Agent', 'Table'])
  await page.keyboard.press('Escape')
  await header.getByRole('button', { name: 'Type', exact: true }).click()
  // Sorted by type, Format comes before Role, so Table now precedes Agent.
  await showsRows(page, ['Table', 'Agent'])
})

test('the controls of a row are no click on it, and its menu rates it', async (t) => {
  const { page, backEnd } = await openBlocks(t, BLOCKS)
  const agent = row(page, 'Agent')
  await agent.hover()
  // A double click on the tiniest control is the hardest case: it would count as both a click and
  // a double click on the row if the row reacted to it.
  await agent.getByRole('button', { name: 'Add to favorites' }).dblclick()
  await agent.getByRole('checkbox').click()
  await page.getByText('1 selected').waitFor()
  await agent.getByRole('gridcell', { name: 'Role', exact: true }).click({ button: 'right' })
  await page.getByRole('menu').getByRole('button', { name: 'Rate 4 of 5 stars' }).click()
  await agent.getByRole('button', { name: 'Rate 4 of 5 stars', pressed: true }).waitFor()
  assert.equal(await page.getByRole('menu').count(), 0)
  // The pane is still empty, so neither the double click, the tick nor the rating has opened the
  // block.
  await page.getByText('Select a block to view it here.').waitFor()

  // Asks the back end, since the pressed star alone would only prove what the screen shows.
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.equal(body.find(({ name }) => name === 'Agent')?.rating, 4)

  // The name is a part of the row, which the keyboard opens with it.
  await agent.getByRole('button', { name: 'Agent' }).press('Enter')
  await page.getByRole('heading', { name: 'Agent', level: 2 }).waitFor()
})

test('the open item is brought into view once, from whatever page it is on', async (t) => {
  // The names run from "Block 10" to "Block 69". As all numbers have two digits, text order is
  // number order, and Block 69 ends up on the last page.
  const names = Array.from({ length: 60 }, (_, index) => `Block ${index + 10}`)
  const { page, backEnd, tell } = await openBlocks(
    t,
    names.map((name) => [name, 'Role'] as const),
  )
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  const last = body.find(({ name }) => name === 'Block 69')!
  await tell.deepLink({ kind: 'block', id: last.id })
  await page.getByText('Page 2 of 2').waitFor()
  const previous = page.getByRole('button', { name: 'Previous page' })
  await previous.press('Enter')
  await page.getByText('Page 1 of 2').waitFor()
  // There is none before it, but the keyboard stays where it was.
  await previous.and(page.locator(':focus:enabled')).waitFor()
  await page.keyboard.press('Tab')
  // The button stays enabled only while it holds the focus; once Tab has moved on, it is disabled.
  await previous.and(page.locator(':disabled')).waitFor()
  // Ticking a row changes the list while Block 69 is still open. The page must stay at 1 and not
  // jump back to the open item.
  await row(page, 'Block 10').getByRole('checkbox').click()
  await page.getByText('1 selected').waitFor()
  assert.ok(await page.getByText('Page 1 of 2').isVisible())

  // Zoomed, there is room for one of them: the item, and when it is closed its row again.
  await page.getByRole('button', { name: 'Next page' }).click()
  await row(page, 'Block 69').waitFor()
  await page.setViewportSize({ width: 640, height: 480 })
  await row(page, 'Block 69').waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Close', exact: true }).click()
  await row(page, 'Block 69').waitFor()
})
