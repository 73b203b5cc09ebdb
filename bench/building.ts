/*
 * Times a long prompt in the running app. The prompt is made through the back end from code, and
 * the ids in the answer give the address for the bare read of the same blocks. Opening it goes
 * through `report`; typing is measured apart, by the script time that the browser has added up.
 * `openPrompt` and `read` are sent into the page as source, so they can use nothing from this
 * module but their argument.
 */
import type { CDPSession, Page } from 'playwright-core'
import { API_BASE_PATH } from '../src/shared/apiAddress.ts'
import type { Prompt } from '../src/shared/items.ts'
import { openApp } from '../tests/support/app.ts'
import { reportBy, workOfPages } from './report.ts'

const BLOCKS = 100
const KEYS = 40
const TEXT =
  'Write for the reader, in plain words and without any praise.\n\n- **One** thing\n- {{more}}\n\n'

/** A prompt of 100 blocks of its own: to open it, and to write another block beside them. */
export async function benchBuilding(): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const { page, backEnd } = await openApp({ after: (end) => ends.push(end) })
  const report = reportBy(await workOfPages(page))
  const blocks = Array.from({ length: BLOCKS }, (_, index) => ({
    name: `Block ${index}`,
    type: 'Role',
    content: TEXT.repeat(12),
    includeName: true,
  }))
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const input = { name: 'Long prompt', description: '', tags: [], saveMode: 'dynamic', code }
  const { body } = await backEnd.request<Prompt>('renderer', 'POST', '/prompts/from-code', input)
  const query = body.blockRefs!.map(({ blockId }) => `ids=${blockId}`).join('&')
  const address = `http://127.0.0.1:${backEnd.port}${API_BASE_PATH}/blocks?${query}`

  const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
  // The prompt was made without the page, which now loads its lists anew.
  await page.reload()
  await report(
    `go to the prompts and open one of ${BLOCKS} blocks`,
    async () => {
      // Also leaves the prompt that the run before has opened.
      await button('Prompts').click()
      await button('Long prompt').evaluate(openPrompt)
    },
    () => page.evaluate(read, address),
    'only reading its blocks',
  )

  await button('Embedded Block').click()
  await page.locator('.text-editor').click()
  const beside = await scriptPerKey(page)
  console.log(`a key in a new block beside them: ${beside.toFixed(1)} ms of script`)
  for (const end of ends) await end()
}

/** In the page, as the next one. */
async function openPrompt(row: Element) {
  row.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  const isShown = () => document.querySelector('[data-canvas-entry]')
  while (!isShown()) await new Promise(requestAnimationFrame)
  // A frame callback runs before its frame is painted, the timeout set in it afterwards, so the
  // drawing counts too.
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
}

async function read(address: string) {
  const headers = { Authorization: `Bearer ${window.brindleWick?.rendererToken}` }
  await (await fetch(address, { headers })).json()
}

/** Processor time, so that other work on this computer doesn't count. */
async function scriptPerKey(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  let before = 0
  for (const round of ['warm up', 'measure']) {
    // Read after the first 40 keys, so that the cost of a cold start stays out of the difference.
    if (round === 'measure') before = await scriptTime(session)
    // The delay lies between key down and key up and keeps the presses from piling up.
    for (let key = 0; key < KEYS; key++) await page.keyboard.press('a', { delay: 50 })
  }
  // The browser counts in seconds since the session began measuring: from 1.5 to 1.7 are 200 ms,
  // so 5 ms for each of 40 keys.
  return (((await scriptTime(session)) - before) * 1000) / KEYS
}

async function scriptTime(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'ScriptDuration')!.value
}
