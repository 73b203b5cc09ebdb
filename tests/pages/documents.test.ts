import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Prompt } from '../../src/shared/items.ts'
import type { SkillFileWithText } from '../../src/shared/schemas/skills.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { reaches } from '../support/keyboard.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })

async function startNew(page: Page, kind: 'Document' | 'Skill') {
  await button(page, 'Prompts').click()
  await button(page, 'New').click()
  await page.getByRole('menuitem', { name: kind, exact: true }).click()
}
async function openForEdit(page: Page, name: string) {
  await button(page, 'Prompts').click()
  await button(page, name).dblclick()
}
async function storedPrompts({ request }: BackEnd) {
  return (await request<Prompt[]>('renderer', 'GET', '/prompts')).body
}

test('a document from its first word to the list', async (t) => {
  const { page, backEnd } = await openApp(t)
  const { keyboard } = page
  await startNew(page, 'Document')

  // A description alone is nothing to miss, and spaces are no text.
  await field(page, 'Description').fill('For the shop')
  await button(page, 'Blocks').click()
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await startNew(page, 'Document')
  await field(page, 'Markdown').fill(' \n')
  assert.ok(await button(page, 'Apply').isDisabled())

  // A file isn't taken; the browser would open it in a window of its own.
  const isRefused = await field(page, 'Markdown').evaluate((element) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['# Notes'], 'notes.md'))
    const event = new DragEvent('dragover', { dataTransfer, bubbles: true, cancelable: true })
    return !element.dispatchEvent(event)
  })
  assert.ok(isRefused)

  await field(page, 'Markdown').fill('# Returns\n\nWithin {{days}} days. \n')
  await keyboard.press('Control+s')
  const problem = page.getByText('Give this document a name to save it.')
  await problem.waitFor()
  await keyboard.type(' Returns ')
  await problem.waitFor({ state: 'detached' })

  // Saved, it goes on as the same document. A tag that was typed goes along.
  await page.getByRole('combobox', { name: 'Tags' }).pressSequentially('shop')
  await button(page, 'Apply').click()
  await button(page, 'Update').waitFor()
  assert.deepEqual((await storedPrompts(backEnd))[0]?.tags, ['shop'])
  assert.equal(await page.getByLabel('Location').count(), 0)
  assert.equal(await button(page, 'Cancel').count(), 0)
  const source = field(page, 'Markdown')
  await source.press('Control+End')
  const saved = await source.inputValue()
  await keyboard.type('No exchange.')
  // Not letter by letter. But the browser begins a new step whenever something vanishes from the window.
  for (let step = 0; step < 8 && (await source.inputValue()) !== saved; step++) {
    await keyboard.press('Control+z')
  }
  assert.equal(await source.inputValue(), saved)
  await keyboard.type('Bring the ')
  await keyboard.press('Tab') // writing goes on in the text
  await keyboard.type('receipt.')
  await button(page, 'Blocks').click()
  await page.getByText("You'll lose your unsaved changes to this document.").waitFor()
  await button(page, 'Keep Editing').click()
  await reaches(page, 'Markdown')
  await keyboard.type(' Thanks.')
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Returns', level: 2 }).waitFor()

  const [stored, ...others] = await storedPrompts(backEnd)
  assert.equal(others.length, 0)
  assert.deepEqual(
    [stored?.name, stored?.staticText],
    ['Returns', '# Returns\n\nWithin {{days}} days. \nBring the receipt. Thanks.'],
  )
})

test('one Undo too many leaves a new document its name', async (t) => {
  const { page } = await openApp(t)
  await startNew(page, 'Document')
  await reaches(page, 'Document name')
  await page.keyboard.type('Opening hours')
  await page.keyboard.press('Enter')
  await reaches(page, 'Markdown')
  await page.keyboard.type('At nine.')
  for (let step = 0; step < 12; step++) await page.keyboard.press('Control+z')
  await page.keyboard.type('At ten.')
  assert.equal(await field(page, 'Document name').inputValue(), 'Opening hours')
  const text = field(page, 'Markdown')
  assert.equal(await text.inputValue(), 'At ten.')

  // What was cleared by hand comes back, whatever was typed since.
  for (const next of ['x', 'Home']) {
    await text.press('Control+a')
    await text.press('Delete')
    await field(page, 'Description').press('2')
    await text.press(next)
    for (let step = 0; step < 12 && (await text.inputValue()) !== 'At ten.'; step++) {
      await page.keyboard.press('Control+z')
    }
    assert.equal(await text.inputValue(), 'At ten.')
  }
})

