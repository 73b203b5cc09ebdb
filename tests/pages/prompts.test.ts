import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const clipboard = { permissions: ['clipboard-read', 'clipboard-write'] }
const copiedText = (page: Page) => page.evaluate(() => navigator.clipboard.readText())

test('a prompt is written, found, copied, restored, archived and brought back by keyboard alone', async (t) => {
  let variableId = ''
  const { page, backEnd } = await openApp(t, {
    page: clipboard,
    async prepare({ request }) {
      const variable = { name: 'company', value: 'Quay Bikes' }
      const { body } = await request<{ id: string }>('renderer', 'POST', '/variables', variable)
      variableId = body.id
    },
  })
  const { keyboard } = page
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+3')
  await page.getByText('No prompts yet').waitFor()
  await keyboard.press('Control+n')
  await keyboard.type('Plain English')
  await keyboard.press('Enter')
  await keyboard.type('Edit this for {{company}}.')
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Plain English', level: 2 }).waitFor()
  // What it is filled with may change while it is open.
  await page.getByText('Edit this for Quay Bikes.').waitFor()
  const value = 'Harbour Bikes'
  await backEnd.request('renderer', 'PATCH', `/variables/${variableId}`, { value })
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await page.getByText('Edit this for Harbour Bikes.').waitFor()

  // Another one, begun from the menu.
  await goTo(page, 'New', 'back')
  await keyboard.press('Enter')
  await reaches(page, 'Static prompt')
  await keyboard.press('Enter')
  await reaches(page, 'Name')
  await keyboard.type('Other')
  await keyboard.press('Escape')
  await page.getByText('Discard your new prompt?').waitFor()
  await goTo(page, 'Discard Draft')
  await keyboard.press('Enter')
  await page.getByText('Select a prompt to view it here.').waitFor()

  await goToSearch(page)
  await keyboard.type('harbour')
  await page.getByText('No prompts match your filter.').waitFor()
  await keyboard.press('Escape')
  await keyboard.type('english')
  await page.getByRole('row', { name: 'Plain English' }).waitFor()
  await keyboard.press('ArrowDown')
  await reaches(page, 'Plain English')
  await keyboard.press('Enter')
  await showsBriefly(page, 'Copied', () => keyboard.press('Control+Shift+c'))
  assert.equal(await copiedText(page), 'Edit this for Harbour Bikes.')

  await goTo(page, 'Edit prompt')
  await keyboard.press('Enter')
  await keyboard.press('Control+a')
  await keyboard.type('Something else')
  await keyboard.press('Control+s')
  await button(page, 'Edit prompt').waitFor()
  await goTo(page, 'Version history')
  await keyboard.press('Enter')
  await page.getByRole('article').nth(1).getByText('Edit this for').waitFor()
  await goTo(page, 'Restore')
  await keyboard.press('Enter')
  await page.getByRole('article').nth(2).waitFor()
  await keyboard.press('Escape')
  await page.getByText('Edit this for Harbour Bikes.').waitFor()

  await keyboard.press('Delete')
  await page.getByRole('alertdialog').waitFor() // the sidebar has such a button, too
  await goTo(page, 'Archive')
  await keyboard.press('Enter')
  await page.getByText('No prompts yet').waitFor()
  await keyboard.press('Control+6')
  await page.getByRole('row', { name: 'Plain English' }).waitFor()
  await goToSearch(page)
  await keyboard.press('ArrowDown')
  await reaches(page, 'Plain English')
  await goTo(page, 'Restore')
  await keyboard.press('Enter')
  await keyboard.press('Control+3')
  await page.getByRole('heading', { name: 'Prompts', level: 1 }).waitFor()
  await page.getByRole('row', { name: 'Plain English' }).waitFor()
})

interface Kind {
  /** As the menu "New" calls it. */
  kind: string
  nameField: string
  write: (page: Page) => Promise<unknown>
  save: string
  copy: string
  copied: RegExp
  edit: string
  update: string
}

const writeText = (page: Page) =>
  page.getByRole('textbox', { name: /^(Markdown|Instructions)$/ }).fill('Be *kind*.')
