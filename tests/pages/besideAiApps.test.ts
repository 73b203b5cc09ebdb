import { test } from 'node:test'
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
