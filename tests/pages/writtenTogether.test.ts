/** A person writes, and an AI app or another computer changes the same thing meanwhile. */

import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, ExpectedOutput, Note, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

/**
 * Names are matched in full, because "Edit" would otherwise also find "Edit block".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * Looks only within the open dialog, so a button of the same name on the page behind it isn't
 * taken.
 */
const inDialog = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name, exact: true })
/**
 * Fires the event a window gets when the person returns to it. The tests use it after a change
 * made through the back end, to have the page catch up with what is stored.
 */
const comeBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event('focus')))

test('what is written about an item outlives it', async (t) => {
  let tone = ''
  let letter = ''
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'who', value: '', runtime: true })
      // The variable in the text is filled in at run time, so copying this block first opens a
      // dialog for its value.
      const block = { name: 'Tone', type: 'Role', content: 'Write to {{who}}.' }
      tone = (await request<Block>('renderer', 'POST', '/blocks', block)).body.id
      const prompt = { name: 'Letter', description: '', tags: [], saveMode: 'static' }
      letter = (await request<Prompt>('renderer', 'POST', '/prompts', prompt)).body.id
    },
  })
  const get = async <Answer>(path: string) =>
    (await backEnd.request<Answer>('renderer', 'GET', path)).body
  const row = page.getByRole('row', { name: 'Tone' })
  async function archive() {
    // Sent as "mcp", so the change doesn't come from the page. Waiting for the row to go makes
    // sure that the page has noticed before the person carries on.
    await backEnd.request('mcp', 'POST', `/blocks/${tone}/archive`)
    await comeBack(page)
    await row.waitFor({ state: 'detached' })
  }
  /** Says where it is, and shows it again once it is back. */
  async function restore() {
    // This notice proves that the page still follows the block after the list has dropped it. The
    // copy button then shows that the block is usable again.
    await page.getByText('“Tone” is archived').waitFor()
    await backEnd.request('renderer', 'POST', `/blocks/${tone}/restore`)
    await comeBack(page)
    await button(page, 'Copy to Clipboard').waitFor()
  }

  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Add comment').click()
  await page.getByPlaceholder('Add a comment…').fill('Too short.')
  await archive()
  // The comment was begun before the block was archived and is saved after. It is read back once
  // the block is restored.
  await inDialog(page, 'Save').click()
  await restore()
  assert.equal((await get<Note[]>(`/blocks/${tone}/notes`))[0]?.content, 'Too short.')

  // What is copied is what is stored by then, whatever the list has.
  const content = 'Write kindly to {{who}}.'
  // The page isn't told of this change before the copy dialog opens. The text copied in the end
  // must have "kindly" from here and the name from the dialog.
  await backEnd.request('mcp', 'PATCH', `/blocks/${tone}`, { content })
  await button(page, 'Copy to Clipboard').click()
  await page.getByLabel('who').fill('Ann')
  await archive()
  await inDialog(page, 'Copy').click()
  await restore()
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Write kindly to Ann.')

  await button(page, 'Edit block').click()
  await field(page, 'Text').fill('Be kind.')
  // Unlike archive(), this doesn't have the page catch up, so the save itself is the first to meet
  // the archived block.
  await backEnd.request('mcp', 'POST', `/blocks/${tone}/archive`)
  await page.keyboard.press('Control+s')
  await restore()
  assert.equal((await get<Block>(`/blocks/${tone}`)).content, 'Be kind.')

  // An item that only becomes another kind of item is shown differently, too.
  await button(page, 'Prompts').click()
  await button(page, 'Letter').click()
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  // The line breaks around the text are dropped, but the two spaces before the dash stay, since
  // indentation can carry meaning in a list.
  await field(page, 'Expected output').fill('\n  - Dear Ann\n')
  // The form is half filled when the prompt becomes a skill. What was written must survive, though
  // the item is now shown in another way.
  await backEnd.request('mcp', 'PATCH', `/prompts/${letter}`, { kind: 'skill' })
  await comeBack(page)
  await page.getByRole('row', { name: 'Letter' }).getByText('Skill').waitFor()
  await field(page, 'AI Tool').fill('Tool')
  await field(page, 'Model').fill('M1')
  await button(page, 'Save').click()
  await button(page, 'Edit Skill').waitFor()
  const [result] = await get<ExpectedOutput[]>(`/prompts/${letter}/expected-outputs`)
  assert.equal(result?.content, '  - Dear Ann')

  await button(page, 'Add comment').click()
  await page.getByPlaceholder('Add a comment…').fill('Too long.')
  // A deleted prompt, unlike an archived one, can't take the comment any more. The text therefore
  // has to stay in its field, where the person can still get at it.
  await backEnd.request('renderer', 'DELETE', `/prompts/${letter}`)
  await comeBack(page)
  await inDialog(page, 'Save').click()
  await page
    .getByText('This prompt was deleted meanwhile, so nothing can be added to it.')
    .waitFor()
  assert.equal(await page.getByPlaceholder('Add a comment…').inputValue(), 'Too long.')
})