test('the source and the preview of a long document show the same place', async (t) => {
  const chapter = (_: unknown, number: number) => `## Chapter\n\nText ${number}.\n\n- one\n- two`
  const { page } = await openApp(t, {
    prepare: ({ request }) =>
      request('renderer', 'POST', '/prompts', {
        ...{ name: 'Book', description: '', tags: [], saveMode: 'static', format: 'markdown' },
        staticText: Array.from({ length: 200 }, chapter).join('\n\n'),
      }),
  })
  await openForEdit(page, 'Book')
  const read = page.locator('p', { hasText: 'Text 150.' })
  await read.evaluate((element) => element.scrollIntoView({ block: 'center' }))
  await page.getByRole('radio', { name: 'Edit' }).click()
  await reaches(page, 'Markdown')
  await page.waitForFunction(() => (document.activeElement as HTMLTextAreaElement).selectionStart)
  await page.keyboard.type('Here ')
  await page.getByRole('radio', { name: 'Preview' }).click()
  const isInSight = (element: Element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return top > 0 && bottom < innerHeight
  }
  const written = page.locator('.document-text :text("Here ")').first()
  const areInSight = async () => {
    for (const each of [written, read]) assert.ok(await each.evaluate(isInSight))
  }
  await t.waitFor(areInSight, { timeout: PATIENCE_MS })

  // Who looks something up goes on writing where they were.
  const lookedUp = page.locator('p', { hasText: 'Text 50.' })
  const lookUp = async () => {
    await lookedUp.evaluate(async (element) => {
      element.scrollIntoView({ block: 'center' })
      // Until it has come to rest, the preview goes back to the caret.
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
    })
    assert.ok(await lookedUp.evaluate(isInSight))
  }
  await t.waitFor(lookUp, { timeout: PATIENCE_MS })
  await page.getByRole('radio', { name: 'Edit' }).click()
  const source = field(page, 'Markdown')
  const { length } = await source.inputValue()
  await page.waitForFunction((length) => {
    const { scrollTop, scrollHeight, selectionStart } =
      document.activeElement as HTMLTextAreaElement
    return scrollTop / scrollHeight < 0.5 && selectionStart / length > 0.5
  }, length)
  await page.keyboard.type('and there ')
  assert.match(await source.inputValue(), /Here and there /)
})