const KINDS: readonly Kind[] = [
  {
    kind: 'Static prompt',
    nameField: 'Name',
    write: (page) => page.getByRole('textbox', { name: 'Text' }).fill('Be kind.'),
    save: 'Save',
    copy: 'Copy to Clipboard',
    copied: /^Be kind\.$/,
    edit: 'Edit prompt',
    update: 'Save',
  },
  {
    kind: 'Dynamic prompt',
    nameField: 'Prompt name',
    write: (page) => page.getByText('Be brief.').first().dblclick(),
    save: 'Save as Dynamic',
    copy: 'Copy to Clipboard',
    copied: /^Be brief\.$/,
    edit: 'Open in Build',
    update: 'Update Prompt',
  },
  {
    kind: 'Prompt set',
    nameField: 'Prompt set name',
    write: (page) => page.getByText('My Dynamic prompt').first().dblclick(),
    save: 'Save prompt set',
    copy: 'Copy to Clipboard',
    copied: /Be brief\.$/,
    edit: 'Open in Build',
    update: 'Update prompt set',
  },
  {
    kind: 'Document',
    nameField: 'Document name',
    write: writeText,
    save: 'Save',
    copy: 'Copy to Clipboard',
    copied: /^Be \*kind\*\.$/,
    edit: 'Edit document',
    update: 'Update',
  },
  {
    kind: 'Skill',
    nameField: 'Skill title',
    async write(page) {
      await page.getByRole('textbox', { name: 'Name', exact: true }).fill('kindness')
      await page.getByRole('textbox', { name: 'Description' }).first().fill('Says how to be.')
      await writeText(page)
    },
    save: 'Save',
    copy: 'Copy SKILL.md',
    copied: /^---\nname: kindness\n[\s\S]*Be \*kind\*\.\n?$/,
    edit: 'Edit Skill',
    update: 'Update',
  },
]

test('so is every kind by mouse', async (t) => {
  const { page, backEnd } = await openApp(t, { page: clipboard, prepare: addBlock })
  await button(page, 'Prompts').click()
  for (const { kind, nameField, write, save, copy, copied, edit, update } of KINDS) {
    const name = `My ${kind}`
    const nameBox = page.getByRole('textbox', { name: nameField })
    const title = (name: string) => page.getByRole('heading', { name, level: 2, exact: true })
    await button(page, 'New').click()
    await page.getByRole('menuitem', { name: kind, exact: true }).click()
    await nameBox.fill(name)
    await write(page)
    await button(page, save).click()
    await title(name).waitFor()
    await showsBriefly(page, 'Copied', () => button(page, copy).click())
    assert.match(await copiedText(page), copied)

    await button(page, edit).click()
    await nameBox.fill('Renamed')
    await button(page, update).click()
    await title('Renamed').waitFor()
    await button(page, 'Version history').click()
    await page.getByRole('article').last().getByRole('button', { name: 'Restore' }).click()
    await page.getByRole('article').nth(2).waitFor()
    await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click()
    await title(name).waitFor()
  }

  // A set also tells of the blocks of its prompts.
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  await backEnd.request('renderer', 'POST', `/blocks/${body[0]!.id}/archive`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByRole('row', { name: 'My Prompt set' }).click()
  await page.getByText('Includes archived block: Tone.').waitFor()

  const storedNames = async () => {
    const { body } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
    return body.map(({ name }) => name).sort()
  }
  const names = await storedNames()
  await page.getByRole('checkbox', { name: 'Select all' }).click()
  await button(page, 'Delete').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Archive' }).click()
  await page.getByText('No prompts yet').waitFor()
  assert.deepEqual(await storedNames(), [])
  await page.getByRole('navigation').getByRole('button', { name: 'Archive' }).click()
  await page.getByRole('row', { name: 'My Skill' }).waitFor()
  await page.getByRole('row', { name: 'Tone' }).waitFor()
  await page.getByRole('checkbox', { name: 'Select all on this page' }).click()
  await button(page, 'Restore').first().click()
  await page.getByText('Restored 6 items.').waitFor()
  assert.deepEqual(await storedNames(), names)
})

test('the line that is written stays in sight when a warning takes room from the text', async (t) => {
  const { page } = await openApp(t)
  await button(page, 'Prompts').click()
  await button(page, 'Write a prompt').click()
  const text = page.getByRole('textbox', { name: 'Text' })
  await text.fill(Array.from({ length: 20 }, (_, line) => `Line ${line}`).join('\n'))
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' for {{somebody}}')
  await page.getByText('Unresolved variable').waitFor()
  await page.waitForFunction(
    (name) => {
      const { left, bottom } = name!.getBoundingClientRect()
      return name!.contains(document.elementFromPoint(left + 4, bottom - 4))
    },
    await text.getByText('{{somebody}}').elementHandle(),
  )

  // The way to the new variable would take the text away: it is there once that is saved.
  const create = button(page, 'Create variable “somebody”')
  assert.equal(await create.count(), 0)
  await page.getByRole('textbox', { name: 'Name' }).fill('Letter')
  await page.keyboard.press('Control+s')
  await create.waitFor()
  await button(page, 'Edit prompt').click()
  await create.waitFor()
  await text.pressSequentially('!')
  await create.waitFor({ state: 'detached' })
  await page.getByText('Unresolved variable: somebody').waitFor()
})

