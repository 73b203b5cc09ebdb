import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, Folder } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'

/** A person's own library and a team's, with a folder "Work" in each. */
async function openWithTeam(t: Parameters<typeof openApp>[0]) {
  let team = ''
  const app = await openApp(t, {
    async prepare({ request }) {
      const { body } = await request<{ id: string }>('renderer', 'POST', '/libraries', {
        name: 'Sales',
      })
      team = body.id
      for (const libraryId of [team, 'local']) {
        const folder = { name: 'Work', parentId: null }
        await request<Folder>('renderer', 'POST', `/folders?libraryId=${libraryId}`, folder)
      }
    },
  })
  // Until then, there is only one's own to choose.
  await app.page.getByRole('button', { name: 'Sales', exact: true }).waitFor()
  return { ...app, team }
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/** A key that is pressed before the screen is there would go nowhere. */
async function goTo(page: Page, screen: string) {
  await press(page, screen)
  await page.getByRole('heading', { name: screen, level: 1 }).waitFor()
}
const EVERYONE = 'Everyone in Sales will see it.'

/** Saves what is being written, and gives the library that it goes into. */
async function save(page: Page) {
  const answer = page.waitForResponse((answer) => answer.request().method() === 'POST')
  await page.keyboard.press('Control+s')
  assert.equal((await answer).status(), 201)
  return new URL((await answer).url()).searchParams.get('libraryId')
}

test('what is begun goes where it was begun, wherever the person looks meanwhile', async (t) => {
  const { page } = await openWithTeam(t)
  const { keyboard } = page
  const create = () => keyboard.press('Control+n')
  const addBlock = () => press(page, 'Embedded Block')
  const fill = async (...fields: string[]) => {
    for (const field of fields) await page.getByLabel(field, { exact: true }).first().fill('own')
  }

  for (const [screen, begin, fields] of [
    ['Blocks', create, ['Name', 'Text']],
    ['Prompts', create, ['Name', 'Text']],
    ['Build', addBlock, ['Prompt name', 'New block name', 'Text']],
  ] as const) {
    await press(page, 'Sales')
    await goTo(page, screen)
    if (screen !== 'Build') await begin()
    await page.getByText(EVERYONE).waitFor()
    await press(page, 'Personal')
    await page.getByText(EVERYONE).waitFor({ state: 'detached' })
    if (screen === 'Build') await begin()
    await fill(...fields)
    await press(page, 'Sales')
    assert.equal(await save(page), 'local', screen)
  }

  // From these screens, the sidebar leads away; whoever stays has looked elsewhere all the same.
  for (const [screen, kind, fields] of [
    ['Variables', null, ['Name', 'Value']],
    ['Prompts', 'Document', ['Document name', 'Markdown']],
    ['Prompts', 'Skill', ['Skill title', 'Description']],
  ] as const) {
    await press(page, 'Personal')
    await goTo(page, screen)
    if (kind) {
      await press(page, 'New')
      await page.getByRole('menuitem', { name: kind, exact: true }).click()
    } else await create()
    await fill(...fields)
    await press(page, 'Sales')
    await press(page, 'Keep Editing')
    assert.equal(await save(page), 'local', kind ?? screen)
  }
})

test('a prompt built of blocks from elsewhere stays in its folder', async (t) => {
  const { page, backEnd } = await openWithTeam(t)
  const { request } = backEnd
  await request('renderer', 'POST', '/folders', { name: 'Films', parentId: null })
  await request('renderer', 'POST', '/blocks', { type: 'Role', name: 'Tone', content: 'Kind' })
  await page.reload()
  await press(page, 'Films')
  await goTo(page, 'Build')
  const location = page.getByLabel('Location').filter({ hasText: 'Films' })
  await location.waitFor()
  await press(page, 'Show all')
  await page.getByRole('group', { name: 'Tone' }).waitFor()
  await location.waitFor()

  // It holds until something else is picked there.
  await goTo(page, 'Prompts')
  await goTo(page, 'Build')
  await page.getByRole('group', { name: 'Tone' }).waitFor()
  await press(page, 'Films')
  await page.getByRole('group', { name: 'Tone' }).waitFor({ state: 'detached' })

  // A team's prompt can't use it.
  await page.getByRole('button', { name: 'Work', exact: true }).last().click()
  await page.getByText(EVERYONE).waitFor()
  await press(page, 'Show all')
  await page.getByText('Filtered in the sidebar').waitFor({ state: 'detached' })
  assert.equal(await page.getByRole('group', { name: 'Tone' }).count(), 0)
})

test('a new variable says who will see it, also in a team’s folder', async (t) => {
  const { page, team } = await openWithTeam(t)
  await page.getByRole('button', { name: 'Work', exact: true }).last().click()
  await goTo(page, 'Variables')
  await page.keyboard.press('Control+n')
  await page.getByText(EVERYONE).waitFor()
  await page.getByLabel('Name', { exact: true }).fill('own')
  assert.equal(await save(page), team)
})

test('a new item goes where the person chooses, which is said before others see it', async (t) => {
  const { page, backEnd, team } = await openWithTeam(t)
  const choose = async (place: string) => {
    await page.getByLabel('Location').click()
    await page.getByRole('option', { name: place, exact: true }).click()
    await page.getByLabel('Location').filter({ hasText: place }).waitFor()
  }
  await press(page, 'Blocks')
  await page.getByText('No blocks yet').waitFor()
  await page.keyboard.press('Control+n')
  await choose('Sales / Work')
  await page.getByText(EVERYONE).waitFor()
  // What was chosen counts also before anything is written.
  await press(page, 'Personal')
  await page.getByLabel('Name').fill('Offer')
  await page.getByLabel('Text', { exact: true }).fill('Sell.')
  assert.equal(await save(page), team)
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.ok(body[0]?.folderId)

  await press(page, 'Explorer')
  await press(page, 'New folder')
  await page.getByLabel('Name').fill('Plans')
  await choose('Sales / Work')
  await press(page, 'Create')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const folders = await backEnd.request<Folder[]>('renderer', 'GET', `/folders?libraryId=${team}`)
  const plans = folders.body.find(({ name }) => name === 'Plans')
  assert.equal(plans?.parentId, body[0].folderId)

  await goTo(page, 'Blocks')
  await page.keyboard.press('Control+n')
  await choose('Sales / Work / Plans')
  await page.getByLabel('Name').fill('Late')
  await page.getByLabel('Text', { exact: true }).fill('x')
  await backEnd.request('renderer', 'DELETE', `/folders/${plans?.id}`)
  await page.keyboard.press('Control+s')
  await page.getByText('The folder for it was deleted meanwhile.').waitFor()
  await page.getByText('This folder isn’t here any more.').waitFor()

  // With its library gone as well, only one's own is left.
  await backEnd.request('renderer', 'DELETE', `/libraries/${team}`)
  await page.keyboard.press('Control+s')
  await page.getByText('The library for it isn’t here any more.').waitFor()
  await page.getByText('This library isn’t here any more.').waitFor()
  await choose('My Files (no folder)')
  assert.equal(await save(page), 'local')
})

test('a selection from several libraries goes library by library', async (t) => {
  const { page, backEnd, team } = await openWithTeam(t)
  const { request } = backEnd
  for (const libraryId of [team, 'local']) {
    const block = { name: `Tone ${libraryId}`, type: 'Role', content: 'Kind.', tags: [] }
    await request('renderer', 'POST', `/blocks?libraryId=${libraryId}`, block)
  }
  await page.reload()
  await press(page, 'Blocks')
  const mark = (libraryId: string) =>
    page.getByRole('checkbox', { name: `Select Tone ${libraryId}`, exact: true }).check()
  for (const [action, library] of [
    ['Copy', 'Sales'],
    ['Move', 'Personal'],
  ] as const) {
    await mark('local')
    await mark(team)
    await press(page, action)
    const dialog = page.getByRole('dialog')
    const choose = async (field: string, option: string) => {
      await dialog.getByRole('combobox', { name: field }).click()
      await page.getByRole('option', { name: option, exact: true }).click()
    }
    await choose('Library', library)
    await choose('Folder', 'Work')
    await dialog.getByText(`These are in several libraries. Only those in ${library}`).waitFor()
    await dialog.getByRole('button', { name: action, exact: true }).click()
    await dialog.waitFor({ state: 'detached' })
  }
  const folders = (await request<Folder[]>('renderer', 'GET', '/folders')).body
  const blocks = (await request<Block[]>('renderer', 'GET', '/blocks')).body
  const places = blocks.map(({ name, folderId }) => {
    const folder = folders.find(({ id }) => id === folderId)
    return `${name}: ${folder ? folder.libraryId : 'no folder'}`
  })
  assert.deepEqual(
    places.sort(),
    ['Tone local: local', `Tone ${team}: no folder`, `Tone ${team} (copy): ${team}`].sort(),
  )
})

test('what was built with blocks of a library that has gone can be saved without them', async (t) => {
  const { page, backEnd, team } = await openWithTeam(t)
  const { request } = backEnd
  const block = { name: 'Tone', type: 'Role', content: 'Kind.', tags: [] }
  await request('renderer', 'POST', `/blocks?libraryId=${team}`, block)
  await page.reload()
  await press(page, 'Build')
  await page.getByRole('group', { name: /^Tone/ }).dblclick()
  await press(page, 'Embedded Block')
  for (const field of ['Prompt name', 'New block name', 'Text']) {
    await page.getByLabel(field, { exact: true }).first().fill('Own')
  }
  await request('renderer', 'DELETE', `/libraries/${team}`)
  await page.keyboard.press('Control+s')
  await page.getByText('A block of this prompt isn’t here any more.').waitFor()
  await press(page, 'Take it out')
  assert.equal(await save(page), 'local')
})
