import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import type { Block, Folder, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'

test('a person files a block by hand, opens it, and deletes a folder with all in it', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  const sidebar = page.getByRole('navigation', { name: 'Brindlewick' })
  const block = main.getByText('Librarian', { exact: true })

  await sidebar.getByRole('button', { name: 'Explorer' }).click()
  await main.getByRole('radio', { name: 'All Files' }).click()
  await main.getByRole('button', { name: 'New folder' }).click()
  await page.keyboard.type('  Reading room ')
  await page.keyboard.press('Enter')
  const folder = main.getByRole('button', { name: 'Reading room', exact: true })
  await drag(page, block, folder)
  await main.getByRole('button', { name: '… Reading room' }).waitFor()
  // The end of the drag was no click on the folder: that is still to come.
  await folder.click()
  await drag(page, block, main.getByRole('button', { name: 'All Files' }))
  await main.getByText('This folder is empty.').waitFor()
  // The menu of the empty space isn't that of the search field.
  await main.getByRole('textbox', { name: 'Search' }).click({ button: 'right' })
  assert.equal(await page.getByRole('menu').count(), 0)

  await main.getByRole('button', { name: 'All Files' }).click()
  await block.click()
  await main.getByText('You know every shelf.').first().waitFor()
  await sidebar.getByRole('button', { name: 'Explorer' }).click()
  await block.dblclick()
  await main.getByRole('textbox', { name: 'Name' }).waitFor()

  await sidebar.getByRole('button', { name: 'Expand Work' }).click()
  // The prompts are narrowed to a folder where they are.
  await sidebar.getByRole('button', { name: 'Prompts' }).click()
  await sidebar.getByRole('button', { name: 'Drafts' }).click()
  await sidebar.locator('[aria-current]', { hasText: 'Drafts' }).waitFor()
  await main.getByRole('heading', { name: 'Prompts', level: 1 }).waitFor()
  await sidebar.getByRole('button', { name: 'Explorer' }).click()
  // "Back" goes to the folder before, and only then to the screen before.
  await sidebar.getByRole('button', { name: 'Work', exact: true }).click()
  await main.getByRole('button', { name: 'Drafts', exact: true }).waitFor()
  await sidebar.getByRole('button', { name: 'Archive' }).click()
  await main.getByRole('heading', { name: 'Archive', level: 1 }).waitFor()
  await sidebar.getByRole('button', { name: 'Back' }).click()
  await main.getByRole('button', { name: 'Drafts', exact: true }).waitFor()
  await sidebar.getByRole('button', { name: 'Back' }).click()
  await sidebar.locator('[aria-current]', { hasText: 'Drafts' }).waitFor()
  await main.getByRole('heading', { name: 'Explorer', level: 1 }).waitFor()
  await sidebar.getByRole('button', { name: 'Back' }).click()
  await main.getByRole('heading', { name: 'Prompts', level: 1 }).waitFor()
  await sidebar.getByRole('button', { name: 'Explorer' }).click()
  async function askToDelete(contents: string) {
    await sidebar.getByRole('button', { name: 'Work', exact: true }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Delete' }).click()
    await page.getByText(`This deletes ${contents}, and 0 prompt(s).`).waitFor()
  }
  await askToDelete('1 subfolder(s), 1 block(s)')
  const { body: folders } = await backEnd.request<Folder[]>('mcp', 'GET', '/folders')
  const work = folders.find(({ name }) => name === 'Work')
  const late = { type: 'Role', tags: [], name: 'Late', content: 'New', folderId: work?.id }
  await backEnd.request('mcp', 'POST', '/blocks', late)
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await page.getByText('“Work” stays, with what has come into it meanwhile.').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await askToDelete('0 subfolder(s), 1 block(s)')
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  // The folder that was chosen is gone with it: everything shows again.
  await block.first().waitFor()
  const { body: blocks } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(
    blocks.map(({ name }) => name),
    ['Librarian'],
  )
})

test('what is selected goes along with the one thing that is dragged', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      for (const name of ['Box', 'Shelf']) {
        await request('renderer', 'POST', '/folders', { name, parentId: null })
      }
      const sales = await request<{ id: string }>('renderer', 'POST', '/libraries', { name: 'S' })
      for (const name of ['One', 'Two', 'Three', 'Theirs']) {
        const library = name === 'Theirs' ? sales.body.id : 'local'
        const block = { type: 'Role', tags: [], name, content: name, folderId: null }
        await request('renderer', 'POST', `/blocks?libraryId=${library}`, block)
      }
    },
  })
  const main = page.getByRole('main')
  await page.getByRole('button', { name: 'Explorer' }).first().click()
  await main.getByRole('radio', { name: 'All Files' }).click()
  for (const name of ['One', 'Theirs', 'Shelf']) {
    await main.getByRole('group', { name, exact: true }).hover()
    await main.getByRole('checkbox', { name: `Select ${name}` }).click()
  }
  await main
    .getByText('Two', { exact: true })
    .first()
    .click({ modifiers: ['ControlOrMeta'] })
  const box = main.getByRole('button', { name: 'Box', exact: true })
  await drag(page, main.getByText('Two', { exact: true }).first(), box)
  const refusal = page.getByRole('alertdialog', { name: 'Not everything was changed' })
  await refusal.getByText('That didn’t work for “Theirs”.').waitFor()
  await refusal.getByRole('button', { name: 'OK' }).click()
  await main.getByRole('group', { name: 'Shelf', exact: true }).waitFor({ state: 'detached' })

  const list = async <Item>(path: string) =>
    (await backEnd.request<Item[]>('mcp', 'GET', path)).body
  const folders = await list<Folder>('/folders')
  const inside = folders.find(({ name }) => name === 'Box')!.id
  assert.equal(folders.find(({ name }) => name === 'Shelf')!.parentId, inside)
  const blocks = (await list<Block>('/blocks')).filter(({ folderId }) => folderId === inside)
  assert.deepEqual(
    blocks.map(({ name }) => name),
    ['One', 'Two'],
  )
})

