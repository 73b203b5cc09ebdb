import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { ListedBlock } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'

const STARTER_PACK = new URL(
  '../../content/packs/starter/starter.brindlewick.json',
  import.meta.url,
)

async function blockNames({ request }: BackEnd): Promise<string[]> {
  const { body } = await request<ListedBlock[]>('renderer', 'GET', '/blocks')
  return body.map(({ name }) => name)
}

/** As the system's chooser does. */
async function chooseFile(page: Page, button: string, content: string) {
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('button', { name: button }).click(),
  ])
  await chooser.setFiles({
    name: 'file.json',
    mimeType: 'application/json',
    buffer: Buffer.from(content),
  })
}

test('a newcomer copies a first prompt by keyboard alone', async (t) => {
  const { page } = await openApp(t, {
    isFirstRun: true,
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  const { keyboard } = page
  await page.getByRole('dialog', { name: 'How would you like to start?' }).waitFor()
  await reaches(page, 'Start simple')
  await page.route('**/settings', (route) =>
    route.request().method() === 'PATCH' ? route.abort() : route.fallback(),
  )
  await keyboard.press('Enter')
  await page.getByText('That didn’t work. Try again.', { exact: true }).waitFor()
  await page.unrouteAll()
  await reaches(page, 'Start simple')
  await keyboard.press('Enter')
  await page
    .getByText('The Starter pack adds 20 blocks, 4 prompts and 16 sample variables')
    .waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await goTo(page, 'Add the starter pack', 'back')
  await keyboard.press('Enter')
  await page.getByRole('row', { name: 'Summarize a document' }).waitFor()
  // The texts are signed with a sample name, which is changed there.
  await page.getByRole('button', { name: 'Variables', exact: true }).waitFor()
  await goToSearch(page)
  await keyboard.type('summarize')
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await page.getByRole('button', { name: 'Copy to Clipboard' }).waitFor()
  await keyboard.press('Control+Shift+c')
  await page.getByRole('dialog', { name: 'Fill in your values' }).waitFor()
  await keyboard.type('The ferry leaves at nine.')
  await goTo(page, 'Copy')
  await keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  assert.match(
    await page.evaluate(() => navigator.clipboard.readText()),
    /The ferry leaves at nine\./,
  )
})

test('a pack is added, and again only what is missing', async (t) => {
  const { page, backEnd } = await openApp(t)
  await page.keyboard.press('Control+7')
  const packs = await holdAnswers(page, 'GET', '/packs')
  await page.getByLabel('Search settings').fill('Block packs')
  await page.keyboard.press('Enter')
  await page.locator('[data-setting="block-packs"]:focus').waitFor()
  packs.end('answer')
  await page.getByRole('button', { name: 'Add the Starter pack' }).waitFor()
  await page.keyboard.press('Tab')
  await reaches(page, 'Add the Starter pack')
  await page.getByRole('button', { name: 'Add the Legal pack' }).press('Enter')
  await page.getByText('Legal pack: Added 13 blocks, 4 prompts and 8 variables.').waitFor()
  await reaches(page, 'The Legal pack is added')
  await page.keyboard.press('Tab')
  await reaches(page, 'Add the Marketing pack')
  const { body } = await backEnd.request<ListedBlock[]>('renderer', 'GET', '/blocks')
  await backEnd.request('renderer', 'DELETE', `/blocks/${body[0].id}`)
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await page.getByRole('button', { name: 'Add the missing items of the Legal pack' }).click()
  await page.getByText(/Added 1 block\. 12 blocks and 4 prompts were already there/).waitFor()

  await chooseFile(page, 'Add a pack from a file…', '{"blocks": []}')
  await page.getByText('This file isn’t a block pack.').waitFor()
  await chooseFile(page, 'Add a pack from a file…', readFileSync(STARTER_PACK, 'utf8'))
  await page.getByText('Starter pack: Added 20 blocks').waitFor()
})

test('a library is exported, merged and put in the place of another', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: ({ request }) =>
      request('renderer', 'POST', '/blocks', {
        name: 'Tone',
        type: 'Role',
        content: 'Calm',
        tags: [],
      }),
  })
  const exported = await backEnd.request('renderer', 'GET', '/workspace/export')
  const file = JSON.stringify(exported.body)
  await page.evaluate(() => {
    const exportLibrary = async (fileName: string) => {
      await null
      // The person closes the window meanwhile.
      window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
      return { fileName }
    }
    Object.assign(window.brindleWick!, { exportLibrary })
  })
  await page.keyboard.press('Control+7')
  const backups = await holdAnswers(page, 'GET', '/backup')
  await page.getByRole('button', { name: 'Backup & data' }).click()
  // What is above the button comes while it is pressed, and moves it away.
  await page.getByRole('button', { name: 'Export' }).hover()
  await page.mouse.down()
  backups.end('answer')
  await page.getByRole('button', { name: 'Restore from backup…' }).waitFor()
  await page.mouse.up()
  const closing = page.getByRole('alertdialog', { name: 'Close before it’s finished?' })
  await closing.getByRole('button', { name: 'Cancel' }).click()
  await closing.waitFor({ state: 'detached' })
  await page.getByText(/Saved brindlewick-bundle-\d{4}-\d\d-\d\d\.json\./).waitFor()

  await chooseFile(page, 'Import…', file.slice(0, -1))
  await page.getByText('That file is not valid JSON.').waitFor()
  await chooseFile(page, 'Import…', file)
  await page.getByText(/^Exported .+ Contains 0 folders, 1 blocks, 0 prompts/).waitFor()
  await page.getByRole('button', { name: 'Import', exact: true }).click()
  await page.getByText(/^Imported 0 folders, 1 blocks/).waitFor()
  assert.deepEqual(await blockNames(backEnd), ['Tone', 'Tone'])

  await page.getByRole('button', { name: 'Advanced' }).click()
  const question = page.getByRole('alertdialog', { name: 'REPLACE ALL WORKSPACE DATA?' })
  for (const answer of ['Cancel', 'Replace everything']) {
    await chooseFile(page, 'Replace everything…', file)
    await page
      .getByRole('alertdialog', { name: 'Replace everything from a file' })
      .getByRole('button', { name: 'Replace everything' })
      .click()
    await question.getByText('Your chats and web history').waitFor()
    await question.getByRole('button', { name: answer }).click()
    await question.waitFor({ state: 'detached' })
    if (answer === 'Cancel') assert.equal((await blockNames(backEnd)).length, 2)
  }
  await page.getByText(/^Restored 0 folders, 1 blocks/).waitFor()
  assert.deepEqual(await blockNames(backEnd), ['Tone'])
})

