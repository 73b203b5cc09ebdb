import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page, Response } from 'playwright-core'
import { seedStarterHomeWidgets } from '../../src/shared/home/places.ts'
import {
  defaultWidgetConfig,
  type HomeWidget,
  type WidgetConfig,
  type WidgetType,
} from '../../src/shared/home/widgets.ts'
import type { Block } from '../../src/shared/items.ts'
import { type AppSettings, DEFAULT_SETTINGS } from '../../src/shared/settings/defaults.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { goTo, reaches } from '../support/keyboard.ts'

function widget(type: WidgetType, row: number, col: number, config: Partial<WidgetConfig> = {}) {
  const id = `${type} ${row}`
  return { id, type, gridPos: { row, col }, config: { ...defaultWidgetConfig(type), ...config } }
}

/** Opens a Home with these widgets over three blocks and a prompt that uses two of them. */
async function openHome(
  t: Parameters<typeof openApp>[0],
  homeWidgets: HomeWidget[],
  settings: Partial<AppSettings> = {},
) {
  const app = await openApp(t, {
    async prepare(backEnd) {
      await fillLibrary(backEnd)
      const body = { homeWidgets, ...settings }
      const { status } = await backEnd.request('renderer', 'PATCH', '/settings', body)
      assert.equal(status, 200)
    },
  })
  const stored = async () => {
    const { body } = await app.backEnd.request<AppSettings>('renderer', 'GET', '/settings')
    return body
  }
  return { ...app, stored, places: async () => placesOf((await stored()).homeWidgets) }
}

async function fillLibrary({ request }: BackEnd) {
  const blocks: Block[] = []
  for (const name of ['Tone', 'Role', 'Format']) {
    const input = { name, type: 'Role', content: name, tags: [] }
    blocks.push((await request<Block>('renderer', 'POST', '/blocks', input)).body)
  }
  const { status } = await request('renderer', 'POST', '/prompts', {
    name: 'Letter',
    description: '',
    promptType: 'User Prompt',
    tags: [],
    saveMode: 'dynamic',
    blockRefs: blocks.slice(0, 2).map(({ id }) => ({
      blockId: id,
      includeName: false,
      includeType: false,
    })),
  })
  assert.equal(status, 201)
}

const placesOf = (widgets: readonly HomeWidget[]) =>
  widgets.map(({ type, gridPos: { row, col } }) => `${type} ${row},${col}`)

const card = (page: Page, name: string) => page.getByRole('region', { name, exact: true })

/** Takes a card by its grip and brings its corner to another cell. */
async function dragTo(page: Page, name: string, row: number, column: number) {
  await card(page, name).hover()
  const grip = await boxOf(page.getByLabel(`Drag to move ${name} widget`))
  const corner = await boxOf(card(page, name))
  const cell = await boxOf(
    page.getByLabel(`Grid position row ${row} column ${column}`, { exact: true }),
  )
  await page.mouse.move(grip.x + 5, grip.y + 5)
  await page.mouse.down()
  const to = { x: cell.x - corner.x + grip.x + 15, y: cell.y - corner.y + grip.y + 15 }
  await page.mouse.move(to.x, to.y, { steps: 3 })
}

async function boxOf(place: Locator) {
  const box = await place.boundingBox()
  assert.ok(box)
  return box
}

test('the first Home lists what there is before all has been read, and begins a block', async (t) => {
  const { page } = await openHome(t, seedStarterHomeWidgets(true))
  const reading = await holdAnswers(page, 'GET', '/blocks?news=')
  await page.reload()
  await reading.asked
  await card(page, 'Favorites').getByText('No favorites yet').waitFor()
  await card(page, 'Recent').getByRole('button', { name: 'Letter Dynamic Prompt' }).click()
  reading.end('answer')
  await page.getByRole('heading', { name: 'Letter', level: 2 }).waitFor()
  await page.getByRole('button', { name: 'Home', exact: true }).click()
  await page.getByRole('button', { name: 'New Block' }).click()
  await reaches(page, 'Name')
})

