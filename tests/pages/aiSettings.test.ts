import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type AppSettings, DEFAULT_SETTINGS } from '../../src/shared/settings/defaults.ts'
import { openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { reaches } from '../support/keyboard.ts'
import { startModelServer } from '../support/modelServer.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

test('a newcomer sets up a server of their own, tries it and uses it', async (t) => {
  const server = await startModelServer()
  t.after(() => server.close())
  const { page } = await openApp(t, {
    prepare({ request }) {
      // As after "Start simple".
      const features = { ...DEFAULT_SETTINGS.features, aiAssist: false }
      return request('renderer', 'PATCH', '/settings', { features })
    },
  })
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'AI & connected apps' }).click()

  await page.getByRole('button', { name: 'Set up OpenAI-compatible server' }).click()
  await page.getByLabel('Server address').fill(server.address)
  await page.getByRole('textbox', { name: 'Models' }).fill('first')
  for (const [place, name] of [
    [2, 'wrong'],
    [3, 'second'],
    [4, 'first'],
  ]) {
    await page.getByRole('button', { name: 'Add model' }).click()
    await reaches(page, `Model ${place}`)
    await page.keyboard.type(`${name}`)
  }
  // The next one comes under the pointer, and stays.
  await page.getByRole('button', { name: 'Remove model 2' }).dblclick()
  assert.equal(await page.getByLabel('Model 3', { exact: true }).inputValue(), 'first')
  // Enter that was pressed twice doesn't save what is still being typed.
  await page.evaluate(() => {
    document.addEventListener('submit', () => document.body.classList.add('was-sent'), true)
  })
  await page.getByRole('button', { name: 'Add model' }).click()
  await page.getByRole('button', { name: 'Remove model 4' }).press('Enter')
  await page.keyboard.press('Enter')
  assert.equal(await page.locator('.was-sent').count(), 0)
  await page.keyboard.press('Enter')
  await page.getByText('Saved. To use AI assist, turn it on above.').waitFor()
  // Each model stands there once.
  await page.getByLabel('Model 3', { exact: true }).waitFor({ state: 'detached' })
  await page.getByText('AI assist is turned off.').waitFor()
  await page.getByRole('button', { name: 'Turn on AI assist' }).press('Enter')
  await reaches(page, 'Default AI provider')
  await page.getByText("OpenAI isn't set up on this computer, so AI assist uses").waitFor()

  server.play('OK', { status: 404, message: 'No such model' })
  await page.getByLabel('Model 2', { exact: true }).click()
  await page.getByRole('button', { name: 'Test connection' }).click()
  await page.getByText('Connected. second replied: "OK"').waitFor()
  await page.getByRole('button', { name: 'Test connection' }).click()
  await page.getByText('Testing second failed.').waitFor()
  await page.getByLabel('API key').fill('new')
  await page.getByRole('button', { name: 'Test connection' }).click()
  await page.getByText("Your changes aren't saved, so they weren't tested. Connected.").waitFor()
  await page.getByLabel('API key').fill('')

  // The picker makes the chosen model the provider's first, and the form follows.
  await page.getByRole('button', { name: 'Default AI provider' }).click()
  await page.getByRole('menuitem', { name: 'OpenAI-compatible server' }).click()
  await page.getByRole('menuitemradio', { name: 'second' }).click()
  await page.getByRole('textbox', { name: 'Models' }).and(page.locator('[value=second]')).waitFor()
  await page.getByText("isn't set up on this computer, so").waitFor({ state: 'detached' })

  // The button goes with what it has removed, and the keyboard stays in the form.
  await page.getByRole('button', { name: 'Remove', exact: true }).press('Enter')
  await reaches(page, 'Server address')
})

