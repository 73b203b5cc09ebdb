/*
 * Drives the start page of a new web tab, and the settings that go with it, through a running app.
 * The tests reach that page through openNewTab, which can have visit write browsing history
 * straight into the database first. They then act as a person would, by button, label and key, and
 * wait for a text or a row to appear or vanish before they go on. That wait matters because saving
 * is asynchronous: what is stored is read back from the back end once the page shows the result.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { type TestContext, test } from 'node:test'
import type { AppSettings } from '../../src/shared/settings/defaults.ts'
import type { WebHistoryPage } from '../../src/shared/web/webTabs.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { reaches } from '../support/keyboard.ts'

/** Visits a minute apart, the last one now. */
function visit({ dataFolder }: BackEnd, titles: string[]) {
  // The rows go into the database file directly, since a visit made through the app couldn't have
  // a time in the past.
  const db = new DatabaseSync(join(dataFolder, 'brindlewick.db'))
  const add = db.prepare('INSERT INTO web_history (id, url, title, visited_at) VALUES (?, ?, ?, ?)')
  // One transaction holds all inserts, so they are committed together instead of row by row. With
  // no titles it is simply empty.
  db.exec('BEGIN')
  for (const [index, title] of titles.entries()) {
    // Later titles are newer: of 151 titles, the first is dated 151 minutes back and the last one
    // minute back.
    const time = new Date(Date.now() - (titles.length - index) * 60_000).toISOString()
    add.run(`v${index}`, `https://site.example/${index}`, title, time)
  }
  db.exec('COMMIT')
  db.close()
}

async function openNewTab(t: TestContext, titles: string[] = []) {
  const app = await openApp(t, { prepare: async (backEnd) => visit(backEnd, titles) })
  await app.page.getByRole('button', { name: 'Chat & Browse' }).click()
  await app.page.getByRole('button', { name: 'New tab' }).click()
  // Asks the back end anew at each call, so a test compares what is stored at that moment and not
  // what the page shows.
  const settings = async () =>
    (await app.backEnd.request<AppSettings>('renderer', 'GET', '/settings')).body
  return { ...app, settings }
}

test('bookmarks are added, renamed and removed, and a failed save keeps what was typed', async (t) => {
  const { page, settings } = await openNewTab(t)
  const list = page.getByRole('list', { name: 'Bookmarks' })
  // Four bookmarks are there from the start, as the last check of this test shows, so slice(4)
  // leaves only those added here.
  const titles = async () => (await settings()).webBookmarks.map(({ title }) => title).slice(4)

  await page.getByRole('button', { name: 'Add bookmark' }).click()
  // The words hold a space and no dot, so they can't pass as an address. The field stays open for
  // another try.
  await page.keyboard.type('bike forum')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Type a web address, like example.com.').waitFor()
  await page.getByLabel('Web address').fill('www.forum.example')
  // The hold has to be in place before Enter is pressed, or the request could be answered before
  // the test can refuse it.
  const held = await holdAnswers(page, 'PATCH', '/settings')
  await page.keyboard.press('Enter')
  await held.asked
  held.end('refuse')
  await page.getByText("Your bookmarks couldn't be saved. Try again.").waitFor()
  const saving = await holdAnswers(page, 'PATCH', '/settings')
  // The address isn't filled in again: this Enter works only if the refused save left it in the
  // field.
  await page.getByLabel('Web address').press('Enter')
  await saving.asked
  // A second Enter while the first save is still held must not add the bookmark twice. The
  // comparison below expects a single title.
  await page.getByLabel('Web address').press('Enter')
  saving.end('answer')
  await list.getByText('forum.example').first().waitFor()
  assert.deepEqual(await titles(), ['forum.example'])

  await page.getByRole('button', { name: 'Rename forum.example' }).click()
  await page.getByLabel('New name for forum.example').fill('Bikes')
  await page.keyboard.press('Enter')
  await list.getByRole('button', { name: 'Bikes', exact: false }).first().waitFor()
  assert.deepEqual(await titles(), ['Bikes'])

  // This window can't show web pages: the person's browser does.
  const opened = page.waitForEvent('popup')
  // The popup is listened for before the click, so it can't open unnoticed.
  await list.getByText('Bikes').click()
  await opened
  // A second press doesn't remove the one before, too.
  await page.getByRole('button', { name: 'Remove Bikes' }).focus()
  await Promise.all(['Enter', 'Space'].map((key) => page.keyboard.press(key))) // without a pause
  await list.getByText('Bikes').waitFor({ state: 'detached' })
  await reaches(page, 'Rename Microsoft Copilot')
  // Five bookmarks less one: had the second key removed another, three would be left.
  assert.equal((await settings()).webBookmarks.length, 4)
})

test('the history is searched, read page by page, and cleared', async (t) => {
  // The first 100 rows are "Frame geometry" and Page 149 down to Page 51. "Show more" brings the
  // other 51, and Page 0, the oldest, comes last.
  const pages = Array.from({ length: 150 }, (_, n) => `Page ${n}`)
  const { page, backEnd } = await openNewTab(t, [...pages, 'Frame geometry'])
  const history = page.getByRole('region', { name: 'History' })
  const rows = history.getByRole('listitem')
  await rows.first().getByText('Frame geometry').waitFor()
  assert.equal(await rows.count(), 100)
  await history.getByRole('button', { name: 'Show more' }).click()
  await history.getByText('Page 0', { exact: true }).waitFor()
  assert.equal(await rows.count(), 151)

  // Both words have to match, one in the title and one in the address. If one were enough, all 151
  // rows would stay, as they share the site.
  await history.getByLabel('Search history').fill('geo site.example')
  await history.getByText('Page 0', { exact: true }).waitFor({ state: 'detached' })
  assert.equal(await rows.count(), 1)
  await history.getByRole('button', { name: 'Remove Frame geometry from history' }).click()
  await history.getByText('No pages match your search.').waitFor()

  await history.getByRole('button', { name: 'Clear history' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Clear history' }).click()
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  // With words still in the search field, an empty list would say that nothing matches. Emptying
  // it brings up the text for a history without pages.
  await history.getByLabel('Search history').fill('')
  await history.getByText('Pages you open in web tabs show here.').waitFor()
  const { body } = await backEnd.request<WebHistoryPage>('renderer', 'GET', '/web-history')
  assert.deepEqual(body, { entries: [], hasMore: false })
})

test('Settings keep fewer days of history, and clear the data of all sites', async (t) => {
  const { page, settings } = await openNewTab(t)
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByLabel('Search settings').fill('cookies')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Clear browsing data' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Clear browsing data' }).click()
  await page.getByText('Browsing data cleared.').waitFor()

  const days = page.getByLabel('Keep pages for')
  // A number above the limit is brought down to it, so 400 becomes 365.
  await days.fill('400')
  await days.press('Enter')
  await page.getByText('on this computer for 365 days.').waitFor()
  await days.fill('1')
  await days.press('Enter')
  await page.getByText('on this computer for 1 day.').waitFor()
  await page.getByRole('switch', { name: 'Browsing history' }).click()
  await page.getByText("History is off. Pages you open in web tabs aren't kept.").waitFor()
  // Switching the history off is stored as 0 days in the same setting that held 1 just before.
  assert.equal((await settings()).webHistoryDays, 0)
})