test('the copy of a folder stands for itself, and whoever uses the original is named', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (path: string, item: object) =>
        (await request<{ id: string }>('renderer', 'POST', path, item)).body.id
      const folderId = await add('/folders', { name: 'Mails', parentId: null })
      const role = { type: 'Role', tags: [], name: 'Writer', content: 'You write.', folderId }
      const blockRefs = [
        { blockId: await add('/blocks', role), includeName: false, includeType: false },
      ]
      const prompt = { description: '', tags: [], saveMode: 'dynamic', blockRefs }
      await add('/prompts', { ...prompt, name: 'Answer', folderId })
      await add('/prompts', { ...prompt, name: 'Advert' })
    },
  })
  const sidebar = page.getByRole('navigation', { name: 'Brindlewick' })
  const choose = async (action: string) => {
    await sidebar.getByRole('button', { name: 'Mails', exact: true }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: action, exact: true }).click()
  }
  await choose('Copy')
  await page.getByRole('dialog').getByRole('button', { name: 'Copy', exact: true }).click()
  await sidebar.getByRole('button', { name: 'Mails (copy)' }).waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await choose('Delete')
  const question = page.getByRole('alertdialog')
  await question.getByText('A prompt uses what is deleted').waitFor()
  assert.deepEqual(await question.getByRole('listitem').allTextContents(), ['Advert'])
  await question.getByRole('button', { name: 'Delete', exact: true }).click()
  await question.waitFor({ state: 'detached' })

  const { request } = backEnd
  const { body: prompts } = await request<Prompt[]>('renderer', 'GET', '/prompts')
  const texts = prompts.map(async ({ id, name }) => {
    const { body } = await request<{ text: string }>(
      'renderer',
      'POST',
      `/prompts/${id}/resolve`,
      {},
    )
    return [name, body.text]
  })
  assert.deepEqual(await Promise.all(texts), [
    ['Advert', '[Block removed: Writer]'],
    ['Answer', 'You write.'],
  ])
})

