import assert from 'node:assert/strict'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, ExpectedOutput, Note } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { reaches } from '../support/keyboard.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const inDialog = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name, exact: true })

test('a block from its first word to the copied prompt', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare(backEnd) {
      const add = (variable: object) =>
        backEnd.request('renderer', 'POST', '/variables', { value: '', ...variable })
      await add({ name: 'company', value: 'Harbour Bikes' })
      await add({ name: 'customer', runtime: true })
    },
  })
  const storedBlock = async () => {
    const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
    assert.equal(body.length, 1)
    return body[0]!
  }

  // Written with formatting and a variable, and saved.
  await button(page, 'Blocks').click()
  await button(page, 'New block').first().click()
  await page.keyboard.type('Answer')
  await page.locator('.text-editor').click()
  await page.keyboard.type('You write for {{comp')
  await button(page, '{{company}}').waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.type('. Be ')
  await page.keyboard.press('Control+b')
  await page.keyboard.type('kind')
  await page.keyboard.press('Control+b')
  await page.keyboard.type('.')
  await page.keyboard.press('Enter')
  await button(page, 'Bullet list').click()
  await page.keyboard.type('Greet {{customer}}')
  await button(page, 'Save').click()
  await button(page, 'Edit block').click()
  const text = 'You write for {{company}}. Be **kind**.\n\n- Greet {{customer}}'
  assert.equal((await storedBlock()).content, text)

  // A change can't be lost by a click, and makes a version that the first one can replace again.
  await page.locator('.text-editor').fill('Something else')
  await button(page, 'New block').click()
  await button(page, 'Keep Editing').click()
  await page.keyboard.press('Control+s')
  await button(page, 'Version history').click()
  const versions = page.getByRole('dialog').getByRole('article')
  await versions.nth(1).getByText('Be kind.').waitFor()
  await versions.first().getByText('Current').waitFor()
  await versions.first().getByText('Something else').waitFor()
  // It is copied as it was then, without the struck-out words.
  const copies = async () => {
    await versions.locator('p:has(del)').evaluate((text) => getSelection()!.selectAllChildren(text))
    await page.keyboard.press('Control+c')
    assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Something else')
  }
  // Until the code for it has been loaded, the browser copies.
  await t.waitFor(copies, { timeout: PATIENCE_MS })
  await versions.nth(1).getByRole('button', { name: 'Restore' }).click()
  await versions.nth(2).waitFor()
  await inDialog(page, 'Close').click()
  assert.equal((await storedBlock()).content, text)

  await button(page, 'Add comment').click()
  await page.getByPlaceholder('Your name (optional)').fill('Ann')
  await page.getByPlaceholder('Add a comment…').fill('Works well.')
  await page.route('**/notes', (route) => route.abort(), { times: 1 })
  await inDialog(page, 'Save').click()
  await page.getByText('That didn’t work. Try again.').waitFor()
  await reaches(page, 'Save')
  // What is typed while it is saved would be lost with the form.
  const saving = await holdAnswers(page, 'POST', '/**/notes')
  await page.keyboard.press('Enter')
  await saving.asked
  const comment = page.getByPlaceholder('Add a comment…')
  await comment.press('x')
  assert.equal(await comment.inputValue(), 'Works well.')
  saving.end('answer')
  // What is deleted by keyboard doesn't take the focus along.
  await page.getByRole('button', { name: /^Ann · .*Works well\.$/ }).press('Enter')
  await inDialog(page, 'Delete').press('Enter')
  await inDialog(page, 'Delete').press('Enter')
  await reaches(page, 'Answer')

  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await page.getByLabel('AI Tool').fill('Tool')
  await page.getByLabel('Model').fill('M1')
  const file = { name: 'reply.txt', mimeType: 'text/plain', buffer: Buffer.from('Dear Bo') }
  await page.locator('input[type=file]').setInputFiles(file)
  const adding = await holdAnswers(page, 'POST', '/**/expected-outputs')
  await button(page, 'Save').click()
  await adding.asked
  await page.getByLabel('Model').press('x')
  assert.equal(await page.getByLabel('Model').inputValue(), 'M1')
  adding.end('answer')
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('link', { name: 'reply.txt (7 B)' }).click(),
  ])
  assert.equal(download.suggestedFilename(), 'reply.txt')
  await button(page, 'Add result').click()
  await page.getByLabel('AI Tool').fill('Tool')
  await page.getByLabel('Model').fill('M1')
  await page.locator('input[type=file]').setInputFiles('src/ui/public/favicon.png')
  await button(page, 'Save').click()
  await button(page, 'View favicon.png full size').click()
  const picture = page.getByRole('img', { name: 'favicon.png' })
  assert.ok(await picture.evaluate((image: HTMLImageElement) => image.decode().then(() => true)))
  await page.getByRole('dialog').getByRole('link', { name: 'favicon.png' }).waitFor()
  await inDialog(page, 'Close').click()
  // A scanner's picture, which no browser draws.
  await button(page, 'Add result').click()
  await page.getByLabel('AI Tool').fill('Tool')
  await page.getByLabel('Model').fill('M1')
  const scan = { name: 'scan.tiff', mimeType: 'image/tiff', buffer: Buffer.from('II*') }
  await page.locator('input[type=file]').setInputFiles(scan)
  await button(page, 'Save').click()
  await page.getByRole('link', { name: 'scan.tiff (3 B)' }).waitFor()
  const pane = page.getByRole('region', { name: 'Answer' })
  await pane.getByRole('button', { name: 'Delete' }).press('Enter')
  await pane.getByRole('button', { name: 'Cancel' }).press('Enter')
  await reaches(page, 'Delete')

  // Copied with the value that it asks for.
  await button(page, 'Copy to Clipboard').click()
  await page.getByLabel('customer').fill('Bo & Co')
  await showsBriefly(page, 'Copied', () => page.keyboard.press('Enter'))
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const pasted = await paste(page)
  assert.equal(pasted.plain, 'You write for Harbour Bikes. Be kind.\n\n- Greet Bo & Co')
  const rich =
    '<p>You write for Harbour Bikes. Be <strong>kind</strong>.</p>\n<ul>\n<li>Greet Bo &amp; Co</li>\n</ul>\n'
  // The browser makes a page of it.
  assert.equal(pasted.html, `<html><head></head><body>${rich}</body></html>`)
})

