import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { ListedVariable } from '../../src/shared/schemas/variables.ts'
import type { AppSettings } from '../../src/shared/settings/defaults.ts'
import { openApp } from '../support/app.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'
import { PATIENCE_MS } from '../support/patience.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

test('a variable that a prompt misses is made and used by keyboard alone', async (t) => {
  const { page, backEnd, tell } = await openApp(t, {
    prepare: ({ request }) =>
      request('renderer', 'POST', '/prompts', {
        ...{ name: 'Reply', description: '', tags: [], saveMode: 'static' },
        staticText: 'Write in a {{tone}} tone.',
      }),
  })
  const { keyboard } = page
  const stored = async () => {
    const { body } = await backEnd.request<ListedVariable[]>('renderer', 'GET', '/variables')
    return body.map(({ name, value, choices, choiceLabels, usedBy }) =>
      [name, value, choices.join(), choiceLabels.join(), usedBy.length].join(' | '),
    )
  }
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+3')
  await page.getByRole('row', { name: 'Reply' }).waitFor()
  await goToSearch(page)
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await goTo(page, 'Create variable “tone”')
  await keyboard.press('Enter')

  // A list of values, written from row to row.
  await page.getByRole('heading', { name: 'New variable' }).waitFor()
  const keptByBrowser = page.locator('textarea:not([autocomplete=off])')
  assert.equal(await keptByBrowser.count(), 0, 'no text is put on the disk in the clear')
  await goTo(page, 'Ask me each time', 'back')
  await keyboard.press('Space')
  await goTo(page, 'Choose from a list')
  await keyboard.press('Space')
  await goTo(page, 'Label for value 1')
  for (const text of ['Calm', 'quiet', 'Brief', 'short', 'Again', 'quiet']) {
    await keyboard.type(text)
    await keyboard.press('Enter')
  }
  await reaches(page, 'Label for value 4')
  await page.getByText("Blank and repeated values aren't saved.").waitFor()
  await goTo(page, 'Remove value 4')
  await keyboard.press('Enter')
  await reaches(page, 'Remove value 3')
  await goTo(page, 'Move value 3 up', 'back')
  await keyboard.press('Enter')
  await reaches(page, 'Move value 2 up')
  await goTo(page, 'Default value')
  await keyboard.press('Enter')
  await reaches(page, 'No default')
  await keyboard.type('Brief')
  await reaches(page, 'Briefshort')
  await keyboard.press('Enter')
  await goTo(page, 'Save')
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Edit variable' }).waitFor()
  assert.deepEqual(await stored(), ['tone | short | quiet,short | Calm,Brief | 1'])

  // Where it is used, and what a half-written one asks.
  await page.getByRole('row', { name: 'tone' }).focus()
  await goTo(page, 'Used by 1 item')
  await keyboard.press('Enter')
  await page.getByRole('dialog').getByText('Static Prompt').waitFor()
  await keyboard.press('Escape')
  await keyboard.press('Control+n')
  await keyboard.type('ton{')
  await page.getByText("Name can't be empty or contain { or }.").waitFor()
  await button(page, 'New variable').focus()
  await keyboard.press('Enter')
  await goTo(page, 'Discard Changes')
  await keyboard.press('Enter')
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  await reaches(page, 'Name')
  await keyboard.type('Audience')
  await goTo(page, 'Value')
  await keyboard.type('children')
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Edit variable' }).waitFor()
  assert.deepEqual((await stored())[0], 'Audience | children |  |  | 0')

  // As long as nobody has touched it, the form shows what an AI app changes.
  const { body } = await backEnd.request<ListedVariable[]>('renderer', 'GET', '/variables')
  async function changeByAiApp(value: string) {
    await backEnd.request('mcp', 'PATCH', `/variables/${body[0]!.id}`, { value })
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  }
  await changeByAiApp('adults')
  const value = page.getByRole('textbox', { name: 'Value' })
  const follows = async () => assert.equal(await value.inputValue(), 'adults')
  await t.waitFor(follows, { timeout: PATIENCE_MS })

  // Escape leaves it, and asks first when that loses something.
  await value.focus()
  await keyboard.type('!')
  await changeByAiApp('everybody')
  await keyboard.press('Control+s')
  await page.getByText('This was changed meanwhile').waitFor()
  await keyboard.press('Escape')
  await page.getByText('This was changed meanwhile').waitFor({ state: 'detached' })
  // Nor does it go when another computer switches variables off.
  const { body: settings } = await backEnd.request<AppSettings>('renderer', 'GET', '/settings')
  const features = { ...settings.features, variables: false }
  await backEnd.request('renderer', 'PATCH', '/settings', { features, theme: 'dark' })
  await tell.settingsSynced()
  await page.locator('html.dark').waitFor()
  assert.equal(await value.inputValue(), 'adults!')
  await keyboard.press('Escape')
  await goTo(page, 'Discard Changes')
  await keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Edit variable' }).waitFor({ state: 'detached' })
})

