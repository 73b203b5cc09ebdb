import { type App, openApp } from '../tests/support/app.ts'
import { reportBy, workOfPages } from './report.ts'

const LINES =
  'Ask for the height and the {{inseam}}, in centimetres.\n\n- Never guess **them**.\n\n'
const KEYS = 10

/** What a key costs in a form, beside the same key in a text area of nobody's. */
export async function benchTyping(): Promise<void> {
  const ends: (() => Promise<void>)[] = []
  const app = await openApp({ after: (end) => ends.push(end) })
  const report = reportBy(await workOfPages(app.page))
  const text = LINES.repeat(1_000_000 / LINES.length)
  await openSkill(app, text)
  const type = (selector: string) => () => app.page.evaluate(typeIn, { selector, keys: KEYS })
  await app.page.evaluate((text) => {
    const area = document.createElement('textarea')
    area.id = 'bare'
    area.value = text
    document.body.append(area)
  }, text)
  await report(
    `${KEYS} keys in a Skill of 1 MB`,
    type('[aria-label="Instructions"]'),
    type('#bare'),
    'in a bare text area',
  )
  for (const end of ends) await end()
}

async function openSkill({ page, backEnd }: App, staticText: string) {
  await backEnd.request('renderer', 'POST', '/prompts', {
    ...{ name: 'Fitting', description: 'Fits.', kind: 'skill', tags: [] },
    ...{ saveMode: 'static', staticText },
  })
  await page.reload()
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  await page.getByRole('button', { name: 'Fitting', exact: true }).dblclick()
  await page.getByRole('textbox', { name: 'Instructions' }).waitFor()
}

/** In the page. */
function typeIn({ selector, keys }: { selector: string; keys: number }) {
  document.querySelector<HTMLTextAreaElement>(selector)!.focus()
  for (let key = 0; key < keys; key += 1) document.execCommand('insertText', false, 'x')
}