test('a result is saved where it is written, and with its block', async (t) => {
  const { page, backEnd } = await openApp(t)
  const { keyboard } = page
  const text = page.getByRole('textbox', { name: 'Text' })
  const results = async () => {
    const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
    const path = `/blocks/${body[0]?.id}/expected-outputs`
    const { body: stored } = await backEnd.request<ExpectedOutput[]>('renderer', 'GET', path)
    return stored.map(({ content }) => content)
  }
  async function write(result: string) {
    await button(page, 'Add result').click()
    await keyboard.type(result)
    await page.getByLabel('AI Tool').fill('Tool')
    await page.getByLabel('Model').fill('M1')
  }

  await button(page, 'Blocks').click()
  await button(page, 'New block').first().click()
  await keyboard.type('Tone')
  await text.fill('Be calm.')
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await keyboard.type('one')
  for (const lacking of ['AI Tool', 'Model']) {
    await keyboard.press('Control+s')
    await reaches(page, lacking)
    await keyboard.type('x')
  }
  await keyboard.press('Control+s')
  await page.getByText('Saves with this block.').waitFor()
  await reaches(page, 'Add result')
  await write('two')
  await text.press('Control+s')
  await button(page, 'Edit block').waitFor()
  assert.deepEqual(await results(), ['two', 'one'])

  await button(page, 'Expected Output (2)').click()
  await write('three')
  await keyboard.press('Control+s')
  await reaches(page, 'Add result')
  assert.equal((await results())[0], 'three')
  await button(page, 'Edit block').click()
  await keyboard.type(' Be kind.')
  await button(page, 'Expected Output (3)').click()
  await write('four')

  // One that can't be saved keeps the form, with the caret where it was.
  const refused = await holdAnswers(page, 'POST', '/**/expected-outputs')
  await text.press('Control+s')
  await refused.asked
  refused.end('refuse')
  await reaches(page, 'Model')
  const slow = await holdAnswers(page, 'POST', '/**/expected-outputs')
  await keyboard.press('Control+s')
  await slow.asked
  await text.press('Control+s')
  slow.end('answer')
  await button(page, 'Edit block').waitFor()
  assert.equal((await results())[0], 'four')
})

