import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, Folder } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'

test('a library is put in order by keyboard alone', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: fillLibrary })
  const { keyboard } = page
  const storedBlocks = async () => {
    const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
    return body.map(({ name, folderId }) => (folderId ? `${name} (filed)` : name))
  }
  await page.getByRole('combobox', { name: 'Search' }).waitFor()

  // Find, filter and sort.
  await keyboard.press('Control+1')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await keyboard.press('Control+f')
  await keyboard.type('draft')
  await goTo(page, 'Tile view')
  await keyboard.press('ArrowRight')
  await page.getByRole('row').nth(4).waitFor()
  await goTo(page, 'Type')
  await goTo(page, 'Filter this column')
  await keyboard.press('Enter')
  await page.getByText('(Select All)').waitFor()
  await goTo(page, 'Task')
  await keyboard.press('Space')
  await keyboard.press('Escape')
  await goTo(page, 'Name', 'back')
  await keyboard.press('Enter')
  await page.getByRole('row').nth(1).getByText('Draft 3').waitFor()
  assert.equal(await page.getByRole('row').count(), 4)

  // Select many, move them, and archive them.
  await goTo(page, 'Select all', 'back')
  await keyboard.press('Space')
  await goTo(page, 'Move', 'back')
  await keyboard.press('Enter')
  await page.locator(':focus', { hasText: 'My Files (no folder)' }).waitFor()
  await keyboard.press('Enter')
  await keyboard.type('attic')
  await keyboard.press('Enter')
  await goTo(page, 'Move')
  await keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  assert.deepEqual(await storedBlocks(), [
    ...['Draft 1 (filed)', 'Draft 2 (filed)', 'Draft 3 (filed)'],
    ...['Draft 4', 'Finished'],
  ])
  await goTo(page, 'Select all', 'back')
  await keyboard.press('Space')
  await goTo(page, 'Delete', 'back')
  await keyboard.press('Enter')
  await goTo(page, 'Archive')
  await keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  await page.getByText('No blocks match').waitFor()

  // Bring one back, and get rid of the others for good.
  await keyboard.press('Control+6')
  await goTo(page, 'Select Draft 2')
  await keyboard.press('Space')
  await goTo(page, 'Clear selection', 'back')
  await goTo(page, 'Restore', 'back')
  await keyboard.press('Enter')
  await page.getByText('Restored 1 item.').waitFor()
  await goTo(page, 'Empty archive', 'back')
  await keyboard.press('Enter')
  await goTo(page, 'Empty archive')
  await keyboard.press('Enter')
  await page.getByText('Nothing archived').waitFor()
  await goTo(page, 'Archived', 'back')
  await keyboard.press('ArrowRight')
  await goTo(page, 'Empty Recently deleted')
  await keyboard.press('Enter')
  await goTo(page, 'Empty Recently deleted')
  await keyboard.press('Enter')
  await page.getByText('Deleted 2 items forever.').waitFor()
  assert.deepEqual(await storedBlocks(), ['Draft 2 (filed)', 'Draft 4', 'Finished'])
})

/** Goes from control to control, with Tab or back with Shift+Tab, until it reaches this one. */
async function goTo(page: Page, name: string, direction: 'on' | 'back' = 'on') {
  const passed: string[] = []
  while (passed.length < 99) {
    await page.keyboard.press(direction === 'on' ? 'Tab' : 'Shift+Tab')
    const reached = await page.evaluate(() => {
      const { activeElement: control } = document
      const label = control?.closest('label') ?? control
      return control?.getAttribute('aria-label') ?? label?.textContent ?? ''
    })
    if (reached === name) return
    passed.push(reached)
  }
  assert.fail(`The keyboard does not reach "${name}", only: ${passed.join(', ')}`)
}

async function fillLibrary(backEnd: BackEnd) {
  await backEnd.request<Folder>('renderer', 'POST', '/folders', { name: 'Attic', parentId: null })
  const block = { tags: [], content: 'Its text.' }
  for (const [type, name] of [
    ['Role', 'Draft 1'],
    ['Role', 'Draft 2'],
    ['Role', 'Draft 3'],
    ['Task', 'Draft 4'],
    ['Role', 'Finished'],
  ]) {
    await backEnd.request('renderer', 'POST', '/blocks', { ...block, type, name })
  }
}
