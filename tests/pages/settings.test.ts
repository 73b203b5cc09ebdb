import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { defaultWidgetConfig } from '../../src/shared/home/widgets.ts'
import type { Profile } from '../../src/shared/items.ts'
import type { AppConfig, AppSettings } from '../../src/shared/settings/defaults.ts'
import { SETTINGS } from '../../src/ui/foundation/settings/settingsIndex.ts'
import { type AppOptions, openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { goTo, reaches } from '../support/keyboard.ts'

async function openSettings(t: Parameters<typeof openApp>[0], options?: AppOptions) {
  const app = await openApp(t, options)
  const { page, backEnd } = app
  // Of this part of the bridge only the presence matters here.
  await page.evaluate(() => Object.assign(window.brindleWick!, { diagnostics: {} }))
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('heading', { name: 'General' }).waitFor()
  return { ...app, stored: () => readStored(backEnd) }
}

async function readStored({ request }: BackEnd): Promise<AppSettings & AppConfig> {
  const settings = await request<AppSettings>('renderer', 'GET', '/settings')
  const config = await request<AppConfig>('renderer', 'GET', '/config')
  return { ...settings.body, ...config.body }
}

/** Searches and opens the first setting that is found. */
async function find(page: Page, words: string) {
  await page.getByLabel('Search settings').focus()
  await page.keyboard.insertText(words)
  await page.keyboard.press('Enter')
}

/** They need a local model, and a recovery kit. */
const NOT_THERE_YET: readonly string[] = ['ai-local-model-memory', 'kit-stolen']

test('every setting is found by its name, and its control has the keyboard', async (t) => {
  const { page } = await openSettings(t)
  for (const { id, label } of SETTINGS) {
    if (NOT_THERE_YET.includes(id)) continue
    await find(page, label)
    const row = page.locator(`[data-setting="${id}"]:focus-within`)
    await row.waitFor().catch(() => assert.fail(`"${label}" doesn't lead to ${id}`))
  }
})

test('a theme is found, chosen and kept by keyboard alone; another computer’s shows at once', async (t) => {
  const { page, backEnd, tell, stored } = await openSettings(t)
  const isDark = (dark: boolean) =>
    page.waitForFunction((dark) => document.documentElement.matches('.dark') === dark, dark)
  await page.keyboard.press('Control+f')
  await page.keyboard.type('night')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await reaches(page, 'Follow system')
  await page.keyboard.press('ArrowLeft')
  await isDark(true)
  assert.equal((await stored()).theme, 'dark')
  await page.reload()
  await isDark(true)

  await page.keyboard.press('Control+7')
  await goTo(page, 'General')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await reaches(page, 'Blocks & prompts')
  await backEnd.request('renderer', 'PATCH', '/settings', { theme: 'light', recentDays: 7 })
  await backEnd.request('renderer', 'PATCH', '/config', { blockTypes: ['Persona'] })
  await tell.settingsSynced()
  await isDark(false)
  await page.getByText('Persona').waitFor()
  assert.equal(await page.getByLabel('Days in Recent').inputValue(), '7')
})

test('quick changes all last, whatever the answers take', async (t) => {
  const { page, stored } = await openSettings(t)
  await page.getByRole('button', { name: 'Features' }).click()
  const held = await holdAnswers(page, 'PATCH', '/settings')
  const [tags, comments] = ['Tags', 'Comments'].map((name) =>
    page.getByRole('switch', { name, exact: true }),
  )
  await tags.click()
  await comments.click()
  await page.getByLabel('Columns').fill('4')
  await page.getByLabel('Rows', { exact: true }).fill('6')
  held.end('answer')
  await page.getByText('Custom').waitFor()
  await page.waitForFunction(() => document.querySelectorAll('[aria-checked=false]').length > 2)
  await page.getByRole('switch', { name: 'Expand comments' }).waitFor({ state: 'detached' })
  await page.getByLabel('Rows', { exact: true }).press('Enter')
  while ((await stored()).homeGridRows !== 6) await page.waitForTimeout(50)
  const { features, homeGridColumns, homeGridRows } = await stored()
  assert.deepEqual([features.tags, features.comments], [false, false])
  assert.deepEqual([homeGridColumns, homeGridRows], [4, 6])

  // What a switched-off feature brings is asked for at its switch.
  await page.getByRole('switch', { name: 'Home dashboard' }).click()
  await page.getByRole('switch', { name: 'Home dashboard', checked: false }).waitFor()
  await find(page, 'home grid size')
  const note = page.getByText('Turn on Home dashboard to use this.')
  await note.waitFor()
  await page.keyboard.press('Space')
  await note.waitFor({ state: 'detached' })
})

test('what is changed back before the answer stays so', async (t) => {
  const { page, backEnd, stored } = await openSettings(t)
  const { keyboard } = page
  await find(page, 'hashtags')
  const settings = await holdAnswers(page, 'PATCH', '/settings')
  await keyboard.press('Control+a')
  await keyboard.type('***')
  await page.getByRole('button', { name: 'Reset the header marker' }).click()
  const last = page.getByRole('switch', { name: 'Include the step number' })
  await last.click()
  settings.end('answer')
  await last.and(page.getByRole('switch', { checked: true })).waitFor()
  assert.equal((await stored()).blockHeaderMarker, '###')

  await find(page, 'display name')
  const profile = await holdAnswers(page, 'PATCH', '/profile')
  const cleared = page.waitForResponse((it) => it.request().postData() === '{"displayName":""}')
  await keyboard.type('Mara')
  await keyboard.press('Enter')
  await profile.asked
  await page.getByLabel('Your name').fill('')
  await keyboard.press('Enter')
  profile.end('answer')
  await cleared
  const { body } = await backEnd.request<Profile>('renderer', 'GET', '/profile')
  assert.equal(body.isDefault, true)
})

test('Home gets no smaller than its widgets allow', async (t) => {
  const { page, stored } = await openSettings(t, {
    async prepare({ request }) {
      const homeWidgets = Array.from({ length: 7 }, (_, n) => ({
        ...{ id: String(n), type: 'stats', config: defaultWidgetConfig('stats') },
        gridPos: { row: Math.floor(n / 3), col: n % 3 },
      }))
      await request('renderer', 'PATCH', '/settings', { homeWidgets })
    },
  })
  await find(page, 'no room')
  const columns = page.getByLabel('Columns')
  await columns.fill('2')
  await page.waitForFunction(() => document.activeElement?.matches('input'))
  const rows = page.getByLabel('Rows', { exact: true })
  await rows.fill('3')
  await page.getByRole('alert').getByText('remove this widget from Home first: Stats.').waitFor()
  assert.equal(await rows.inputValue(), '4')
  const { homeGridColumns, homeGridRows, homeWidgets } = await stored()
  assert.deepEqual([homeGridColumns, homeGridRows], [2, 4])
  assert.ok(homeWidgets.every(({ gridPos }) => gridPos.col < 2))
})

test('a shortcut is recorded, refused where it is taken, and works at once', async (t) => {
  const { page, stored } = await openSettings(t)
  const { keyboard } = page
  await page.getByRole('button', { name: 'Customize…' }).click()
  const dialog = page.getByRole('dialog')
  const recorder = (name: string) => dialog.getByRole('button', { name }).first()

  await recorder('Go to Blocks').focus()
  for (const _ of 'held') await keyboard.down('Enter')
  await keyboard.up('Enter')
  await keyboard.press('Control+2')
  await page.getByText('"Ctrl+2" is already used by Go to Canvas.').waitFor()
  await recorder('Go to Blocks').click()
  await keyboard.press('Escape')
  await recorder('Go to Blocks Ctrl+1').click()
  await keyboard.press('Shift+F2')
  await recorder('Go to Blocks Shift+F2').waitFor()
  // It works while text is typed: no letter may be it alone.
  await recorder('Save').click()
  for (const key of ['s', 'Shift+S', 'Enter', 'F6']) await keyboard.press(key)
  await recorder('Save F6').waitFor()
  assert.deepEqual((await stored()).customShortcuts, { goBlocks: 'Shift+F2', save: 'F6' })

  await dialog.getByRole('button', { name: 'Reset Save to default' }).click()
  await recorder('Save Ctrl+S').waitFor()
  await reaches(page, 'Ctrl+S')
  // Who moves on by keyboard records nothing.
  await keyboard.press('Space')
  await keyboard.press('Tab')
  await recorder('Save Ctrl+S').waitFor()
  await keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await keyboard.press('Shift+F2')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
})

test('markers, types and categories that would do harm are refused', async (t) => {
  const { page, stored } = await openSettings(t)
  const { keyboard } = page
  await find(page, 'hashtags')
  await keyboard.press('Control+a')
  await keyboard.type('1.')
  await page.getByText('This marker would turn the header line into a list').waitFor()
  await page.getByText('Still using: ### ROLE: Support agent ###').waitFor()
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.getByText('Example: ### ROLE').waitFor()
  await keyboard.type(' === ')
  await keyboard.press('Control+a')
  await keyboard.type(' === ')
  await keyboard.press('Enter')
  await page.getByText('Example: === ROLE').waitFor()

  await find(page, 'prompt categories')
  for (const name of [' skill ', 'Draft', 'Draft', 'User Prompt', 'Letter']) {
    await keyboard.press('Enter')
    await keyboard.type(name)
    await keyboard.press('Enter')
    if (name === ' skill ') await page.getByText('Skill is a kind, not a category.').waitFor()
  }
  await keyboard.press('Enter')
  await keyboard.type('Never')
  await keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove Draft' }).click()
  await page.getByText('Draft').waitFor({ state: 'detached' })
  const { blockHeaderMarker, promptTypes } = await stored()
  assert.equal(blockHeaderMarker, '===')
  assert.deepEqual(promptTypes, ['User Prompt', 'System Prompt', 'Letter'])
})

test('a name is saved, and left out again for the default', async (t) => {
  const { page } = await openSettings(t)
  await find(page, 'display name')
  const name = page.getByLabel('Your name')
  assert.equal(await name.inputValue(), '')
  const next = page.getByLabel('This computer’s name')
  const place = await next.boundingBox()
  await page.keyboard.type('Mara')
  assert.deepEqual(await next.boundingBox(), place)
  await page.keyboard.press('Enter')
  await page.getByText('Saved.').waitFor()
  assert.deepEqual(await next.boundingBox(), place)
  await page.getByText('this computer shows as “Mara’s computer”').waitFor()
  await name.fill('')
  await name.blur()
  await page.getByText(/^Until you set it, teammates see “.+”\. Saved\.$/).waitFor()

  // A key that leads elsewhere leaves the field as a click does.
  await name.fill('Ines')
  await page.keyboard.press('F1')
  await page.getByRole('heading', { name: 'Help', level: 1 }).first().waitFor()
  const sidebar = page.getByRole('navigation', { name: 'Brindlewick' })
  await sidebar.getByRole('button', { name: 'Settings' }).click()
  await find(page, 'display name')
  await name.and(page.locator('[value=Ines]')).waitFor()
})