test('nothing is lost to a quick save or a slow one', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const tone = { name: 'Tone', type: 'Role', content: 'Be calm.', tags: [] }
      await request('renderer', 'POST', '/blocks', tone)
      const other = { name: 'Other', description: '', tags: ['voices'], saveMode: 'static' }
      await request('renderer', 'POST', '/prompts', { ...other, staticText: 'x' })
    },
  })
  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Edit block').click()
  const tags = page.getByRole('combobox', { name: 'Tags' })
  await tags.fill('half a')
  await page.keyboard.press('Escape') // takes back the tag alone, and not the form
  await tags.fill('voice')
  await page.getByRole('option', { name: 'voices' }).waitFor()
  await page.keyboard.press('Control+s')
  await button(page, 'Edit block').waitFor()
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(body[0]!.tags, ['voice'], 'saved from within the box that it was typed in')

  // Nor does a click take what is typed into the small forms of the pane.
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await page.getByLabel('AI Tool').fill('Tool')
  await button(page, 'Edit block').click()
  await button(page, 'Keep Editing').click()
  assert.equal(await page.getByLabel('AI Tool').inputValue(), 'Tool')
  await button(page, 'New block').click()
  await button(page, 'Discard Result').click()
  await button(page, 'Cancel').click()

  // Once a block is stored, lists that can't be read again are no reason to store it twice.
  const lists = /blocks\?news/
  await page.route(lists, (route) => route.abort())
  await button(page, 'New block').click()
  await page.keyboard.type('Once')
  await page.getByRole('textbox', { name: 'Text' }).fill('x')
  await page.keyboard.press('Control+s')
  await page.getByText("This block couldn't be read.").waitFor()
  await page.unroute(lists)
  await button(page, 'Try again').click()
  await page.getByRole('heading', { name: 'Once', level: 2 }).waitFor()

  // A new block that is saved late doesn't take the place of what is edited by then.
  const created = await holdAnswers(page, 'POST', '/blocks?*')
  await button(page, 'New block').click()
  await page.keyboard.type('Late')
  await page.getByRole('textbox', { name: 'Text' }).fill('x')
  await page.keyboard.press('Control+s')
  await button(page, 'Tone').click()
  await button(page, 'Discard Draft').click()
  await button(page, 'Edit block').click()
  created.end('answer')
  await button(page, 'Late').waitFor()
  const text = page.getByRole('textbox', { name: 'Text' })
  assert.equal(await text.innerText(), 'Be calm.')

  // What another computer or an AI app deletes meanwhile stays on screen, to be copied.
  await text.fill('Be calm, and kind.')
  await backEnd.request('mcp', 'DELETE', `/blocks/${body[0]!.id}`)
  await page.keyboard.press('Control+s')
  await button(page, 'Keep Editing').click()
  await page.getByText(/^This block was deleted meanwhile, so/).waitFor()
  assert.equal(await text.innerText(), 'Be calm, and kind.')
  await page.keyboard.press('Control+s')
  await button(page, 'Bring it back').click()
  await button(page, 'Edit block').waitFor()
  await page.getByText('Be calm, and kind.').first().waitFor()

  // Whoever only reads it hears of it with the next click, if nothing has told the list before.
  const news = /\/libraries/
  await page.route(news, (route) => route.abort())
  await backEnd.request('mcp', 'DELETE', `/blocks/${body[0]!.id}`)
  await page.getByRole('region', { name: 'Tone' }).getByLabel('Add to favorites').click()
  await page.getByText('This block was deleted meanwhile.').waitFor()
  await page.unroute(news)
  await button(page, 'OK').click()
  await page.getByText('“Tone” was deleted').waitFor()
})