test('a team’s item says whose it is wherever one’s own may have the same name', async (t) => {
  const { page, backEnd } = await openHome(t, [widget('recent', 0, 0)])
  const { request } = backEnd
  const { body: team } = await request<{ id: string }>('renderer', 'POST', '/libraries', {
    name: 'Sales',
  })
  const tone = { name: 'Tone', type: 'Role', content: 'Loud', tags: [] }
  await request('renderer', 'POST', `/blocks?libraryId=${team.id}`, tone)
  const { body: folder } = await request<{ id: string }>('renderer', 'POST', '/folders', {
    ...{ name: 'Bakery', parentId: null },
  })
  await request('renderer', 'POST', '/blocks', { ...tone, folderId: folder.id })
  await page.reload()
  const mark = page.getByRole('img', { name: 'In the Sales library' })
  await card(page, 'Recent').getByRole('button', { name: 'Tone' }).filter({ has: mark }).waitFor()

  await page.getByRole('combobox', { name: 'Search' }).fill('tone')
  const hits = page.getByRole('option', { name: 'Tone' })
  await hits.filter({ hasText: 'Sales' }).waitFor()
  await hits.filter({ hasText: 'Bakery · Found in name' }).waitFor()
  assert.equal(await hits.count(), 3)

  await page.getByRole('button', { name: 'Build', exact: true }).click()
  await page.getByRole('group', { name: 'Tone' }).filter({ has: mark }).waitFor()

  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  for (const place of ['Sales', 'Bakery']) await hits.filter({ hasText: place }).waitFor()
})

test('kinds stand beside all names of a list or none', async (t) => {
  const { page, backEnd } = await openHome(t, [widget('recent', 0, 0)])
  const rows = card(page, 'Recent').getByRole('button', { name: /(Block|Prompt)$/ })
  const shown = () =>
    rows
      .getByText(/^(Block|Dynamic Prompt)$/)
      .evaluateAll((kinds) => kinds.map((kind) => kind.getBoundingClientRect().width > 1))
  await rows.nth(3).waitFor()
  assert.deepEqual(await shown(), [true, true, true, true])
  const long = { name: 'Answer to a long complaint', type: 'Role', content: 'Sorry', tags: [] }
  await backEnd.request('mcp', 'POST', '/blocks', long)
  await rows.nth(4).waitFor()
  assert.deepEqual(await shown(), [false, false, false, false, false])
})

test('Enter and the arrows go by what is typed, also before a long library is looked through', async (t) => {
  const { page } = await openHome(t, [])
  const search = page.getByRole('combobox', { name: 'Search' })
  await search.fill('tone')
  await page.getByRole('option', { name: 'Tone' }).waitFor()
  await page.evaluate(rest)
  await search.fill('role')
  await page.getByText('Searching…').waitFor()
  await search.press('ArrowDown')
  await search.press('Enter')
  await page.getByRole('heading', { name: 'Format', level: 2 }).waitFor()
})

/** In the page: each slice of long work ends with its first step, and no other one follows. */
function rest() {
  let time = performance.now()
  performance.now = () => {
    time += 1000
    return time
  }
  const { setTimeout } = window
  const wait = (run: TimerHandler, ms?: number) => (ms === undefined ? 0 : setTimeout(run, ms))
  window.setTimeout = wait as typeof window.setTimeout
}

test('a widget lands where its corner is; others make room, or it goes back', async (t) => {
  const { page, places } = await openHome(
    t,
    [
      widget('aiActivity', 0, 0),
      widget('stats', 0, 2),
      widget('recent', 0, 3),
      widget('sankey', 1, 0, { sankeyWidth: 4 }),
    ],
    { homeGridColumns: 4, homeGridRows: 2 },
  )
  const saves: string[] = []
  page.on('request', (request) => saves.push(request.method()))
  await dragTo(page, 'Stats', 2, 1)
  await page.getByText('No room to move this here').waitFor()
  await page.mouse.up()
  await dragTo(page, 'Stats', 1, 4)
  await page.keyboard.press('Escape')
  await page.mouse.up()
  assert.ok(!saves.includes('PATCH'))

  // It is wider than the cell that it comes from, and covers the next one whole.
  await dragTo(page, 'AI assist activity', 1, 2)
  const isSaved = (answer: Response) => answer.request().method() === 'PATCH'
  await Promise.all([page.waitForResponse(isSaved), page.mouse.up()])
  assert.deepEqual(await places(), ['aiActivity 0,1', 'stats 0,0', 'recent 0,3', 'sankey 1,0'])
})

test('changes wait for each other: none is lost, and no control is out of use', async (t) => {
  const { page, stored } = await openHome(t, [
    widget('favorites', 0, 0),
    widget('recent', 0, 1),
    widget('sankey', 1, 0),
  ])
  const { asked, end } = await holdAnswers(page, 'PATCH', '/settings')
  const more = page.getByRole('button', { name: 'Increase top blocks' })
  await more.click()
  await asked
  await more.click()
  await page.getByRole('button', { name: 'Remove Recent widget' }).click()
  await page.getByRole('button', { name: 'Configure Favorites widget' }).click()
  await page.getByRole('switch', { name: 'Documents' }).click()
  await page.getByRole('switch', { name: 'Show kind' }).dblclick()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Add widget' }).click()
  await page.getByRole('menuitem', { name: 'Add Stats widget' }).click()
  end('answer')

  await card(page, 'Stats').waitFor()
  const { homeWidgets } = await stored()
  assert.deepEqual(placesOf(homeWidgets), ['favorites 0,0', 'sankey 1,0', 'stats 0,1'])
  const [favorites, chart] = homeWidgets
  assert.equal(chart?.config.limit, 7)
  assert.deepEqual(
    [favorites?.config.showType, favorites?.config.kindFilter.markdown],
    [true, false],
  )
})

