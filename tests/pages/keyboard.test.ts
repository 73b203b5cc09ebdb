import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block, Folder } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

test('a block is found, copied, edited and left by keyboard alone', async (t) => {
  const { page } = await openApp(t, {
    prepare: fillLibrary,
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  const { keyboard } = page
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+1')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await goToSearch(page)
  await keyboard.type('draft')
  await keyboard.press('ArrowDown')
  await reaches(page, 'Draft 1')

  // In the tiles, arrows go from line to line, also from within one.
  await keyboard.press('ArrowRight')
  await reaches(page, 'Draft 2')
  await goTo(page, 'Rate 1 of 5 stars')
  await keyboard.press('ArrowRight')
  await keyboard.press('Enter')
  await page.getByRole('group', { name: 'Draft 2' }).locator('[aria-pressed=true]').nth(1).waitFor()
  await keyboard.press('ArrowDown')
  await reaches(page, 'Draft 3')
  await keyboard.press('Home')
  await reaches(page, 'Draft 1')
  await keyboard.press('End')
  await reaches(page, 'Draft 4')

  // Into the pane and back to the row, whatever was done there.
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Draft 4', level: 2 }).waitFor()
  await keyboard.press('Tab')
  await reaches(page, 'Edit block')
  await keyboard.press('Enter')
  await keyboard.press('Control+a')
  await keyboard.type('Another text.')
  await keyboard.press('Control+s')
  await page.getByRole('button', { name: 'Edit block' }).waitFor()
  await showsBriefly(page, 'Copied', () => keyboard.press('Control+Shift+c'))
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Another text.')
  await keyboard.press('Escape')
  await reaches(page, 'Draft 4')

  // The menu of a row, and what takes the place of a row that goes.
  await keyboard.press('ArrowUp')
  await keyboard.press('ArrowUp')
  await keyboard.press('Shift+F10')
  await reaches(page, 'Edit')
  await keyboard.press('Escape')
  await reaches(page, 'Draft 1')
  await keyboard.press('Delete')
  await page.getByRole('alertdialog', { name: 'Remove block “Draft 1”?' }).waitFor()
  await goTo(page, 'Archive')
  await keyboard.press('Enter')
  await reaches(page, 'Draft 2')
  await keyboard.press('Escape')
  await reaches(page, 'Draft 2')
})

test('a save leads to what a new block still needs', async (t) => {
  const { page } = await openApp(t)
  const { keyboard } = page
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+1')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await keyboard.press('Control+n')
  await reaches(page, 'Name')
  await keyboard.press('Enter')
  await reaches(page, 'Text')
  await keyboard.type('Be brief.')
  await keyboard.press('Control+s')
  await reaches(page, 'Name')
  await keyboard.type('Style')
  // Too often: the text stays.
  for (let step = 0; step < 10; step++) await keyboard.press('Control+z')
  await keyboard.type('Style')
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Style', level: 2 }).waitFor()
  await page.getByText('Be brief.').first().waitFor()
})

test('who presses Tab while writing, and types on, loses nothing', async (t) => {
  const { page } = await openApp(t)
  const { keyboard } = page
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+1')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await keyboard.press('Control+n')
  await reaches(page, 'Name')
  await keyboard.press('Enter')
  await reaches(page, 'Text')
  await keyboard.type('Quay')
  await keyboard.press('Tab')
  await keyboard.type('12 games')
  await keyboard.press('Tab')
  await keyboard.type(' left')
  assert.equal(await page.getByRole('textbox', { name: 'Text' }).innerText(), 'Quay12 gamesleft')
})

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
  await goToSearch(page)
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
  await reaches(page, 'Filter this column')
  await goTo(page, 'Name', 'back')
  await keyboard.press('Enter')
  await page.getByRole('row').nth(1).getByText('Draft 3').waitFor()
  assert.equal(await page.getByRole('row').count(), 4)
  // A closed choice follows what is typed.
  await goTo(page, '50')
  await keyboard.press('2')
  await reaches(page, '25')

  // Select many, move them, and archive them.
  await goTo(page, 'Draft 3', 'back')
  await keyboard.press('Space')
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await goTo(page, 'Move', 'back')
  await keyboard.press('Enter')
  await reaches(page, 'Destination')
  await keyboard.press('Enter')
  await reaches(page, 'Search folders')
  await keyboard.type('attic')
  await keyboard.press('Enter')
  await reaches(page, 'Destination')
  await goTo(page, 'Move')
  await keyboard.press('Enter')
  await reaches(page, 'Draft 1')
  assert.deepEqual(await storedBlocks(), [
    ...['Draft 1 (filed)', 'Draft 2 (filed)', 'Draft 3 (filed)'],
    ...['Draft 4', 'Finished'],
  ])
  await keyboard.press('Control+a')
  const allSelected = page.getByText('3 selected')
  await allSelected.waitFor()
  await goTo(page, 'Select all', 'back')
  await keyboard.press('Space')
  await allSelected.waitFor({ state: 'detached' })
  await keyboard.press('Space')
  await goTo(page, 'Delete', 'back')
  await keyboard.press('Enter')
  await goTo(page, 'Archive')
  await keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  await page.getByText('No blocks match').waitFor()

  // Bring one back, and get rid of the others for good.
  await keyboard.press('Control+6')
  await page.getByRole('row', { name: 'Draft 1' }).waitFor()
  await goToSearch(page)
  await keyboard.press('ArrowDown')
  await reaches(page, 'Draft 1')
  await keyboard.press('ArrowDown')
  await goTo(page, 'Restore')
  await keyboard.press('Enter')
  await reaches(page, 'Draft 3')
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