test('instructions are edited, previewed as they are sent, and put back', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const block = { type: 'Role', name: 'Editor', content: 'You edit texts.' }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'AI & connected apps' }).click()
  await page.getByRole('tab', { name: 'AI instructions' }).click()

  await page.getByRole('button', { name: 'Role block' }).click()
  const text = page.getByRole('textbox', { name: 'Role block text' })
  await text.fill('Our own words on roles.')
  const save = page.getByRole('button', { name: 'Save', exact: true }).and(page.locator(':enabled'))
  await save.scrollIntoViewIfNeeded()
  const place = await save.boundingBox()
  await save.click()
  await page.getByRole('button', { name: 'Role block Modified' }).waitFor()
  await page.getByText('Saved.').waitFor()
  assert.equal(
    (await page.locator(':focus').boundingBox())?.y,
    place?.y,
    'the page stays where it is',
  )

  // What is wrong with a text stays beside it while it is mended.
  await text.fill('x'.repeat(20_001))
  await save.click()
  const isTooLong = page.getByText('and this one has 20,001. Shorten it, then save.')
  await isTooLong.waitFor()
  await text.press('Backspace')
  assert.ok(await isTooLong.isVisible())
  const cancel = page.getByRole('button', { name: 'Cancel', exact: true }).first()
  await cancel.click()
  await isTooLong.waitFor({ state: 'detached' })

  await text.fill('Our own words on all roles.')
  const saving = await holdAnswers(page, 'PATCH', '/settings')
  await save.click()
  await saving.asked
  await text.fill('Our own words on all roles, and')
  saving.end('answer')
  await page.getByText('Saved.').waitFor()
  assert.equal(await text.inputValue(), 'Our own words on all roles, and')
  await page.getByRole('button', { name: 'Task block' }).click()
  await page.getByRole('button', { name: 'Discard Changes' }).click()
  await page.getByRole('textbox', { name: 'Task block text' }).waitFor()

  await page.getByRole('button', { name: 'Role block' }).click()
  const reset = page.getByRole('button', { name: 'Reset', exact: true }).first()
  await text.fill('Half typed')
  await reset.click()
  await page.getByText('Reset to the built-in text.').waitFor()
  assert.notEqual(await text.inputValue(), 'Half typed')
  await text.fill('Typed since')
  const undo = page.getByRole('button', { name: 'Undo' })
  await undo.click()
  await page.getByText('Your text is back.').waitFor()
  assert.equal(await text.inputValue(), 'Half typed')
  await cancel.click()
  // What is stored stays so, and each text that was typed comes back.
  for (const typed of ['Half typed', 'Typed since', 'Half typed']) {
    await undo.click()
    assert.equal(await text.inputValue(), typed)
  }
  await cancel.click()
  assert.equal(await text.inputValue(), 'Our own words on all roles.')

  await page.getByRole('button', { name: "Preview what's sent" }).click()
  const preview = page.getByRole('dialog')
  await preview.getByRole('combobox', { name: 'Block', exact: true }).click()
  await page.getByRole('option', { name: 'Editor' }).click()
  await preview.getByRole('region', { name: 'Instructions' }).getByText('Our own words').waitFor()
  await preview.getByRole('region', { name: 'Request' }).getByText('You edit texts.').waitFor()
  await preview.getByRole('combobox', { name: 'Working on' }).click()
  await page.getByRole('option', { name: 'Evaluate: Grade' }).click()
  await preview.getByRole('region', { name: 'Request' }).getByText('You edit texts.').waitFor()
  await preview.getByRole('combobox', { name: 'Working on' }).click()
  await page.getByRole('option', { name: 'A chat message' }).click()
  await preview.getByRole('region', { name: 'Message 3: you' }).waitFor()
  await preview.getByRole('button', { name: 'Close' }).last().click()

  const temperature = page.getByLabel('How much the local model varies')
  await page.getByRole('combobox', { name: 'Instructions for' }).click()
  await page.getByRole('option', { name: 'Local model only' }).click()
  await temperature.fill('0.255')
  await page.getByText('Enter a number from 0 to 1, such as 0.2.').waitFor()
  await temperature.fill('0.25')
  await temperature.press('Enter')
  await page.getByText('Saved.').waitFor()

  await page.getByRole('combobox', { name: 'Instructions for' }).click()
  await page.getByRole('option', { name: 'Every provider' }).click()
  await page.getByRole('button', { name: 'Reset all' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Reset all' }).click()
  await page.getByText('Instructions reset to the built-in text.').waitFor()
  const { body } = await backEnd.request<AppSettings>('renderer', 'GET', '/settings')
  const { entries, localTemperature } = body.aiInstructions
  assert.equal(localTemperature, 0.25)
  assert.deepEqual(
    entries.filter(({ userModified }) => userModified),
    [],
  )
})