test('a Skill is written with its files, and copied once it is in order', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const add = (path: string, body: object) => request('renderer', 'POST', path, body)
      await add('/variables', { name: 'who', value: '', runtime: true })
      const document = { format: 'markdown', saveMode: 'static', description: '', tags: [] }
      await add('/prompts', { ...document, name: 'Sizes', staticText: '54 to 58' })
    },
  })
  const { keyboard } = page
  const filesOf = async (name: string) => {
    const skill = (await storedPrompts(backEnd)).find((prompt) => prompt.name === name)
    const path = `/prompts/${skill?.id}/files?withText=1`
    const { body } = await backEnd.request<SkillFileWithText[]>('renderer', 'GET', path)
    return body.map(({ id, path, text }) => ({ id, path, text }))
  }
  async function addFile(kind: string) {
    await button(page, 'Add file').click()
    await page.getByRole('menuitem', { name: kind }).click()
  }

  // An untouched form complains about nothing; a name comes from the title.
  await startNew(page, 'Skill')
  assert.equal(await page.getByRole('alert').count(), 0)
  await reaches(page, 'Skill title')
  await keyboard.type('Bike Fitting!')
  await button(page, 'Use it').click()
  await keyboard.type('s')
  await field(page, 'Description').fill('Finds the frame size.')
  // Whoever goes on to the instructions writes none of them here.
  await keyboard.press('Tab')
  await keyboard.type('Ask')
  assert.equal(await field(page, 'Description').inputValue(), 'Finds the frame size.')
  await field(page, 'Instructions').fill('Ask {{who}}. Read refs/sizes.md.')

  await addFile('New file')
  await reaches(page, 'File path')
  await keyboard.type('skill.md')
  await page.getByText(/SKILL.md is made from the Skill itself/).waitFor()
  await field(page, 'File path').fill('saddle.py')
  await field(page, 'File text').fill('print(1)')
  await keyboard.press('Escape')
  await button(page, 'Bring it back').click()
  await reaches(page, 'File path')
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await addFile('Link a document')
  await page.getByLabel('Document', { exact: true }).click()
  await reaches(page, 'Search documents')
  await keyboard.type('siz')
  await keyboard.press('Enter')
  await field(page, 'File path').fill('refs/sizes.md')
  await button(page, 'Done').click()
  const files = page.getByRole('region', { name: 'Files' }).getByRole('listitem')
  await files.getByText('Linked from SKILL.md', { exact: true }).waitFor()
  assert.ok(await button(page, 'Copy SKILL.md').isDisabled())
  await button(page, 'Save').click()
  await button(page, 'Bike Fitting!').waitFor()
  // An open Skill follows the documents that it links to.
  await files.getByText(/^Sizes · /).waitFor()
  const sizesDocument = (await storedPrompts(backEnd)).find(({ name }) => name === 'Sizes')
  await backEnd.request('mcp', 'PATCH', `/prompts/${sizesDocument?.id}`, { name: 'Frames' })
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await files.getByText(/^Frames · /).waitFor()

  // A file that is only renamed stays the same file, with its text.
  const [sizes, saddle] = await filesOf('Bike Fitting!')
  assert.deepEqual([sizes?.text, saddle?.text], ['54 to 58', 'print(1)'])
  await openForEdit(page, 'Bike Fitting!')
  await button(page, 'Edit saddle.py').click()
  await field(page, 'File path').fill('scripts/saddle.py')
  await button(page, 'Done').click()
  await button(page, 'Apply').click()
  await button(page, 'Copy SKILL.md').click()
  assert.deepEqual(await filesOf('Bike Fitting!'), [
    sizes,
    { ...saddle, path: 'scripts/saddle.py' },
  ])

  // An empty answer stays in the text, which is worth a question.
  await page.getByText('Fill in your values').waitFor()
  await keyboard.press('Enter')
  await page.getByText('{{who}} has no value, so it was kept as written.').waitFor()
  await button(page, 'Cancel').last().click()
  await page.getByRole('dialog').first().waitFor({ state: 'detached' })
  await button(page, 'Copy SKILL.md').click()
  await page.getByText('Fill in your values').waitFor()
  await reaches(page, 'who')
  await keyboard.type('Ann')
  await showsBriefly(page, 'Copied', () => keyboard.press('Enter'))
  assert.equal(
    await page.evaluate(() => navigator.clipboard.readText()),
    '---\nname: bike-fittings\ndescription: Finds the frame size.\n---\n\nAsk Ann. Read refs/sizes.md.\n',
  )

  // A Skill is for everyone: the last value only waits below its box.
  await button(page, 'Copy SKILL.md').click()
  await button(page, 'Ann').waitFor()
  assert.equal(await field(page, 'who').inputValue(), '')
  await button(page, 'Cancel').last().click()

  // Without its document, nobody could download it.
  await button(page, 'Prompts').click()
  await button(page, 'Frames').click()
  await button(page, 'Frames').press('Delete')
  const question = page.getByRole('alertdialog')
  await question.getByText(/^Used by 1 Skill/).waitFor()
  await question.getByRole('listitem').getByText('Bike Fitting!').waitFor()
})

test('a Skill whose files can’t be read keeps them', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: addSkill })
  await button(page, 'Prompts').click()
  await button(page, 'Fitting').click()
  await button(page, 'View a.md').waitFor()
  const files = await holdAnswers(page, 'GET', '/prompts/*/files')
  await button(page, 'Edit Skill').click()
  await files.asked
  assert.ok(await button(page, 'Add file').isDisabled())
  files.end('refuse')
  await page.getByText(/files couldn’t be read/).waitFor()
  assert.ok(await button(page, 'Add file').isDisabled())

  // A save reads them again.
  const filesAfterSave = await holdAnswers(page, 'GET', '/prompts/*/files')
  await field(page, 'Instructions').fill('Ask twice.')
  await button(page, 'Apply').click()
  await filesAfterSave.asked
  filesAfterSave.end('refuse')
  await page.locator('[aria-busy=true]').waitFor({ state: 'detached' }) // until then it takes no clicks
  await button(page, 'Try again').click()
  await button(page, 'Edit a.md').waitFor()
  const [skill] = await storedPrompts(backEnd)
  assert.deepEqual([skill?.staticText, skill?.skillFileCount], ['Ask twice.', 1])
})