test('a move that is refused for one block is done for the other, and tried again', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const moved: string[][] = []
  await page.route('**/items/change', async (route) => {
    const { items, change } = route.request().postDataJSON()
    moved.push(items.map(({ id }: Block) => id))
    if (moved.length > 1) return route.continue()
    const [refused, ...others] = items
    const answer = await route.fetch({ postData: { items: others, change } })
    const failed = [{ ...refused, message: 'You can only read this library.' }]
    await route.fulfill({ response: answer, json: { failed } })
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('radio', { name: 'List view' }).click()
  await page.getByRole('checkbox', { name: 'Select all' }).click()
  await page.getByRole('button', { name: 'Move' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Move' }).click()
  await dialog.getByRole('alert').getByText('That didn’t work for “Librarian”. You can').waitFor()
  await dialog.getByRole('button', { name: 'Move' }).click()
  await dialog.waitFor({ state: 'detached' })
  assert.deepEqual([moved.length, moved[0]?.length, moved[1]], [2, 2, [moved[0]?.[0]]])
})

test('a move to a team says what goes along, and leaves there what isn’t the team’s', async (t) => {
  let sales = ''
  let plan = {}
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (path: string, body: object) =>
        (await request<{ id: string }>('renderer', 'POST', path, body)).body.id
      sales = await add('/libraries', { name: 'Sales' })
      await add('/variables', { name: 'recipient', value: '', runtime: true })
      await add('/variables', { name: 'sender', value: 'Ann' })
      await add(`/variables?libraryId=${sales}`, { name: 'sender', value: 'Bob' })
      const text = { saveMode: 'static', staticText: 'Dear {{recipient}}, {{sender}}' }
      const letter = await add('/prompts', { ...text, name: 'Letter', description: '', tags: [] })
      await add(`/prompts/${letter}/notes`, { content: 'Only mine' })
      const step = await add('/prompts', { ...text, name: 'Step', description: '', tags: [] })
      const set = { description: '', tags: [], saveMode: 'dynamic', format: 'set' }
      plan = { ...set, name: 'Plan', promptIds: [step] }
      await add('/prompts', plan)
      const folderId = await add(`/folders?libraryId=${sales}`, { name: 'Team', parentId: null })
      const block = { type: 'Role', name: 'Theirs', content: '', tags: [], folderId }
      await add(`/blocks?libraryId=${sales}`, block)
      await add('/blocks', { ...block, name: 'Tone', folderId: null })
    },
  })
  const ask = async <Answer>(path: string) =>
    (await backEnd.request<Answer>('renderer', 'GET', path)).body
  // A folder stays in its library, and the person hears why it didn't move.
  const sidebar = page.getByRole('navigation', { name: 'Brindlewick' })
  const teamFolder = sidebar.getByRole('button', { name: 'Team', exact: true })
  await drag(page, teamFolder, sidebar.getByRole('button', { name: 'Personal', exact: true }))
  await page.getByText('That folder is in another library.').waitFor()
  await page.keyboard.press('Escape')
  await teamFolder.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move' }).click()
  await page.getByRole('dialog').getByLabel('Destination').click()
  assert.equal(await page.getByRole('option', { name: 'Team', exact: true }).count(), 0)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  const step = page.getByRole('row', { name: 'Step' })
  await step.getByRole('button', { name: 'Used by 1 prompt set' }).waitFor()
  await backEnd.request('renderer', 'POST', '/prompts', { ...plan, name: 'Other plan' })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await step.getByRole('button', { name: 'Used by 2 prompt sets' }).waitFor()

  await page.getByRole('button', { name: 'Explorer', exact: true }).click()
  await page.getByRole('radio', { name: 'List view' }).click()
  const theirRow = page.getByRole('row', { name: 'Theirs' })
  await theirRow.getByRole('img', { name: 'In the Sales library' }).waitFor()
  await page.getByRole('checkbox', { name: 'Select all' }).click()
  await page.getByRole('button', { name: 'Move', exact: true }).first().click()
  const dialog = page.getByRole('dialog')
  await dialog.getByText('Only those in Personal move.').waitFor()
  await dialog.getByRole('button', { name: 'Move' }).click()
  await dialog.waitFor({ state: 'detached' })
  const [theirs] = await ask<Block[]>(`/blocks?libraryId=${sales}`)
  assert.ok(theirs?.folderId, 'the team finds it where it was')

  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  const letterRow = page.getByRole('row', { name: 'Letter' })
  await letterRow.click()
  const comments = page.getByRole('button', { name: /^Comments/ })
  await comments.getByText('1').waitFor()
  await letterRow.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move' }).click()
  await dialog.getByLabel('Library').click()
  await page.getByRole('option', { name: 'Sales' }).click()
  await dialog.getByText('{{recipient}}').waitFor()
  await dialog.getByText('In Sales, {{sender}} is “Bob” instead.').waitFor()
  await dialog.getByRole('checkbox', { name: 'Take 1 comment along' }).click()
  await dialog.getByRole('button', { name: 'Move' }).click()
  await dialog.waitFor({ state: 'detached' })
  const [letter] = await ask<Block[]>(`/prompts?libraryId=${sales}`)
  assert.equal(
    (await ask<{ runtime: boolean }[]>(`/variables?libraryId=${sales}`))[0]?.runtime,
    true,
  )
  assert.deepEqual(await ask(`/prompts/${letter!.id}/notes`), [])
  // The comment isn't shown any more: deleted there, it would be gone at home.
  await comments.getByText('1').waitFor({ state: 'detached' })

  // What can't go there is said before anything else is asked.
  await page.getByRole('button', { name: 'Explorer', exact: true }).click()
  await page.getByRole('checkbox', { name: 'Step' }).click()
  await page.getByRole('checkbox', { name: 'Tone' }).click()
  await page.getByRole('button', { name: 'Move', exact: true }).first().click()
  await dialog.getByLabel('Library').click()
  await page.getByRole('option', { name: 'Sales' }).click()
  await dialog.getByRole('alert').getByText('"Step" is a step of prompt sets: ').waitFor()
  assert.ok(await dialog.getByRole('button', { name: 'Move' }).isDisabled())
  await dialog.getByRole('button', { name: 'Leave out 1 of 2' }).click()
  await dialog.getByRole('button', { name: 'Move' }).click()
  await dialog.waitFor({ state: 'detached' })
  const moved = await ask<Block[]>(`/blocks?libraryId=${sales}`)
  assert.ok(moved.some(({ name }) => name === 'Tone'))
})

async function fillLibrary(backEnd: BackEnd) {
  async function add<Item extends Block | Folder>(path: string, item: Partial<Item>) {
    return (await backEnd.request<Item>('renderer', 'POST', path, item)).body
  }
  const work = await add<Folder>('/folders', { name: 'Work', parentId: null })
  const drafts = await add<Folder>('/folders', { name: 'Drafts', parentId: work.id })
  const block = { type: 'Role', tags: [], content: 'You know every shelf.' }
  await add<Block>('/blocks', { ...block, name: 'Librarian', folderId: null })
  await add<Block>('/blocks', { ...block, name: 'Writer', folderId: drafts.id })
}

async function drag(page: Page, source: Locator, target: Locator) {
  const from = (await source.boundingBox())!
  const to = (await target.boundingBox())!
  await page.mouse.move(from.x + 5, from.y + 5)
  await page.mouse.down()
  await page.mouse.move(from.x + 15, from.y + 5)
  await page.mouse.move(to.x + 5, to.y + 5)
  await page.mouse.up()
}
