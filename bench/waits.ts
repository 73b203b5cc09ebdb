import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'
import { buildInterface } from '../scripts/build.js'
import { API_BASE_PATH } from '../src/shared/apiAddress.ts'
import type { ListedBlock, ListedPrompt } from '../src/shared/items.ts'
import { type App, openApp } from '../tests/support/app.ts'
import type { BackEnd } from '../tests/support/backEnd.ts'
import { fillLibrary } from './fillLibrary.ts'

const TIMES = 7
/** After this long, nothing that an act has set off still runs. */
const QUIET_MS = 1000
const TILE = '[aria-label^="Select "]'

/** What a person waits for, and what it costs the back end, with libraries of these sizes. */
export async function benchWaits(sizes: readonly number[]) {
  await buildInterface() // or the first start would wait for it
  const table = new Map<string, string[]>()
  for (const items of sizes) {
    const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
    try {
      fillLibrary(folder, items)
      for (const [job, result] of await measure(folder)) {
        table.set(job, [...(table.get(job) ?? []), result])
      }
    } finally {
      rmSync(folder, { recursive: true })
    }
  }
  const line = (job: string, cells: readonly string[]) =>
    console.log([job.padEnd(46), ...cells.map((cell) => cell.padStart(24))].join(''))
  line(
    '',
    sizes.map((items) => `${items.toLocaleString('en')} items`),
  )
  for (const [job, results] of table) line(job, results)
}

async function measure(dataFolder: string): Promise<[string, string][]> {
  const ends: (() => Promise<void>)[] = []
  const startedAt = performance.now()
  let ready = 0
  const app = await openApp(
    { after: (end) => ends.push(end) },
    {
      dataFolder,
      async prepare() {
        ready = performance.now() - startedAt
      },
    },
  )
  try {
    return [['start, until the library is open', ms(ready)], ...(await measureApp(app))]
  } finally {
    for (const end of ends) await end()
  }
}

async function measureApp({ page, backEnd }: App): Promise<[string, string][]> {
  const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
  const results: [string, string][] = []
  const report = (job: string, result: string) => results.push([job, result])

  report('from the page’s start to the first blocks', ms(await median(() => timeFirstBlocks(page))))
  await wait(QUIET_MS)
  report('memory of the back end, of the page', await memory(page, backEnd))

  const open = async (name: string) => {
    await button('Home').click()
    return timeClick(button(name), TILE)
  }
  report('open Explorer', ms(await median(() => open('Explorer'))))
  report('open Blocks', ms(await median(() => open('Blocks'))))

  await button('Home').click()
  const search = page.getByRole('combobox', { name: 'Search' })
  const found = page.getByRole('listbox', { name: 'Search results' })
  let searches = 0
  report(
    'a search on Home, until all is found',
    await withWork(backEnd, async () => {
      const start = performance.now()
      await search.fill(`refund ${++searches}`)
      await found.and(page.locator('[aria-busy=false]')).waitFor()
      return performance.now() - start
    }),
  )
  await search.fill('')
  await open('Blocks')

  const heart = () => timeClick(button('Add to favorites'), '[aria-pressed=true]')
  const unheart = () =>
    timeClick(button('Remove from favorites'), '[aria-label="Add to favorites"]')
  report(
    'a heart, until it shows',
    await withWork(backEnd, async () => {
      const time = await heart()
      await unheart()
      return time
    }),
  )

  const { body: blocks } = await backEnd.request<ListedBlock[]>('renderer', 'GET', '/blocks')
  const shown = await page.locator(TILE).first().getAttribute('aria-label')
  const block = blocks.find(({ name }) => shown === `Select ${name}`)!
  let change = 0
  report(
    'a text changed elsewhere, on coming back',
    await withWork(backEnd, async () => {
      const content = `changed ${++change} {{variable 1}}`
      await backEnd.request('renderer', 'PATCH', `/blocks/${block.id}`, { content })
      return page.evaluate(comeBack, `changed ${change}`)
    }),
  )

  const { body: prompts } = await backEnd.request<ListedPrompt[]>('renderer', 'GET', '/prompts')
  const prompt = prompts.find(({ saveMode }) => saveMode === 'dynamic')!
  const ask = (method: string, path: string, body?: unknown) => async () => {
    const start = performance.now()
    const { status } = await backEnd.request('renderer', method, path, body)
    if (status !== 200) throw new Error(`${method} ${path}: ${status}`)
    return performance.now() - start
  }
  report('resolve a prompt', ms(await median(ask('GET', `/prompts/${prompt.id}/resolve`))))
  report('search everything', ms(await median(ask('GET', '/search?query=refund+p'))))
  const items = blocks.slice(0, 500).map(({ id }) => ({ entityType: 'block', id }))
  const move = { items, change: { type: 'move', folderId: null } }
  report('move 500 blocks', ms(await median(ask('POST', '/items/change', move))))
  report('the bell', await withWork(backEnd, ask('GET', '/notifications')))
  report('the longest wait beside others’ reads', ms(await timeBesideReads(backEnd)))
  report('the longest wait beside an import of as many', ms(await timeBesideImport(backEnd)))
  return results
}

