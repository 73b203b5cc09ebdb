/*
 * Checks in the running app that lists, filters and scroll positions survive a detour and "Back",
 * and that fresh visits, pages and searches start at the top. Further tests cover clearing
 * filters, deleting ticked rows and the hints under the pointer. Most tests fill the library with
 * the same numbered blocks, so a block's number tells its type and folder and thereby which filter
 * would hide it. Positions are measured by scrolled before leaving and compared by isAt after the
 * return.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import { defaultWidgetConfig } from '../../src/shared/home/widgets.ts'
import type { Folder } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { PATIENCE_MS } from '../support/patience.ts'

/**
 * Creates the folder first, as the blocks need its id. The 220 blocks run from 100 to 319: odd
 * numbers are Roles, even ones Formats, and 100 to 109 lie in "Deep". Block 101 is thus a Role in
 * the folder, Block 318 a Format outside it.
 */
async function fillLibrary({ request }: BackEnd) {
  const folder = await request<Folder>('renderer', 'POST', '/folders', {
    ...{ name: 'Deep', parentId: null },
  })
  for (let index = 100; index < 320; index++) {
    const type = index % 2 ? 'Role' : 'Format'
    const folderId = index < 110 ? folder.body.id : null
    const block = { name: `Block ${index}`, type, content: 'Text', tags: [], folderId }
    // Stops at the first block that is refused, so that a gap in the data doesn't surface later as
    // a puzzling timeout.
    assert.equal((await request('renderer', 'POST', '/blocks', block)).status, 201)
  }
}

/**
 * Looks only inside the navigation, since the main area can hold a button of the same name, such
 * as the folder "Deep".
 */
const link = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Brindlewick' }).getByRole('button', { name, exact: true })

/** How far the list that holds this has been scrolled. */
const scrolled = (inside: Locator) =>
  inside.evaluate((element) => {
    let area = element.parentElement
    // Climbs past parents whose content fits, up to the first one that overflows. If none does,
    // the result is undefined, which equals no number that a test expects.
    while (area && area.scrollHeight <= area.clientHeight) area = area.parentElement
    return area?.scrollTop
  })

/**
 * Asks repeatedly, as the position may be set only after the list has been drawn. The match must
 * be exact, to the pixel fraction.
 */
const isAt = (t: TestContext, inside: Locator, top: number) =>
  t.waitFor(async () => assert.equal(await scrolled(inside), top), { timeout: PATIENCE_MS })

test('"Back" leads to the page, the place and the filters that were left, and a new opening to the top', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  const item = (name: string) => main.getByRole('button', { name, exact: true })
  const pageIs = (number: number) => main.getByText(new RegExp(`^Page ${number} of`)).waitFor()
  const turn = () => main.getByRole('button', { name: 'Next page' }).click()

  await link(page, 'Explorer').click()
  await main.getByRole('radio', { name: 'All Files' }).click()
  await main.getByRole('radio', { name: 'List view' }).click()
  await main.getByRole('columnheader', { name: 'Type' }).getByLabel('Filter this column').click()
  await page.getByRole('dialog', { name: 'Filter' }).getByText('Format').click()
  await page.keyboard.press('Escape')
  await turn()
  await pageIs(2)
  // 131 is odd, so this is a Role and remains in the list once "Format" has been filtered out.
  const last = item('Block 131')
  await last.scrollIntoViewIfNeeded()
  const top = (await scrolled(last))!
  // At 0 the later comparisons would prove nothing, because a list that had lost its place would
  // pass as well.
  assert.ok(top > 0)

  // Also a second time, and from another screen further on.
  for (const further of [false, true]) {
    await last.click()
    await main.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
    if (further) {
      await link(page, 'Archive').click()
      await main.getByRole('heading', { name: 'Archive', level: 1 }).waitFor()
      await link(page, 'Back').click()
      // The item is still open.
      await main.getByRole('region', { name: 'Block 131' }).waitFor()
    }
    // In the second round this is the second "Back": the first led from the Archive to the open
    // item, this one leads on to the list.
    await link(page, 'Back').click()
    await pageIs(2)
    await isAt(t, last, top)
  }

  // From a folder, too, "Back" is one to the same place.
  await last.press('Home') // up to the folders
  await item('Deep').click()
  // Block 101 passes the type filter and lies in "Deep". The folder opens on its own page 1,
  // although page 2 was left.
  await item('Block 101').waitFor()
  await pageIs(1)
  await link(page, 'Back').click()
  await pageIs(2)
  await last.waitFor()

  // What an earlier visit has left is nothing to a new one, nor to the way back to that.
  await link(page, 'Archive').click()
  await link(page, 'Explorer').click()
  await main.getByRole('radio', { name: 'All Files' }).click()
  // 318 is even, a Format, so it can only appear if the filter of the earlier visit is gone.
  await item('Block 318').waitFor()
  await link(page, 'Archive').click()
  await main.getByRole('heading', { name: 'Archive', level: 1 }).waitFor()
  await link(page, 'Back').click()
  // The way back leads to the newer, unfiltered visit and not to the one with page 2 and the
  // filter.
  await item('Block 318').waitFor()
})