test('what an AI app writes while a person edits isn’t taken back unseen', async (t) => {
  let id = ''
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const block = { name: 'Tone', type: 'Role', content: 'Be calm.' }
      id = (await request<Block>('renderer', 'POST', '/blocks', block)).body.id
    },
  })
  const comeBack = () => page.evaluate(() => window.dispatchEvent(new Event('focus')))
  async function changeByAiApp(patch: object) {
    await backEnd.request('mcp', 'PATCH', `/blocks/${id}`, patch)
    await comeBack()
  }
  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Edit block').click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Voice')
  await changeByAiApp({ content: 'Be brief.', tags: ['short'] })
  // Whatever the person hasn't touched is as it is stored.
  const text = page.getByRole('textbox', { name: 'Text' })
  await text.getByText('Be brief.').waitFor()
  assert.ok(await button(page, 'Undo').isDisabled(), 'the person did nothing')
  await text.fill('Be kind.')
  await changeByAiApp({ content: 'Be quick.' })
  await page.keyboard.press('Control+s')
  await button(page, 'Keep yours').click()
  await button(page, 'Edit block').waitFor()
  const [saved] = (await backEnd.request<Block[]>('renderer', 'GET', '/blocks')).body
  assert.deepEqual([saved!.name, saved!.content, saved!.tags], ['Voice', 'Be kind.', ['short']])

  // Results and comments of others come in, too, and leave in their place what is being read.
  const addResult = (content: string) =>
    backEnd.request('mcp', 'POST', `/blocks/${id}/expected-outputs`, {
      ...{ content, aiTool: 'Tool', aiModel: 'M1', attachment: null },
    })
  await addResult('Dear Ann')
  const comment = { content: 'Too short.', author: null }
  const { body: note } = await backEnd.request<Note>('mcp', 'POST', `/blocks/${id}/notes`, comment)
  await comeBack()
  await button(page, 'Expected Output (1)').click()
  await page.getByText('Dear Ann').waitFor()
  await addResult('Dear Bo')
  await comeBack()
  await page.getByText('Entry 1 of 2').waitFor()
  assert.ok(await page.getByText('Dear Ann').isVisible())

  await button(page, 'Comments (1)').click()
  await page.getByRole('button', { name: /Too short\.$/ }).click()
  const commentBox = page.getByPlaceholder('Add a comment…')
  await commentBox.fill('Too long.')
  await backEnd.request('mcp', 'DELETE', `/notes/${note.id}`)
  await inDialog(page, 'Save').click()
  await page.getByText(/^This comment was deleted meanwhile/).waitFor()
  await inDialog(page, 'Cancel').click()
  // While one is saved its form stays: closed later, it would take the next one along.
  const saving = await holdAnswers(page, 'POST', '/blocks/*/notes')
  await button(page, 'Add comment').click()
  await commentBox.fill('Just right.')
  await inDialog(page, 'Save').click()
  await saving.asked
  await page.keyboard.press('Escape')
  assert.equal(await page.getByText('Discard your comment?').count(), 0)
  saving.end('answer')
  await page.getByRole('button', { name: /Just right\.$/ }).waitFor()
})

test('the keys go to the text that the person is writing', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'company', value: 'Harbour Bikes' })
      await request('renderer', 'POST', '/blocks', {
        ...{ name: 'Tone', type: 'Role', content: 'Be calm.', tags: [] },
      })
    },
  })
  const { keyboard } = page
  const text = page.getByRole('textbox', { name: 'Text' })
  await button(page, 'Blocks').click()
  await button(page, 'Tone').waitFor()

  // From the name on to the text; Save isn't held up by what is offered there.
  await keyboard.press('Control+n')
  await keyboard.type('Greeting')
  await keyboard.press('Enter')
  await keyboard.type('We are {{comp')
  await button(page, '{{company}}').waitFor()
  await keyboard.press('Control+s')
  await button(page, 'Edit block').waitFor()
  const { body } = await backEnd.request<Block[]>('renderer', 'GET', '/blocks')
  assert.equal(body.find(({ name }) => name === 'Greeting')?.content, 'We are {{comp')

  // Also from a menu, which has the focus itself; and after a question, which had it.
  await button(page, 'Tone').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Edit' }).press('Enter')
  await keyboard.type(' Be')
  await button(page, 'Greeting').click()
  await page.getByText('Discard your changes?').waitFor()
  await keyboard.press('Enter')
  await keyboard.type(' kind.')
  assert.equal(await text.innerText(), 'Be calm. Be kind.')

  // What is being saved doesn't change, and after a refusal the writing goes on at the caret.
  const saved = await holdAnswers(page, 'PATCH', '/blocks/*')
  await keyboard.press('Control+s')
  await saved.asked
  await keyboard.type('no')
  await keyboard.press('Control+s')
  saved.end('refuse')
  await page.getByText('Refused by the test.').waitFor()
  await keyboard.type(' Thanks.')
  assert.equal(await text.innerText(), 'Be calm. Be kind. Thanks.')
  await keyboard.press('Control+s')

  // A comment isn't lost to the key that closes its dialog, and the dialog keeps the shortcuts.
  await button(page, 'Add comment').click()
  await keyboard.type('Half a')
  await keyboard.down('Escape')
  await page.getByText('Discard your comment?').waitFor()
  await keyboard.down('Escape') // as it comes from a key that is held
  await keyboard.up('Escape')
  await keyboard.press('Enter')
  const consumed = await noteConsumedKeys(page)
  for (const key of ['Control+n', 'Control+a', 'End']) await keyboard.press(key)
  await keyboard.type(' comment')
  assert.deepEqual(await consumed(), ['n'])
  assert.equal(await page.getByPlaceholder('Add a comment…').inputValue(), 'Half a comment')
  await keyboard.press('Escape')
  await button(page, 'Discard Comment').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await keyboard.press('Enter')
  assert.equal(await page.getByPlaceholder('Add a comment…').inputValue(), '')
  await keyboard.type('A comment')
  await keyboard.press('Control+s')
  await button(page, 'Comments (1)').waitFor()
})