test('a person reads what others wrote before a save puts anything in its place', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const block = { name: 'Tone', type: 'Role', content: 'Be calm.\n\nSign.' }
      await request('renderer', 'POST', '/blocks', block)
      const prompt = { name: 'Letter', description: '', tags: [], saveMode: 'static' }
      await request('renderer', 'POST', '/prompts', { ...prompt, staticText: 'Write.' })
    },
  })
  // The test makes one block and one prompt, so the first item of a list is the one meant.
  const get = async <Item>(path: string) => {
    const { body } = await backEnd.request<Item[]>('renderer', 'GET', path)
    return body[0]!
  }
  // Looks up the id first and then changes the item as an AI app would, without the page taking
  // part.
  const byAiApp = async (path: string, patch: object) => {
    const { id } = await get<{ id: string }>(path)
    await backEnd.request('mcp', 'PATCH', `${path}/${id}`, patch)
  }
  const question = page.getByRole('alertdialog')

  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Edit block').click()
  await field(page, 'Text').fill('Be kind.')
  await field(page, 'Name').fill('Voice')
  // The name is changed only by the person, the tags only by the other side, and the text by both.
  // So the text alone needs a question, and the rest can be joined.
  await byAiApp('/blocks', { content: 'Be brief.\n\nSign.', tags: ['short'] })
  await page.keyboard.press('Control+s')
  await question.getByText('Yours: Be kind.').waitFor()
  await question.getByText('The other one: Be brief.').waitFor()
  // Escape gives up the whole save: the typed text is still in the form, and even the name, which
  // nobody disputes, is not stored.
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  assert.equal(await field(page, 'Text').innerText(), 'Be kind.')
  assert.equal((await get<Block>('/blocks')).name, 'Tone')

  // What is left can be taken along, and all else is saved.
  await page.keyboard.press('Control+s')
  // The person's text is copied before the other one is kept, as it won't be stored anywhere.
  await question.getByRole('radio', { name: 'Yours' }).click()
  await question.getByRole('button', { name: 'Copy' }).click()
  await question.getByRole('button', { name: 'Keep the other one' }).click()
  await page.getByRole('button', { name: 'Copy yours' }).waitFor()
  await button(page, 'Edit block').waitFor()
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Be kind.')
  // The stored block joins both sides: the name from the form, and the text and tags from the
  // other side.
  assert.partialDeepStrictEqual(await get<Block>('/blocks'), {
    name: 'Voice',
    content: 'Be brief.\n\nSign.',
    tags: ['short'],
  })

  // A form begins with what is stored by then, though nothing has told the list.
  const news = /\/libraries/
  // With these requests cut off, the page can't learn of the change by itself. The new text can
  // show up only if opening the form reads the block again.
  await page.route(news, (route) => route.abort())
  await byAiApp('/blocks', { content: 'Be exact.' })
  await button(page, 'Edit block').click()
  await field(page, 'Text').getByText('Be exact.').waitFor()
  // Needed again from here on, as the next steps rely on the page hearing of changes.
  await page.unroute(news)
  // What the person takes back is theirs no more.
  await page.keyboard.type('x')
  // The tag comes into the open form because the person hasn't touched the tags. The text doesn't,
  // because theirs now differs by the x.
  await byAiApp('/blocks', { content: 'Be short.', tags: ['new'] })
  await comeBack(page)
  await button(page, 'Remove new').waitFor()
  assert.equal(await field(page, 'Text').innerText(), 'Be exact.x')
  // Without the x the text is what the form began with, so it counts as unchanged and gives way to
  // the stored one.
  await page.keyboard.press('Backspace')
  await field(page, 'Text').getByText('Be short.').waitFor()

  // A text for a prompt that others have made of blocks is no text for nobody.
  await button(page, 'Prompts').click()
  await button(page, 'Letter').click()
  await button(page, 'Edit prompt').click()
  await field(page, 'Text').fill('Write to Ann.')
  const { id } = await get<Block>('/blocks')
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  // The prompt turns from one text into a reference to the block while its text is being edited.
  await byAiApp('/prompts', { saveMode: 'dynamic', blockRefs })
  await comeBack(page)
  await page.getByText('This was made of blocks meanwhile').waitFor()
  await page.keyboard.press('Control+s')
  // The other side has no text of its own now, so the question shows what its block says.
  await question.getByText('The other one: Be short.').waitFor()
  await question.getByRole('button', { name: 'Keep yours' }).click()
  await button(page, 'Edit prompt').waitFor()
  const { saveMode, staticText } = await get<Prompt>('/prompts')
  // Keeping the person's text also takes the prompt back from blocks to a single text.
  assert.deepEqual([saveMode, staticText], ['static', 'Write to Ann.'])
})

