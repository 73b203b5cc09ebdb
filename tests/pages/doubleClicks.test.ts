import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import type { Block, Folder, ListedBlock } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** A double click whose second half comes when the first one has done its work, however long that takes. */
async function clickTwice(page: Page, control: Locator, firstIsDone: () => Promise<unknown>) {
  await control.hover()
  const { x, y } = (await control.boundingBox())!
  const session = await page.context().newCDPSession(page)
  const place = { x: x + 9, y: y + 9, button: 'left', timestamp: Date.now() / 1000 } as const
  for (const clickCount of [1, 2]) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await session.send('Input.dispatchMouseEvent', { type, ...place, clickCount })
    }
    if (clickCount === 1) await firstIsDone()
  }
}

test('the second half of a double click does nothing to what has come under the pointer', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (body: object) =>
        (await request<Block>('renderer', 'POST', '/blocks', { type: 'Role', tags: [], ...body }))
          .body
      const { id } = await add({ name: 'Tone', content: 'first' })
      for (const content of ['second', 'third', 'fourth']) {
        await request('renderer', 'PATCH', `/blocks/${id}`, { content })
      }
      for (const name of ['Old 1', 'Old 2', 'Old 3']) {
        const old = await add({ name, content: name })
        await request('renderer', 'POST', `/blocks/${old.id}/archive`)
      }
      const work = { name: 'Work', parentId: null }
      const { body: folder } = await request<Folder>('renderer', 'POST', '/folders', work)
      const below = { name: 'Below', parentId: folder.id }
      await request('renderer', 'POST', '/folders', below)
    },
  })
  const stored = async () =>
    (await backEnd.request<ListedBlock[]>('renderer', 'GET', '/blocks')).body

  // The restored version comes on top, and the list moves down by one.
  await button(page, 'Blocks').click()
  const { x, y } = (await button(page, 'Prompts').boundingBox())!
  await button(page, 'Tone').click()
  await button(page, 'Version history').click()
  const versions = page.getByRole('dialog').getByRole('button', { name: 'Restore' })
  await clickTwice(page, versions.nth(1), () => versions.nth(3).waitFor())
  await page.getByRole('dialog').getByText('second').nth(1).waitFor()
  // Beside the dialog, the first half closes it. The second one isn't for what lies there.
  await page.mouse.dblclick(x + 9, y + 9)
  await button(page, 'Version history').waitFor()
  assert.deepEqual(
    (await stored()).map(({ content }) => content),
    ['second'],
  )

  // An opened folder shows what is in it at the same place.
  await button(page, 'Explorer').click()
  const main = page.getByRole('main')
  await main.getByRole('radio', { name: 'All Files' }).click()
  const below = main.getByRole('button', { name: 'Below', exact: true })
  await clickTwice(page, main.getByRole('button', { name: 'Work', exact: true }), () =>
    below.waitFor(),
  )
  await below.waitFor()

  await button(page, 'Archive').click()
  const restore = main.getByRole('button', { name: 'Restore' })
  await restore.nth(2).waitFor()
  await clickTwice(page, restore.first(), () => restore.nth(2).waitFor({ state: 'detached' }))
  assert.equal((await stored()).length, 2)
  // A click of its own counts again.
  await restore.first().click()
  await restore.nth(1).waitFor({ state: 'detached' })

  // A press would take the focus from the new document's name.
  await button(page, 'Prompts').click()
  await button(page, 'New').click()
  const name = page.getByRole('textbox', { name: 'Document name' })
  await clickTwice(page, page.getByRole('menuitem', { name: 'Document', exact: true }), () =>
    name.waitFor(),
  )
  await page.keyboard.type('Notes')
  assert.equal(await name.inputValue(), 'Notes')
})