/** Goes to the blocks as soon as there is a way. */
async function timeFirstBlocks(page: Page): Promise<number> {
  await page.reload({ waitUntil: 'commit' })
  return page.evaluate(async (tile) => {
    const buttons = () => [...document.querySelectorAll('button')]
    const find = () => buttons().find(({ textContent }) => textContent.trim() === 'Blocks')
    while (!find()) await new Promise(requestAnimationFrame)
    find()!.click()
    while (!document.querySelector(tile)) await new Promise(requestAnimationFrame)
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
    return performance.now()
  }, TILE)
}

/** Until what the click brings is drawn. */
async function timeClick(locator: Locator, shows: string): Promise<number> {
  return locator.evaluate(async (button: HTMLElement, shows) => {
    const start = performance.now()
    button.click()
    while (!document.querySelector(shows)) await new Promise(requestAnimationFrame)
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
    return performance.now() - start
  }, shows)
}

/** In the page: comes back to the window, and waits for a text to show. */
async function comeBack(text: string): Promise<number> {
  const start = performance.now()
  window.dispatchEvent(new Event('focus'))
  while (!document.body.textContent.includes(text)) await new Promise(requestAnimationFrame)
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  return performance.now() - start
}

/** While other clients read everything. */
function timeBesideReads(backEnd: BackEnd): Promise<number> {
  const paths = ['/blocks', '/variables', '/unresolved-variables', '/search?query=a']
  return longestWait(backEnd, Promise.all(paths.map((path) => readAway(backEnd, path))))
}

/** While the library is added to itself. */
async function timeBesideImport(backEnd: BackEnd): Promise<number> {
  const { port, tokens } = backEnd
  const address = `http://127.0.0.1:${port}${API_BASE_PATH}/workspace`
  const headers = {
    Authorization: `Bearer ${tokens.renderer}`,
    'Content-Type': 'application/octet-stream',
  }
  const body = await (await fetch(`${address}/export`, { headers })).arrayBuffer()
  const imported = fetch(`${address}/import?mode=merge`, { method: 'POST', headers, body })
  const longest = await longestWait(backEnd, imported)
  if (!(await imported).ok) throw new Error('The import failed')
  return longest
}

/** How long a small request waits at most until something long is done. */
async function longestWait(backEnd: BackEnd, long: Promise<unknown>): Promise<number> {
  let isRunning = true
  const done = long.finally(() => {
    isRunning = false
  })
  let longest = 0
  while (isRunning) {
    const start = performance.now()
    await backEnd.request('renderer', 'GET', '/profile')
    longest = Math.max(longest, performance.now() - start)
  }
  await done
  return longest
}

/** Takes an answer without a look at it, which would hold up this process. */
async function readAway({ port, tokens }: BackEnd, path: string) {
  const headers = { Authorization: `Bearer ${tokens.extension}` }
  const response = await fetch(`http://127.0.0.1:${port}${API_BASE_PATH}${path}`, { headers })
  await response.body?.pipeTo(new WritableStream())
}

async function median(measureOnce: () => Promise<number>): Promise<number> {
  const times: number[] = []
  while (times.length < TIMES) times.push(await measureOnce())
  return times.sort((a, b) => a - b)[TIMES >> 1]!
}

/** With the processor time that the back end spends on each, also on what it sets off. */
async function withWork(backEnd: BackEnd, measureOnce: () => Promise<number>): Promise<string> {
  const clock = workOf(backEnd)
  const before = clock()
  const time = await median(async () => {
    const time = await measureOnce()
    clock()
    return time
  })
  await wait(QUIET_MS)
  const work = (clock() - before) / TIMES
  return `${ms(time)} (back end ${ms(work)})`
}

/** Linux alone tells it. Threads come and go: what one has worked still counts when it has ended. */
function workOf({ pid }: BackEnd): () => number {
  if (process.platform !== 'linux') return () => Number.NaN
  const times = new Map<string, number>()
  return () => {
    for (const thread of readdirSync(`/proc/${pid}/task`)) {
      const stats = readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8')
      times.set(thread, Number(stats.split(' ')[0]) / 1e6)
    }
    return times.values().reduce((sum, time) => sum + time, 0)
  }
}

async function memory(page: Page, { pid }: BackEnd): Promise<string> {
  const ofPage = await page.evaluate(
    () => (performance as unknown as { memory: { usedJSHeapSize: number } }).memory.usedJSHeapSize,
  )
  const status = process.platform === 'linux' ? readFileSync(`/proc/${pid}/status`, 'utf8') : ''
  const ofBackEnd = Number(/VmRSS:\s+(\d+) kB/.exec(status)?.[1]) * 1024
  return [ofBackEnd, ofPage].map((bytes) => `${(bytes / 1e6).toFixed(0)} MB`).join(', ')
}

function ms(time: number): string {
  return `${time < 10 ? time.toFixed(1) : time.toFixed(0)} ms`
}
