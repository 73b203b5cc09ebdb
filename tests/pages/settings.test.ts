import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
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
  await page.keyboard.type(words)
  await page.keyboard.press('Enter')
}

/** The setting that the keyboard is on. */
const focusedSetting = () =>
  document.activeElement?.closest<HTMLElement>('[data-setting]')?.dataset.setting

test('every setting is found by its name, and its control has the keyboard', async (t) => {
  const { page } = await openSettings(t)
  for (const { id, label } of SETTINGS) {
    await find(page, label)
    const controls = page.locator(`[data-setting="${id}"]`).locator(':focus')
    await controls.first().waitFor({ state: 'attached' }).catch(async () => {
      assert.fail(`"${label}" leads to ${await page.evaluate(focusedSetting)}, not to ${id}`)
    })
  }
})