test('what others make of a built prompt is seen, asked about or left alone', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const block = (name: string) => ({ name, type: 'Task', content: `${name}.` })
      // The prompt is made from code and brings a block of its own, "Greet". "Sign" is made apart
      // from it and joins the prompt only later.
      const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks: [block('Greet')] })
      const prompt = { name: 'Letter', description: '', tags: [], saveMode: 'dynamic', code }
      await request('renderer', 'POST', '/prompts/from-code', prompt)
      await request('renderer', 'POST', '/blocks', block('Sign'))
    },
  })
  const { request } = backEnd
  const stored = async () => (await request<Prompt[]>('renderer', 'GET', '/prompts')).body[0]!
  const { id, blockRefs } = await stored()
  // The path of the block that the prompt refers to, used to change and read it without the
  // editor.
  const own = `/blocks/${blockRefs![0]!.blockId}`
  const question = page.getByRole('alertdialog')
  const card = page.locator('[data-canvas-entry]')

  await button(page, 'Prompts').click()
  await button(page, 'Letter').dblclick()
  await card.getByRole('button', { name: 'Edit block' }).click()
  await page.getByRole('dialog').getByRole('textbox', { name: 'Text' }).fill('Greet kindly.')
  await button(page, 'Done').click()
  // "Done" only closes the block's dialog. Nothing is stored before "Apply", so this change falls
  // in between and leads to the question.
  await request('mcp', 'PATCH', own, { content: 'Greet briefly.' })
  await button(page, 'Apply').click()
  await question.getByText('The other one: Greet briefly.').waitFor()
  await question.getByRole('button', { name: 'Keep yours' }).click()
  await question.waitFor({ state: 'detached' })
  // The save goes on after the question has closed. Reading before the page stops being busy could
  // still find the old text.
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]'))
  assert.equal((await request<Block>('renderer', 'GET', own)).body.content, 'Greet kindly.')

  // A card that is added while code is open is in the code, and in the prompt.
  await page.getByRole('radio', { name: 'Code' }).click()
  await button(page, 'Edit').click()
  await page.getByRole('region', { name: 'Blocks' }).getByText('Sign', { exact: true }).dblclick()
  // The quotation marks are part of what is looked for: they show that the block's text has
  // arrived in the code, not just in the list of blocks.
  await page.getByText('"Sign."').waitFor()
  // The prompt gets a new name while the code is open. The form never touched the name, so
  // applying must keep "Mail" and not put "Letter" back.
  await request('renderer', 'PATCH', `/prompts/${id}`, { name: 'Mail' })
  await button(page, 'Apply').click()
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]'))
  // The two empty objects ask for two references, whatever these hold.
  assert.partialDeepStrictEqual(await stored(), { name: 'Mail', blockRefs: [{}, {}] })

  // What is copied of a block is what is stored by then, though nothing has told the list.
  const sign = `/blocks/${(await stored()).blockRefs![1]!.blockId}`
  const news = /\/libraries/
  await page.route(news, (route) => route.abort())
  await request('mcp', 'PATCH', sign, { content: 'Sign kindly.' })
  // The click is passed as a function, so it is made by the helper that looks for the short-lived
  // "Copied" rather than before it.
  await showsBriefly(page, 'Copied', () => button(page, 'Copy').click())
  assert.match(await page.evaluate(() => navigator.clipboard.readText()), /"Sign kindly\."/)
  // A second change, so that the text read for the copy can't pass for the one that the conversion
  // has to read.
  await request('mcp', 'PATCH', sign, { content: 'Sign briefly.' })
  await page.getByRole('radio', { name: 'Visual' }).click()
  await button(page, 'Convert to embedded block').click()
  await card.getByText('Sign briefly.').waitFor()
  // Takes the conversion back before the next part, which deals with the stored reference to this
  // block.
  await page.getByRole('button', { name: 'Undo' }).first().click()
  await page.unroute(news)

  // What goes to others is asked about before it is saved there.
  const team = (await request<{ id: string }>('renderer', 'POST', '/libraries', { name: 'Sales' }))
    .body
  const move = { type: 'move', folderId: null, libraryId: team.id }
  const items = [
    { entityType: 'prompt', id },
    { entityType: 'block', id: (await stored()).blockRefs![1]!.blockId },
  ]
  // The name is typed while the prompt is still where it was. The move comes after, so the save
  // would carry the name into a library the person hasn't been asked about.
  await field(page, 'Prompt name').fill('Secret')
  await request('renderer', 'POST', '/items/change', { items, change: move })
  await button(page, 'Apply').click()
  await question.getByText('Save it in “Sales”?').waitFor()
  await question.getByRole('button', { name: 'Keep Editing' }).click()
  // Going on with editing must leave the stored prompt alone, so "Secret" has gone nowhere.
  assert.equal((await stored()).name, 'Mail')
  // The form takes no input until its save has been given up.
  const name = field(page, 'Prompt name')
  // A fill can come too early and not stick, so it is repeated until the field holds the value.
  // "Mail" is also the stored name, which leaves no change of the name in the form.
  do await name.fill('Mail')
  while ((await name.inputValue()) !== 'Mail')

  // One text in the place of the blocks has no cards.
  await request('renderer', 'PATCH', `/prompts/${id}`, { saveMode: 'static', staticText: 'Hi.' })
  await comeBack(page)
  // The editor for blocks has nothing to arrange now, so it gives way to a notice that leads to
  // the form for a single text.
  await page.getByText('“Mail” is one text now').waitFor()
  await button(page, 'Edit it').click()
  await field(page, 'Text').getByText('Hi.').waitFor()
})
