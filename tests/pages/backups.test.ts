import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Route } from 'playwright-core'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { startBackEnd } from '../support/backEnd.ts'
import { bringKit, saveKit } from '../support/kit.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

test('a backup brings everything back, also to a computer that has only folder and kit', async (t) => {
  const place = mkdtempSync(join(tmpdir(), 'brindlewick-place-'))
  t.after(() => rmSync(place, { recursive: true, force: true }))
  const app = await openApp(t, {
    async prepare({ request }) {
      const block = { type: 'Role', name: 'Editor', content: 'You edit texts.' }
      await request('renderer', 'POST', '/blocks', block)
      // Whoever closes the dialog of App Lock has keys, and no kit.
      await request('renderer', 'POST', '/app-lock/kit')
    },
  })
  const { page, dialogs } = app
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'Backup & data' }).click()
  await page.getByRole('button', { name: 'Choose folder…' }).click()
  dialogs.folders.push(place)
  await page.getByRole('button', { name: 'Choose where…' }).click()
  await page.getByRole('button', { name: 'Turn on backups' }).click()
  // One that was due anyway is still being written.
  const isRunning = { error: { code: 'BACKUP_RUNNING', message: 'A backup is being written.' } }
  const refuse = (route: Route) => route.fulfill({ status: 409, json: isRunning })
  await page.route('**/backup/now', refuse, { times: 1 })
  const kit = await saveKit(app)
  await page.getByText('Your first backup is saved.').waitFor()
  await page.getByRole('button', { name: 'Close' }).first().click()
  await page.getByText(/^Last backup: /).waitFor()

  const other = await openApp(t)
  await other.page.getByRole('button', { name: 'Settings', exact: true }).click()
  await other.page.getByRole('button', { name: 'Backup & data' }).click()
  await other.page.getByRole('button', { name: 'Restore from backup…' }).click()
  // The place where they were set up.
  other.dialogs.folders.push(place)
  await other.page.getByRole('button', { name: 'Choose folder…' }).last().click()
  // A scheduled one may lie there too.
  await other.page
    .getByRole('button', { name: /Needs your recovery kit/ })
    .first()
    .click()
  await bringKit(other, kit)
  await other.page.keyboard.press('Enter')
  await other.page.getByText('1 block, 0 prompts').waitFor()
  await other.page.getByRole('button', { name: 'Restore personal library…' }).click()
  await other.page.getByText(/deletes your chats and web history on this computer/).waitFor()
  await other.page.getByRole('button', { name: 'Replace my personal library' }).click()
  await other.page.getByText('Your personal library is back: 1 block and 0 prompts.').waitFor()
  const { body } = await other.backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(
    body.map(({ name }) => name),
    ['Editor'],
  )
})

test('a library that has gone comes back from a backup, with the keys that were left', async (t) => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  const { request, stop } = await startBackEnd({ dataFolder })
  await request('renderer', 'POST', '/blocks', { type: 'Role', name: 'Editor', content: 'x' })
  const folder = join(dataFolder, 'backups')
  mkdirSync(folder)
  await request('renderer', 'PATCH', '/backup', { folder })
  const { body } = await request<{ fileName: string }>('renderer', 'POST', '/backup/now')
  await stop()
  rmSync(join(dataFolder, 'brindlewick.db'))

  const { page, backEnd } = await openApp(t, { dataFolder, isFirstRun: true })
  t.after(() => rmSync(dataFolder, { recursive: true })) // once the application has ended
  await page.getByText(/brindlewick\.db is missing/).waitFor()
  await page.getByRole('button', { name: 'Begin a new library' }).click()
  await page.getByRole('dialog').waitFor()
  const wanted = { folder, fileName: body.fileName, libraryId: 'local' }
  const restored = await backEnd.request('renderer', 'POST', '/backup/restore', wanted)
  assert.equal(restored.status, 200)
})

test('App Lock goes on only with a kit that is kept, and the kit opens it again', async (t) => {
  const app = await openApp(t)
  const { page } = app
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('Settings')
  await press('Privacy & security')
  await press('Enable App Lock')
  await page.getByLabel('New password').fill('abcd')
  await page.getByLabel('Type it again').fill('abce')
  await press('Enable')
  await page.getByText('Passwords do not match.').waitFor()
  await page.getByLabel('Type it again').fill('abcd')
  await press('Enable')
  const kit = await saveKit(app)
  await page.getByText('Password set').waitFor()
  const warning = page.getByText('There is no recovery kit for this password')
  assert.equal(await warning.count(), 0)

  await press('Lock now')
  await press('Forgot password?')
  // A window with little height is scrolled to either end of it.
  await page.setViewportSize({ width: 640, height: 360 })
  const heading = await page.getByRole('heading', { name: 'Unlock with your' }).boundingBox()
  assert.ok(heading!.y >= 0, `${heading!.y} px`)
  await bringKit(app, kit)
  await page.getByLabel('New password').fill('wxyz')
  await page.getByLabel('Type it again').fill('wxyz')
  await press('Unlock')
  await press('Lock now')
  await page.getByLabel('App Lock password').fill('wxyz')
  await press('Unlock')
  // Not on "Lock now", where another Enter would lock it again.
  await page.locator('main:focus').waitFor({ state: 'attached' })

  // As with a password from before there were kits.
  const noKeys = { exists: false, needsKitConfirmation: false, firstNeed: null }
  await page.route('**/identity', (route) => route.fulfill({ json: noKeys }))
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await warning.waitFor()
  await press('Disable')
  await page.getByLabel('Current password').fill('wxyz')
  await showsBriefly(page, 'App Lock disabled.', () => press('Disable'))
})