async function addSkill({ request }: BackEnd) {
  await request('renderer', 'POST', '/prompts', {
    ...{ name: 'Fitting', description: 'Fits.', tags: [], kind: 'skill', saveMode: 'static' },
    ...{ staticText: 'Ask.', skill: { name: 'fitting' }, files: [{ path: 'a.md', text: 'a' }] },
  })
}

test('a document stays open when its result could not go with it', async (t) => {
  const { page } = await openApp(t)
  await startNew(page, 'Document')
  await field(page, 'Document name').fill('Returns')
  await field(page, 'Markdown').fill('Within 30 days.')
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await page.getByLabel('AI Tool').fill('Tool')
  await page.getByLabel('Model').fill('M1')
  await field(page, 'Expected output').fill('Yes.')
  await button(page, 'Save').last().click()
  await page.getByText('Saves with this prompt.').waitFor()

  const result = await holdAnswers(page, 'POST', '/prompts/*/expected-outputs')
  await field(page, 'Markdown').press('Control+s')
  await result.asked
  result.end('refuse')
  await page
    .getByText(/^Saved\. 1 expected output couldn't .* from the saved document\.$/)
    .waitFor()
  await button(page, 'Update').click()
  await page.getByRole('heading', { name: 'Returns', level: 2 }).waitFor()
})

test('nothing that is written is lost or doubled by a slow save', async (t) => {
  const { page, backEnd } = await openApp(t)
  const { keyboard } = page
  await startNew(page, 'Document')
  await field(page, 'Document name').fill('Returns')
  await field(page, 'Markdown').fill('Within 30 days')
  // Nothing is saved before the library is there.
  await button(page, 'Apply').and(page.locator(':enabled')).waitFor()

  // Refused, it goes on at the caret; what came meanwhile isn't taken.
  const refused = await holdAnswers(page, 'POST', '/prompts?*')
  await keyboard.press('Control+s')
  await refused.asked
  await keyboard.type('no')
  await keyboard.press('Control+s')
  refused.end('refuse')
  await page.getByText('Refused by the test.').waitFor()
  await keyboard.type('.')
  assert.equal(await field(page, 'Markdown').inputValue(), 'Within 30 days.')

  // Who goes elsewhere meanwhile stays there, and the document is saved once.
  const saved = await holdAnswers(page, 'POST', '/prompts?*')
  const reloaded = await holdAnswers(page, 'GET', '/prompts?news=*')
  await keyboard.press('Control+s')
  await saved.asked
  await button(page, 'Blocks').click()
  await page.getByText('Discard your changes?').waitFor()
  saved.end('answer')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  reloaded.end('refuse')
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  assert.equal((await storedPrompts(backEnd)).length, 1)

  // A failed reload is no failed save.
  await openForEdit(page, 'Returns')
  await page.getByRole('radio', { name: 'Edit' }).click()
  await keyboard.type('New: ')
  const stale = await holdAnswers(page, 'GET', '/prompts?news=*')
  await button(page, 'Apply').click()
  await stale.asked
  stale.end('refuse')
  await button(page, 'Apply').and(page.locator(':not([aria-busy])')).waitFor()
  assert.equal(await page.getByRole('alert').count(), 0)

  // What an AI app writes shows at once where nobody is at work, and leaves the caret in its place.
  await field(page, 'Markdown').press('Control+Home')
  const [stored] = await storedPrompts(backEnd)
  const change = { staticText: 'By an AI app.' }
  await backEnd.request('mcp', 'PATCH', `/prompts/${stored!.id}`, change)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  const shows = async () =>
    assert.equal(await field(page, 'Markdown').inputValue(), change.staticText)
  await t.waitFor(shows, { timeout: PATIENCE_MS })
  const caret = () => document.querySelector('textarea')!.selectionStart
  assert.equal(await page.evaluate(caret), 0)

  // Closing the window waits for the answer, and then goes on by itself.
  await field(page, 'Markdown').fill('At any time.')
  await backEnd.request('mcp', 'PATCH', `/prompts/${stored!.id}`, { tags: ['by an AI app'] })
  const last = await holdAnswers(page, 'PATCH', '/prompts/*')
  await keyboard.press('Control+s')
  await last.asked
  page.once('dialog', (dialog) => dialog.dismiss())
  await page.close({ runBeforeUnload: true })
  await page.getByText('Discard your changes?').waitFor()
  const closed = page.waitForEvent('close')
  last.end('answer')
  await closed
  assert.deepEqual(
    (await storedPrompts(backEnd)).map(({ staticText, tags }) => [staticText, tags]),
    [['At any time.', ['by an AI app']]],
  )
})