/** Notes the keys that the browser gets no more to see, from now on. */
async function noteConsumedKeys(page: Page) {
  const keys = await page.evaluateHandle(() => {
    const consumed: string[] = []
    window.addEventListener('keydown', (event) => {
      if (event.defaultPrevented) consumed.push(event.key)
    })
    return consumed
  })
  return () => keys.jsonValue()
}

/** What another application gets on Ctrl+V. */
async function paste(page: Page) {
  const pasted = page.evaluate(async () => {
    const { promise, resolve } = Promise.withResolvers<ClipboardEvent>()
    window.addEventListener('paste', resolve, { once: true })
    const data = (await promise).clipboardData!
    return { plain: data.getData('text/plain'), html: data.getData('text/html') }
  })
  await page.getByPlaceholder('Search…').press('Control+v')
  return pasted
}

test('a block whose text is damaged says so, and gets it back from its history', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request, dataFolder }) {
      await request('renderer', 'POST', '/blocks', { type: 'Role', name: 'Reader', content: 'Hi.' })
      await request('renderer', 'POST', '/blocks', { type: 'Role', name: 'Other', content: 'Bye.' })
      const db = new DatabaseSync(join(dataFolder, 'brindlewick.db'))
      db.exec("UPDATE blocks SET content = substr(content, 1, 40) || 'x' WHERE name = 'Reader'")
      db.close()
    },
  })
  await button(page, 'Blocks').click()
  await page.getByText('Bye.').waitFor()
  await button(page, 'Reader').click()
  await page.getByRole('alert').getByText('This block’s text is damaged').waitFor()
  assert.equal(await button(page, 'Edit block').count(), 0)
  await button(page, 'Reader').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'History', exact: true }).click()
  await inDialog(page, 'Restore').click()
  await page.getByRole('dialog').getByText('Current', { exact: true }).waitFor()
  await inDialog(page, 'Close').click()
  await button(page, 'Edit block').waitFor()
  await page.getByText('Hi.').first().waitFor()
})

test('the first items show before all have been read; what needs them all waits', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      for (const name of ['Zebra', 'émigré', 'Apple', 'banana']) {
        await request('renderer', 'POST', '/blocks', { name, type: 'Role', content: `${name}!` })
      }
      const prompt = { name: 'Zoo', description: '', tags: [], saveMode: 'static' }
      await request('renderer', 'POST', '/prompts', prompt)
    },
  })
  const reading = await holdAnswers(page, 'GET', '/blocks?news=')
  await page.reload()
  await reading.asked
  await button(page, 'Prompts').click()
  await page.locator('main [aria-busy=true]').getByText('Zoo').waitFor()
  await button(page, 'Blocks').click()
  const shown = page.locator('main [role=group][data-row]')
  await shown.getByText('Apple!').waitFor()
  const names = () => shown.evaluateAll((tiles) => tiles.map((tile) => tile.ariaLabel))
  assert.deepEqual(await names(), ['Apple', 'banana', 'émigré', 'Zebra'])
  // What is typed into the search finds its rows among all of them.
  await page.keyboard.press('Control+f')
  await page.keyboard.type('ze')
  assert.equal((await names()).length, 4)

  reading.end('answer')
  await shown.getByText('Apple!').waitFor({ state: 'detached' })
  assert.deepEqual(await names(), ['Zebra'])
  // The next search takes its place, begun within the field or elsewhere.
  for (const [query, found] of [
    ['ém', 'émigré'],
    ['ban', 'banana'],
  ]) {
    await page.keyboard.press('Control+f')
    await page.keyboard.type(query)
    await shown.getByText(`${found}!`).waitFor()
    await page.getByRole('heading', { name: 'Blocks', level: 1 }).click()
  }
})

test('who deletes a block reads which archived prompts use it', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      const add = async (path: string, item: object) =>
        (await request<{ id: string }>('renderer', 'POST', path, item)).body.id
      const blockId = await add('/blocks', { type: 'Role', name: 'Tone', content: 'Kind' })
      const blockRefs = [{ blockId, includeName: false, includeType: false }]
      const prompt = { name: 'Answer', description: '', tags: [], saveMode: 'dynamic', blockRefs }
      await add(`/prompts/${await add('/prompts', prompt)}/archive`, {})
    },
  })
  await button(page, 'Blocks').click()
  await page.getByRole('button', { name: 'Tone' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('listitem').getByText('Answer').waitFor()
})
