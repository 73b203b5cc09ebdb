import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block, Folder, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'

test('an archived block is found from Home and comes back; the others go for good', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  const search = page.getByRole('combobox', { name: 'Search' })

  // By keyboard alone, from what the interface finds to what only the back end knows.
  await search.waitFor()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('refund')
  const archived = page.getByRole('group', { name: 'Archive' })
  await archived.getByRole('option').first().waitFor()
  await page.keyboard.press('Escape')
  assert.equal(await search.inputValue(), 'refund')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await archived.getByRole('option', { name: 'Old refund rule', selected: true }).waitFor()
  await page.keyboard.press('Enter')
  await main.getByRole('row', { name: 'Old refund rule' }).waitFor()
  await main.getByRole('button', { name: 'Restore' }).click()
  await main.getByText('Nothing archived matches “Old refund rule”.').waitFor()

  await page.getByRole('button', { name: 'Clear search' }).click()
  await page.route('**/items/change', (route) => route.abort(), { times: 1 })
  await main.getByRole('checkbox', { name: 'Select all on this page' }).click()
  await main.getByRole('button', { name: 'Delete' }).first().click()
  const dialog = page.getByRole('alertdialog')
  await dialog.getByText('They move to Recently deleted').waitFor()
  // It used to be whole while the block was only archived.
  assert.deepEqual(await dialog.getByRole('listitem').allTextContents(), ['Answer'])
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await main.getByRole('alert').getByText('Couldn’t delete 3 of 3 items.').waitFor()
  // What failed is still selected.
  await main.getByRole('button', { name: 'Delete' }).first().click()
  await dialog.waitFor()
  const archive = await backEnd.request<Block[]>('mcp', 'GET', '/blocks?archived=true')
  const wanted = archive.body.find(({ name }) => name === 'Draft 3')
  await backEnd.request('mcp', 'POST', `/blocks/${wanted?.id}/restore`)
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await main.getByText('Moved 2 items to Recently deleted.').waitFor()
  await main.getByText('1 item was restored meanwhile, and stays.').waitFor()

  await main.getByRole('radio', { name: 'Recently deleted' }).click()
  await main.getByRole('button', { name: 'Empty Recently deleted' }).click()
  await dialog.getByRole('button', { name: 'Empty Recently deleted' }).click()
  await main.getByText('Deleted 2 items forever.').waitFor()
  const { body: blocks } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(
    blocks.map(({ name }) => name),
    ['Refund policy', 'Old refund rule', 'Draft 3'],
  )
})

test('what a team would lose is called by the name of its library', async (t) => {
  const { page, backEnd } = await openApp(t)
  const { request } = backEnd
  const { id: team } = (
    await request<{ id: string }>('renderer', 'POST', '/libraries', { name: 'Sales' })
  ).body
  for (const libraryId of ['local', team]) {
    const query = `?libraryId=${libraryId}`
    const work = { name: 'Work', parentId: null }
    const folder = await request<Folder>('renderer', 'POST', `/folders${query}`, work)
    const folderId = folder.body.id
    const about = { name: 'Price', tags: ['old'], folderId }
    const [path, item] =
      libraryId === team
        ? ['/prompts', { ...about, description: '', saveMode: 'static', staticText: 'Free' }]
        : ['/blocks', { ...about, type: 'Context', content: 'Free' }]
    const { body } = await request<Block>('renderer', 'POST', `${path}${query}`, item)
    await request('renderer', 'POST', `${path}/${body.id}/archive`)
  }
  await page.reload()
  const question = page.getByRole('alertdialog')
  const main = page.getByRole('main')
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  await page.getByRole('button', { name: 'Explorer' }).first().click()
  await main.getByRole('radio', { name: 'All Files' }).click()
  const theirs = main.getByRole('group', { name: 'Work' }).filter({ hasText: 'Sales' })
  await theirs.hover()
  await theirs.getByRole('button', { name: 'Delete folder' }).click()
  await question.getByText('Delete folder "Work" of Sales?').waitFor()
  await question.getByText('An archived item of this folder stays in the archive.').waitFor()
  await button('Cancel').click()

  await page.getByRole('button', { name: 'Archive' }).first().click()
  await button('Empty archive').click()
  await question.getByText('These are 1 in Personal and 1 in Sales').waitFor()
  await button('Cancel').click()
  // The sidebar's choice counts here, too.
  await page.getByRole('button', { name: 'Personal', exact: true }).click()
  await page.getByRole('button', { name: 'Archive' }).first().click()
  await button('Empty archive').click()
  await question.getByText('The only item in the archive').waitFor()
  await question.getByRole('button', { name: 'Empty archive' }).click()
  // What the sidebar hides isn't taken for gone.
  await main.getByText('Nothing archived matches the current filters.').waitFor()
  await button('Remove Personal filter').click()
  await main.getByRole('row', { name: 'Price' }).waitFor()
  const { body: blocks } = await request('renderer', 'GET', '/blocks?archived=true')
  const { body: prompts } = await request<Prompt[]>('renderer', 'GET', '/prompts?archived=true')
  assert.deepEqual([blocks, prompts.map(({ libraryId }) => libraryId)], [[], [team]])
  // With the last row, the keyboard doesn't lose its place.
  await button('Restore').press('Enter')
  await main.getByText('Nothing archived', { exact: true }).waitFor()
  await page.waitForFunction(() => document.activeElement !== document.body)
})

async function fillLibrary(backEnd: BackEnd) {
  for (const name of ['Refund policy', 'Old refund rule', 'Draft 1', 'Draft 2', 'Draft 3']) {
    const block = { type: 'Context', tags: [], content: 'Within 30 days.', folderId: null, name }
    const { body } = await backEnd.request<Block>('renderer', 'POST', '/blocks', block)
    if (name === 'Refund policy') continue
    if (name === 'Draft 1') {
      const blockRefs = [{ blockId: body.id, includeName: false, includeType: false }]
      const prompt = { name: 'Answer', description: '', tags: [], saveMode: 'dynamic', blockRefs }
      await backEnd.request('renderer', 'POST', '/prompts', prompt)
    }
    await backEnd.request('renderer', 'POST', `/blocks/${body.id}/archive`)
  }
}
