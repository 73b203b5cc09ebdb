import { test } from 'node:test'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'

test('Home finds what an AI app has just saved before its lists have it', async (t) => {
  const { page, backEnd } = await openApp(t)
  const search = page.getByRole('combobox', { name: 'Search' })
  await search.waitFor()
  await holdAnswers(page, 'GET', '/libraries-overview')
  const skillMd = '---\nname: mail-helper\ndescription: Helps\n---\n\n# Instructions\n\nBe kind.'
  await backEnd.request('mcp', 'POST', '/skills', { skillMd })
  await search.fill('mail-helper')
  await page.getByRole('option', { name: 'Instructions' }).click()
  await page.getByRole('heading', { name: 'Instructions', level: 2 }).waitFor()

  // By then it is in the lists, which know it by the same name.
  await page.getByPlaceholder('Search…').fill('mail-helper')
  await page.getByRole('row', { name: 'Instructions' }).waitFor()
})

test('Home looks anew each time for what only the back end can find', async (t) => {
  const { page, backEnd } = await openApp(t)
  const search = page.getByRole('combobox', { name: 'Search' })
  const input = { type: 'Role', name: 'Vet', content: 'Be kind.', tags: [] }
  const { body } = await backEnd.request<Block>('renderer', 'POST', '/blocks', input)
  await search.fill('zebra')
  await page.getByText('Nothing matches “zebra”.').waitFor()
  await backEnd.request('mcp', 'POST', `/blocks/${body.id}/notes`, { content: 'For a zebra' })
  await search.fill('')
  await search.fill('zebra')
  await page.getByRole('option', { name: 'Vet' }).waitFor()
})
