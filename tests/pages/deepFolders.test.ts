import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

test('a folder twelve deep can be read in the sidebar and above a list, and left step by step', async (t) => {
  const names = Array.from({ length: 12 }, (_, index) => `Folder number ${index + 1}`)
  const { page } = await openApp(t, {
    async prepare({ request }) {
      let parentId: string | null = null
      for (const name of names) {
        const made: { body: Folder } = await request('renderer', 'POST', '/folders', {
          name,
          parentId,
        })
        parentId = made.body.id
      }
      const block = { name: 'Tone', type: 'Role', content: 'x', tags: [], folderId: parentId }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  const sidebar = page.getByRole('region', { name: 'Folders' })
  for (const name of ['Folders', ...names.slice(0, -1)]) {
    const expand = sidebar.getByRole('button', { name: `Expand ${name}`, exact: true })
    const collapse = sidebar.getByRole('button', { name: `Collapse ${name}`, exact: true })
    await expand.or(collapse).waitFor()
    if (await expand.isVisible()) await expand.click()
  }
  const deepest = sidebar.getByRole('button', { name: 'Folder number 12', exact: true })
  const name = await deepest.getByText('Folder number 12').boundingBox()
  assert.ok(name!.width > 50, `${name!.width} px`)
  await deepest.click()
  await page.getByRole('main').getByRole('button', { name: 'Tone', exact: true }).click()

  const active = page.locator('strong')
  assert.equal(await active.innerText(), 'Folder number 12')
  await page.getByText('…', { exact: true }).click()
  await active.getByText('Folder number 7', { exact: true }).waitFor()
  // What is open stays, and isn't taken for a namesake in the list beside it.
  await page.getByText(/^Not in this folder. Location: Folder number 1 .+ 12$/).waitFor()
})

test('a folder is dragged to one far below, past where its own row is still drawn', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      for (let index = 100; index < 180; index++) {
        const folder = { name: `Folder ${index}`, parentId: null }
        await request('renderer', 'POST', '/folders', folder)
      }
    },
  })
  const sidebar = page.getByRole('navigation', { name: 'Brindlewick' })
  const folder = (name: string) => sidebar.getByRole('button', { name, exact: true })
  const { x, y } = (await folder('Folder 100').boundingBox())!
  const links = (await folder('Variables').boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  await page.mouse.down()
  await page.mouse.move(x + 5, links.y - 15, { steps: 3 })
  await folder('Folder 179').waitFor()
  await folder('Folder 100').waitFor({ state: 'detached' })
  await folder('Folder 179').hover()
  await page.mouse.up()
  await folder('Expand Folder 179').waitFor()
})