test('an import into a team’s library asks before it replaces, and says what it left out', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: async ({ request }) => {
      const { body } = await request<{ id: string }>('renderer', 'POST', '/libraries', {
        name: 'Sales',
      })
      const variable = { name: 'tone', value: 'calm' }
      await request('renderer', 'POST', `/variables?libraryId=${body.id}`, variable)
      await request('renderer', 'POST', '/variables', variable)
      const late = { type: 'Role', name: 'Late', content: 'x' }
      await request('renderer', 'POST', `/blocks?libraryId=${body.id}`, late)
    },
  })
  const { body } = await backEnd.request('renderer', 'GET', '/workspace/export')
  await page.keyboard.press('Control+7')
  await page.getByRole('button', { name: 'Libraries & sharing' }).click()
  await page.getByRole('button', { name: 'Manage Sales' }).click()
  await chooseFile(page, 'Import a bundle into Sales', JSON.stringify(body))
  await page.getByRole('button', { name: 'Add to what’s there' }).click()
  await page.getByText('Imported. Skipped 1 variable(s)').waitFor()

  await chooseFile(page, 'Import a bundle into Sales', JSON.stringify(body))
  await page.getByRole('button', { name: 'Replace everything' }).click()
  for (const title of [
    'Replace everything in Sales with this bundle?',
    'REPLACE ALL DATA IN “Sales”?',
  ]) {
    const question = page.getByRole('alertdialog', { name: title })
    await question.getByRole('button', { name: 'Replace everything' }).click()
  }
  await page.getByText('Imported.', { exact: true }).waitFor()
  const deleted = await backEnd.request('renderer', 'GET', '/recently-deleted')
  assert.match(JSON.stringify(deleted.body), /"Late"/)
})
