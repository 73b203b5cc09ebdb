import type { CDPSession, Page } from 'playwright-core'
import { API_BASE_PATH } from '../src/shared/apiAddress.ts'
import type { Prompt } from '../src/shared/items.ts'
import { openApp } from '../tests/support/app.ts'

const TIMES = 7
const BLOCKS = 100
const KEYS = 40
const TEXT =
  'Write for the reader, in plain words and without any praise.\n\n- **One** thing\n- {{more}}\n\n'

/** A prompt of 100 blocks of its own: to open it, and to write another block beside them. */
export async function benchBuilding(): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const { page, backEnd } = await openApp({ after: (end) => ends.push(end) })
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
  const open = async () => {
    await button('Prompts').click()
    return button('Long prompt').evaluate(openPrompt)
  }
  await page.reload()
  const opening = await median(open)
  const reading = await median(() => page.evaluate(read, address))
  console.log(
    `open a prompt of ${BLOCKS} blocks, until they show: ${opening.toFixed(0)} ms; ` +
      `only reading them: ${reading.toFixed(0)} ms`,
  )

  await button('Embedded Block').click()
  await page.locator('.text-editor').click()
  const beside = await scriptPerKey(page)
  console.log(`a key in a new block beside them: ${beside.toFixed(1)} ms of script`)
  for (const end of ends) await end()
}

async function median(measureOnce: () => Promise<number>): Promise<number> {
  await measureOnce() // warm up
  const times: number[] = []
  while (times.length < TIMES) times.push(await measureOnce())
  return times.sort((a, b) => a - b)[TIMES >> 1]!
}

/** In the page, as the next one. */
async function openPrompt(row: Element): Promise<number> {
  const start = performance.now()
  row.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  const isShown = () => document.querySelector('[data-canvas-entry]')
  while (!isShown()) await new Promise(requestAnimationFrame)
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  return performance.now() - start
}

async function read(address: string): Promise<number> {
  const start = performance.now()
  const headers = { Authorization: `Bearer ${window.brindleWick?.rendererToken}` }
  await (await fetch(address, { headers })).json()
  return performance.now() - start
}

/** Processor time, so that other work on this computer doesn't count. */
async function scriptPerKey(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  let before = 0
  for (const round of ['warm up', 'measure']) {
    if (round === 'measure') before = await scriptTime(session)
    for (let key = 0; key < KEYS; key++) await page.keyboard.press('a', { delay: 50 })
  }
  return (((await scriptTime(session)) - before) * 1000) / KEYS
}

async function scriptTime(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'ScriptDuration')!.value
}
