import { setTimeout as wait } from 'node:timers/promises'
import { openApp } from '../tests/support/app.ts'
import { reportBy, workOfPages } from './report.ts'

/** After this long without a request, none is to come. */
const QUIET_MS = 1000

/** The interface in a page of its own, with a back end that answers. */
export async function benchInterface(): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const { page } = await openApp({ after: (end) => ends.push(end) })
  const report = reportBy(await workOfPages(page))
  const address = page.url()
  async function open(address: string) {
    await page.goto(address)
    await page.getByRole('heading', { name: 'Home', level: 1 }).waitFor()
  }
  await report(
    'open the interface until Home is there',
    () => open(address),
    () => open('data:text/html,<h1>Home</h1>'),
    'a page that holds only its heading',
  )

  await open(address)
  await wait(QUIET_MS)
  const addresses: string[] = []
  page.on('request', (request) => {
    if (request.method() === 'GET') addresses.push(request.url())
  })
  await page.evaluate(refresh, 1)
  await wait(QUIET_MS)
  page.removeAllListeners('request')
  await report(
    'refresh every list with nothing new',
    () => page.evaluate(refresh, addresses.length),
    () => page.evaluate(read, addresses),
    'only reading the same answers',
  )
  for (const end of ends) await end()
}

/** In the page: does what coming back to the window does, until so many answers are there. */
function refresh(answers: number): Promise<void> {
  return new Promise((done) => {
    let missing = answers
    const observer = new PerformanceObserver((list) => {
      missing -= list.getEntries().length
      if (missing > 0) return
      observer.disconnect()
      done()
    })
    observer.observe({ type: 'resource' })
    window.dispatchEvent(new Event('focus'))
  })
}

async function read(addresses: string[]) {
  const headers = { Authorization: `Bearer ${window.brindleWick?.rendererToken}` }
  await Promise.all(addresses.map(async (address) => (await fetch(address, { headers })).json()))
}