test('a limit is corrected letter by letter, and an emptied field switches it off', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: ({ request }) =>
      request('renderer', 'POST', '/prompts', {
        ...{ name: 'Tone', description: '', tags: [], saveMode: 'static', staticText: 'Be calm.' },
        maxCharCount: 30,
      }),
  })
  await button(page, 'Prompts').click()
  await button(page, 'Tone').click()
  const field = page.getByLabel('Max characters')
  const isLimited = page.getByRole('checkbox', { name: 'Enforce a character limit' })
  const saved = async () => {
    await page.keyboard.press('Control+s')
    await button(page, 'Edit prompt').waitFor()
    const { body } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
    return body[0]!.maxCharCount
  }
  await button(page, 'Edit prompt').click()
  await field.press('End')
  await field.press('Backspace')
  await field.press('Backspace')
  await page.keyboard.type('500')
  assert.equal(await saved(), 500)

  await button(page, 'Edit prompt').click()
  await field.fill('')
  assert.ok(await isLimited.isChecked())
  await page.getByLabel('Description').click()
  await field.waitFor({ state: 'detached' })
  await isLimited.click()
  await field.fill('')
  assert.equal(await saved(), null)
})

test('what can’t be read is not copied, and what is being written stays', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: clipboard,
    prepare: ({ request }) =>
      request('renderer', 'POST', '/prompts', {
        ...{ name: 'Tone', description: '', tags: [], saveMode: 'static', staticText: 'Be calm.' },
      }),
  })
  await page.evaluate(() => navigator.clipboard.writeText('before'))
  await button(page, 'Prompts').click()
  await page.route('**/resolve?*', (route) => route.abort())
  await button(page, 'Tone').click()
  await page.getByText("This prompt couldn't be read.").waitFor()
  assert(await button(page, 'Copy to Clipboard').isDisabled())
  await page.keyboard.press('Control+Shift+c')
  await page.unroute('**/resolve?*')
  await button(page, 'Try again').click()
  await page.getByText('Be calm.').waitFor()
  assert.equal(await copiedText(page), 'before')

  // A copy is never older than the prompt.
  const { body } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
  const path = `/prompts/${body[0]!.id}`
  await backEnd.request('renderer', 'PATCH', path, { staticText: 'Be brief.' })
  const reading = await holdAnswers(page, 'GET', '/prompts/*/resolve*')
  let reads = 0
  page.on('request', (request) => {
    if (request.url().includes('/resolve')) reads += 1
  })
  await button(page, 'Copy to Clipboard').dblclick()
  await showsBriefly(page, 'Copied', () => reading.end('answer'))
  assert.equal(await copiedText(page), 'Be brief.')
  assert.equal(reads, 1, 'a second one would empty the boxes for values that are asked for')

  // What a click can't change says why.
  const marked = await holdAnswers(page, 'PATCH', '/prompts/*')
  await button(page, 'Add to favorites').last().click()
  await marked.asked
  marked.end('refuse')
  await page.getByRole('alertdialog').getByText('Refused by the test.').waitFor()
  await button(page, 'OK').click()

  // Another computer archives it meanwhile.
  await button(page, 'Edit prompt').click()
  await page.keyboard.type(' And kind.')
  await backEnd.request('renderer', 'POST', `${path}/archive`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByText('No prompts yet').waitFor()
  assert.match(await page.getByRole('textbox', { name: 'Text' }).innerText(), /And kind\.$/)
})

async function addBlock({ request }: BackEnd) {
  const block = { type: 'Role', name: 'Tone', content: 'Be brief.', tags: [] }
  await request('renderer', 'POST', '/blocks', block)
}