test('a tag beside a document shows all that has it, and "Back" the list that was left', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      const about = { description: '', tags: ['mail'], saveMode: 'static', staticText: 'Text' }
      const manual = { name: 'Manual', format: 'markdown', tags: ['mail', 'old'] }
      for (const more of [manual, { name: 'Reply' }]) {
        // The later spread wins: "Manual" replaces the shared tags with "mail" and "old", while
        // "Reply" keeps just "mail". That difference lets the tests tell the two tags apart by
        // whether "Reply" is listed.
        const { status } = await request('renderer', 'POST', '/prompts', { ...about, ...more })
        assert.equal(status, 201)
      }
    },
  })
  const main = page.getByRole('main')
  const item = (name: string) => main.getByRole('button', { name, exact: true })
  const search = main.getByPlaceholder('Search…')
  await link(page, 'Explorer').click()
  await search.fill('Manual')
  await item('Reply').waitFor({ state: 'detached' })
  // Also where it is chosen already.
  for (const _ of ['chosen', 'chosen again']) {
    await item('Manual').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Edit' }).click()
    await main.getByRole('heading', { name: 'Document', level: 1 }).waitFor()
    await link(page, 'mail').click()
    // "Reply" doesn't match the search for "Manual", so seeing it means that the tag's list isn't
    // narrowed by that search.
    await item('Reply').waitFor()
  }
  // One step for each round of the loop; the document pages in between take none of their own.
  await link(page, 'Back').click()
  await link(page, 'Back').click()
  await item('Reply').waitFor({ state: 'detached' })
  assert.equal(await search.inputValue(), 'Manual')
  // Names the state of both filters, so one that wrongly stayed on fails the check just like one
  // that is missing.
  const areOn = async (mail: boolean, favorites: boolean) => {
    await page.getByRole('button', { name: 'mail', exact: true, pressed: mail }).waitFor()
    await page.getByRole('button', { name: 'Favorites', exact: true, pressed: favorites }).waitFor()
  }
  await areOn(false, false)

  // The sidebar's filters come back, too. While a text is unsaved, they wait for it.
  await link(page, 'Prompts').click()
  await link(page, 'mail').click()
  await item('Manual').click()
  await item('Edit document').click()
  await main.getByPlaceholder('Document name').fill('Guide')
  await link(page, 'Favorites').click()
  await page.getByRole('button', { name: 'Keep Editing' }).click()
  // Keeping the text must also keep the filters: "Favorites" was clicked but may not be on yet.
  await areOn(true, false)
  await link(page, 'Favorites').click()
  await page.getByRole('button', { name: 'Discard Changes' }).click()
  await main.getByRole('heading', { name: 'Explorer', level: 1 }).waitFor()
  // Only after the changes are discarded does the click take effect, and it replaces "mail"
  // instead of adding to it.
  await areOn(false, true)
  await link(page, 'Back').click()
  await main.getByRole('heading', { name: 'Prompts', level: 1 }).waitFor()
  await areOn(true, false)

  // But not a tag that has gone since: it would leave nothing to see.
  await link(page, 'old').click()
  // Makes "old" the filter that "Back" would restore; "Reply" lacks that tag and disappears.
  await item('Reply').waitFor({ state: 'detached' })
  await item('Edit document').click()
  await link(page, 'mail').click()
  await main.getByRole('heading', { name: 'Explorer', level: 1 }).waitFor()
  await link(page, 'Delete tag old').click()
  await page.getByRole('button', { name: 'Delete Permanently' }).click()
  await link(page, 'old').waitFor({ state: 'detached' })
  await link(page, 'Back').click()
  await main.getByRole('heading', { name: 'Prompts', level: 1 }).waitFor()
  await item('Reply').waitFor()
})