test('a file of instructions replaces the set only if it is one', async (t) => {
  const { page } = await openApp(t)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'AI & connected apps' }).click()
  await page.getByRole('tab', { name: 'AI instructions' }).click()
  const choose = async (content: object) => {
    const chooser = page.waitForEvent('filechooser')
    await page.getByRole('button', { name: 'Import…' }).click()
    const buffer = Buffer.from(JSON.stringify(content))
    await (await chooser).setFiles({ name: 'a.json', mimeType: 'application/json', buffer })
  }
  const file = { format: 'brindlewick/ai-instructions/v1', briefThreshold: 77, entries: [] }
  await choose({ ...file, more: 1 })
  await page.getByText("This file isn't a set of AI assist instructions").waitFor()
  await choose(file)
  await page.getByRole('button', { name: 'Replace' }).click()
  await page.getByText('Instructions imported.').waitFor()
  assert.equal(await page.getByLabel('Short-text length').inputValue(), '77')
})

test('connected apps are told apart from what they may do', async (t) => {
  const { page, backEnd } = await openApp(t)
  const { body } = await backEnd.request<{ token: string }>('renderer', 'GET', '/api-token')
  const [installed, refusal] = [{ status: 'installed' }, { error: { message: 'Not now.' } }]
  const clients = { 'claude-desktop': installed, cursor: installed }
  await page.route('**/mcp/clients', (route) =>
    route.fulfill({ json: { clients, claudeCodeCommand: '' } }),
  )
  await page.route('**/mcp/clients/*/add', (route) => route.fulfill({ status: 409, json: refusal }))
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: 'AI & connected apps' }).click()
  await page.getByRole('tab', { name: 'Connected apps' }).click()

  const token = page.getByLabel('API token', { exact: true })
  const masked = (value: string) => '•'.repeat(12) + value.slice(-8)
  await page.waitForFunction((text) => document.body.innerHTML.includes(text), masked(body.token))
  await page.getByRole('button', { name: 'Regenerate API token' }).click()
  const regenerate = page.getByRole('button', { name: 'Regenerate', exact: true })
  await showsBriefly(page, 'New token generated.', () => regenerate.click())
  const renewed = await backEnd.request<{ token: string }>('renderer', 'GET', '/api-token')
  assert.equal(await token.inputValue(), masked(renewed.body.token))

  await page.getByRole('radio', { name: 'Off' }).click()
  const copy = page.getByRole('button', { name: 'Copy Claude Code command' })
  await page.getByText('Claude Code', { exact: true }).waitFor()
  await copy.and(page.locator(':disabled')).waitFor()

  // The keyboard goes on from the choice that was just saved.
  for (const name of ['Read-only', 'Full access']) {
    await page.keyboard.press('ArrowUp')
    const chosen = page.getByRole('radio', { name, checked: true })
    await chosen.and(page.locator(':focus:enabled')).waitFor()
  }

  // Each agent keeps what came of it.
  for (const agent of ['Claude Desktop', 'Cursor'])
    await page.getByRole('button', { name: `Add to ${agent}` }).click()
  await page.getByText('Not now.').nth(1).waitFor()

  // What is copied out of the box isn't the dots that it shows.
  await token.click()
  await showsBriefly(page, 'Full token copied to clipboard.', () =>
    page.keyboard.press('Control+c'),
  )
  const search = page.getByPlaceholder('Search settings')
  await search.press('Control+v')
  assert.equal(await search.inputValue(), renewed.body.token)
})