test('wide braces in a value become the usual ones as the last is typed', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  await button(page, 'Variables').click()
  await button(page, 'New variable').first().click()
  const value = page.getByLabel('Value', { exact: true })
  await value.fill('前 後')
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  for (const sign of '｛｛会社名｝｝') await page.keyboard.insertText(sign)
  const shows = (text: string) =>
    page.waitForFunction(
      (text) => (document.activeElement as HTMLTextAreaElement).value === text,
      text,
    )
  await shows('前{{会社名}} 後')
  await page.keyboard.press('Control+z')
  await page.keyboard.type('!')
  await shows('前｛｛会社名｝｝! 後')
  await page.evaluate(() => navigator.clipboard.writeText('｛｛a｝｝'))
  await page.keyboard.press('Control+v')
  await page.keyboard.type('!')
  await shows('前｛｛会社名｝｝!｛｛a｝｝! 後')
})

test('a name that was copied as a whole line brings no line break into a value', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  await button(page, 'Variables').click()
  await button(page, 'New variable').first().click()
  const value = page.getByLabel('Value', { exact: true })
  await page.evaluate(() => navigator.clipboard.writeText('Halder\r\n'))
  for (const [before, after, pasted] of [
    ['', '', 'Halder'],
    ['', ' & Sohn', 'Halder & Sohn'],
    ['Dear ', ',\nhello', 'Dear Halder,\nhello'],
    ['Adler\n', 'Kim', 'Adler\nHalder\nKim'], // a line of its own
  ]) {
    await value.fill(before + after)
    await value.evaluate(
      (area: HTMLTextAreaElement, at) => area.setSelectionRange(at, at),
      before.length,
    )
    await value.press('Control+v')
    assert.equal(await value.inputValue(), pasted)
  }
})

test('a long name gives way to the values when the window gets narrow', async (t) => {
  const { page } = await openApp(t, {
    page: { viewport: { width: 1900, height: 800 } },
    prepare: ({ request }) =>
      request('renderer', 'POST', '/variables', {
        ...{ name: 'what the customer has told us about their last bike', value: 'Red' },
      }),
  })
  await button(page, 'Variables').click()
  const name = await page.getByRole('columnheader', { name: 'Name' }).elementHandle()
  // It keeps the width that it has once had.
  await page.waitForFunction((cell) => cell!.style.minWidth && cell!.clientWidth > 400, name)
  await page.setViewportSize({ width: 1000, height: 800 })
  await page.waitForFunction((cell) => cell!.clientWidth < 300, name)
})

test('once nothing misses a variable any more, the lists show everything again', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (name: string, staticText: string) => {
        const prompt = { name, description: '', tags: [], saveMode: 'static', staticText }
        return (await request<{ id: string }>('renderer', 'POST', '/prompts', prompt)).body.id
      }
      await add('Letter', 'Dear {{name}}')
      await add('Quiz', 'Ask me')
      await request('renderer', 'POST', `/prompts/${await add('Old', '{{gone}}')}/archive`)
    },
  })
  const filter = button(page, 'Remove Has unresolved variables filter')
  const quiz = button(page, 'Quiz')
  await button(page, 'Variables').click()
  await button(page, 'Show them').click()
  await button(page, 'Letter').click()
  await button(page, 'Create variable “name”').click()
  await page.getByLabel('Value', { exact: true }).fill('Ann')
  await page.keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Edit variable' }).waitFor()
  await button(page, 'Prompts').click()
  await quiz.waitFor()
  assert.equal(await filter.count(), 0)

  // Whoever asks now is told that there is none.
  await button(page, 'Unresolved variables').click()
  await page.getByText('No prompts match your filter.').waitFor()
  await button(page, 'Explorer').click()
  await quiz.waitFor()

  // An AI app may mend the last one, too.
  const misses = {
    name: 'Plan',
    description: '',
    tags: [],
    saveMode: 'static',
    staticText: '{{x}}',
  }
  await backEnd.request('mcp', 'POST', '/prompts', misses)
  await button(page, 'Unresolved variables · 1').click()
  await quiz.waitFor({ state: 'detached' })
  await backEnd.request('mcp', 'POST', '/variables', { name: 'x', value: '1' })
  await quiz.waitFor()
})

test('of two variables with one name, each says whose texts use the other', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      const { body } = await request<{ id: string }>('renderer', 'POST', '/libraries', {
        name: 'Sales',
      })
      for (const [libraryId, name] of [
        [body.id, 'Wifi password'],
        ['local', 'wifi password'],
        ['local', 'city'],
      ]) {
        await request('renderer', 'POST', `/variables?libraryId=${libraryId}`, { name, value: 'x' })
      }
    },
  })
  const note = page.getByText(/^Texts in/)
  await button(page, 'Variables').click()
  for (const [name, text] of [
    ['{{wifi password}}', 'Texts in Sales use another {{Wifi password}}.'],
    ['{{Wifi password}}', 'Texts in Personal use another {{wifi password}}.'],
  ]) {
    await button(page, name).click()
    await page.getByText(text).waitFor()
    assert.equal(await note.innerText(), text)
  }
  await button(page, '{{city}}').click()
  await note.waitFor({ state: 'detached' })
})