test('"Clear filters" in a folder leaves nothing that narrows the list', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  await link(page, 'Explorer').click()
  await link(page, 'Deep').click()
  const search = main.getByPlaceholder('Search…')
  await search.fill('Block 101')
  await main.getByRole('button', { name: 'Block 102', exact: true }).waitFor({ state: 'detached' })
  await main.getByRole('button', { name: 'Clear filters' }).click()
  await main.getByText(/^Page 1 of/).waitFor()
  // Block 318 lies outside "Deep", so its presence shows that the folder was cleared along with
  // the search text.
  await main.getByRole('button', { name: 'Block 318', exact: true }).waitFor()
  assert.equal(await search.inputValue(), '')
})

test('another page and another search begin at their top', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  const row = (name: string) => main.locator('[data-row]').filter({ hasText: name })
  await link(page, 'Build').click()
  await row('Block 149').scrollIntoViewIfNeeded()
  await main.getByRole('button', { name: 'Next page' }).click()
  // Block 149 was scrolled to on the page before, so a position carried over would not be 0 here.
  await isAt(t, row('Block 150'), 0)
  await row('Block 199').scrollIntoViewIfNeeded()
  await main.getByPlaceholder('Search…').fill('Block 2')
  // "Block 2" finds 200 to 299, none of which were on the page just left.
  await isAt(t, row('Block 200'), 0)
})

test('Home is where it was left', async (t) => {
  const config = defaultWidgetConfig('recent')
  const homeWidgets = [0, 3].map((row) => ({
    ...{ id: `row ${row}`, type: 'recent', gridPos: { row, col: 0 }, config },
  }))
  const { page } = await openApp(t, {
    async prepare(backEnd) {
      await fillLibrary(backEnd)
      await backEnd.request('renderer', 'PATCH', '/settings', { homeWidgets })
    },
  })
  const lowest = page.locator('[data-widget="row 3"]')
  const item = lowest.getByRole('button', { name: 'Block 310' })
  await item.scrollIntoViewIfNeeded()
  // Two different areas are measured: from the widget the search goes up to the page around it,
  // from the item to the list within the widget. Both must have moved for the return to prove
  // anything.
  const [top, listTop] = [(await scrolled(lowest))!, (await scrolled(item))!]
  assert.ok(top > 0 && listTop > 0)
  await item.click()
  await page.getByRole('region', { name: 'Block 310' }).waitFor()
  await link(page, 'Back').click()
  await isAt(t, lowest, top)
  await isAt(t, item, listTop)
})

test('"Delete" takes what is ticked', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  for (const screen of ['Blocks', 'Explorer']) {
    await link(page, screen).click()
    for (const row of [0, 1]) {
      // Counts block rows only, so rows of another kind in the Explorer don't shift the numbering.
      const tile = main.locator('[data-row^="block:"]').nth(row)
      await tile.hover()
      await tile.getByRole('checkbox').click()
    }
    await page.keyboard.press('Delete')
    await page.getByRole('heading', { name: /^Remove 2 / }).waitFor()
    // Closes the question without confirming, so the blocks are still there for the next screen.
    await page.keyboard.press('Escape')
  }
})

test('what the pointer rests on says more, and covers no other name', async (t) => {
  const { page } = await openApp(t, { prepare: fillLibrary })
  const main = page.getByRole('main')
  await link(page, 'Blocks').click()
  for (const view of ['Tile view', 'List view']) {
    await main.getByRole('radio', { name: view }).click()
    await main.getByRole('button', { name: 'Block 103', exact: true }).hover()
    const hint = page.getByText('Used By: 0 prompts')
    await hint.waitFor()
    const covered = await hint.evaluate((line) => {
      const hint = line.parentElement!.getBoundingClientRect()
      return [...document.querySelectorAll('[data-for-row]')].filter((name) => {
        // A name counts as covered if it overlaps the hint's box both across and down. Edges that
        // merely touch don't count: a name ending at 200 is beside a hint starting at 200.
        const { left, right, top, bottom } = name.getBoundingClientRect()
        const isBeside = right <= hint.left || hint.right <= left
        return !isBeside && top < hint.bottom && hint.top < bottom
      }).length
    })
    assert.equal(covered, 0)
    // The old hint has to be gone before the next view is tried, or waiting for its text could
    // succeed at once.
    await page.mouse.move(0, 0)
    await hint.waitFor({ state: 'detached' })
  }
  // There is little room for names.
  await link(page, 'Build').click()
  await main.getByRole('button', { name: 'Block 103', exact: true }).hover()
  // Goes up to the element around the line, because the full name stands next to that line in the
  // hint.
  const hint = page.getByText('Double-click to add to the canvas').locator('..')
  await hint.getByText('Block 103').waitFor()
})