test('what a hidden widget covers is taken, and a full Home says so', async (t) => {
  const { page } = await openHome(
    t,
    [widget('sankey', 0, 0, { sankeyWidth: 2 }), widget('versionHistory', 1, 0)],
    {
      homeGridColumns: 2,
      homeGridRows: 2,
      features: { ...DEFAULT_SETTINGS.features, versionHistory: false },
    },
  )
  await card(page, 'Blocks → Prompts').waitFor()
  assert.equal(await card(page, 'Version History').count(), 0)
  await page.getByRole('button', { name: 'Add widget' }).click()
  await page.getByText('Some widgets need more free space.').waitFor()
  await page.getByRole('menuitem', { name: 'Add Recent widget' }).click()
  await card(page, 'Recent').waitFor()

  await page.getByRole('button', { name: 'Configure Blocks → Prompts widget' }).click()
  await page.getByRole('button', { name: 'Increase height' }).click()
  await page.getByRole('alert').getByText('Not enough room on Home for this size.').waitFor()
  assert.equal(await page.getByRole('spinbutton', { name: 'Height (rows)' }).inputValue(), '1')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'Add widget' }).click()
  await page.getByText('Home is full.').waitFor()
  await page.getByRole('menuitem', { name: 'Open Settings → Features' }).click()
  await page.getByRole('heading', { name: 'Features' }).waitFor()
})

test('the chart narrows to what is searched, fades around a click and opens by a double click', async (t) => {
  const { page } = await openHome(t, [widget('sankey', 0, 0)])
  const chart = page.getByRole('group', { name: 'Blocks to Prompts flow chart' })
  const bars = chart.getByRole('button')
  const search = page.getByRole('combobox', { name: 'Search by name' })
  await search.fill('ro')
  await page.getByRole('option', { name: 'Role' }).waitFor()
  await search.press('Enter')
  await chart.getByRole('button', { name: 'Tone, block' }).waitFor({ state: 'detached' })
  assert.equal(await bars.count(), 2)
  await page.keyboard.type('ton')
  await page.getByRole('option', { name: 'Tone' }).waitFor()
  await search.press('Escape')
  await chart.getByRole('button', { name: 'Tone, block' }).click()
  await page.getByText('Focused on Tone').waitFor()
  await page.getByRole('button', { name: 'Clear focus' }).click()

  // By keyboard, the bars are one stop.
  await page.getByRole('spinbutton', { name: 'Top blocks' }).focus()
  await goTo(page, 'Tone, block')
  await page.keyboard.press('ArrowRight')
  await reaches(page, 'Letter, prompt')
  await chart.getByRole('button', { name: 'Letter, prompt' }).dblclick()
  await page.getByRole('heading', { name: 'Letter', level: 2 }).waitFor()
})

test('tiles are chosen and moved by keyboard, and go with their widget', async (t) => {
  const { page, stored } = await openHome(t, [widget('quickLaunch', 0, 0)])
  await page.getByRole('button', { name: 'Customize Quick Launch widget' }).press('Enter')
  await page.getByRole('checkbox', { name: 'Show New Chat' }).press('Space')
  await page.getByText('Showing 3 of 3 tiles.').waitFor()
  const up = page.getByRole('button', { name: 'Move New Static Prompt up' })
  await up.press('Enter')
  await page.keyboard.press('Enter')
  // It is the first now: the keyboard stays, and one press more changes nothing.
  await page.getByRole('button', { name: 'Move New Static Prompt up', disabled: true }).waitFor()
  await up.and(page.locator(':focus:enabled')).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await reaches(page, 'Customize Quick Launch widget')
  const tiles = card(page, 'Quick Launch').locator('button[title^=New]')
  assert.deepEqual(await tiles.allTextContents(), [
    'New Static Prompt',
    'New Block',
    'New Dynamic Prompt',
  ])

  await page.getByRole('button', { name: 'Remove Quick Launch widget' }).press('Enter')
  await card(page, 'Quick Launch').waitFor({ state: 'detached' })
  const { homeWidgets, quickLaunchLayouts } = await stored()
  assert.deepEqual([homeWidgets, quickLaunchLayouts], [[], {}])
})
