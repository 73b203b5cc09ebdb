import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { AiRun } from '../../src/shared/ai/runs.ts'
import type { BlockVersion, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { reaches } from '../support/keyboard.ts'
import { startModelServer } from '../support/modelServer.ts'
import { PATIENCE_MS } from '../support/patience.ts'

async function openBlock(t: TestContext) {
  const server = await startModelServer()
  t.after(() => server.close())
  let blockId = ''
  const app = await openApp(t, {
    async prepare({ request }) {
      const ask = (method: string, path: string, body?: object) =>
        request<{ id: string; ai: { models: object; extraModels: object } }>(
          'renderer',
          method,
          path,
          body,
        )
      await ask('PUT', '/ai/keys/openai-compatible', { baseUrl: server.address })
      const { ai } = (await ask('GET', '/settings')).body
      const models = { ...ai.models, 'openai-compatible': 'test' }
      const extraModels = { ...ai.extraModels, 'openai-compatible': ['another'] }
      await ask('PATCH', '/settings', { ai: { ...ai, models, extraModels } })
      const block = { type: 'Role', name: 'Editor', content: 'First line.\n\nKeep {{tone}}.' }
      blockId = (await ask('POST', '/blocks', block)).body.id
    },
  })
  const { page } = app
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('button', { name: 'Editor' }).first().click()
  return { ...app, server, blockId }
}

test('a suggestion is read as changes, accepted, undone and saved as such', async (t) => {
  const { page, server, backEnd, blockId } = await openBlock(t)
  await page.getByRole('button', { name: 'Edit block' }).click()
  const text = page.getByRole('textbox', { name: 'Text' })
  await text.waitFor()

  server.play('First line, better.\n\nKeep {{tone}}.', 'Without it.')
  await page.getByRole('button', { name: 'AI assist' }).click()
  await reaches(page, 'Run')
  await page.keyboard.press('1')
  await page.getByText('Before you use AI assist').waitFor()
  await page.getByText("Don't show this again").click()
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  const card = page.getByRole('region', { name: 'AI assist suggestion' })
  await card.getByText('First line, better.').waitFor()
  await card.getByRole('button', { name: 'Accept' }).and(page.locator(':enabled')).waitFor()
  const isInSight = (element: Element) =>
    document.elementFromPoint(0, 0) !== null &&
    element.contains(
      document.elementFromPoint(
        element.getBoundingClientRect().x + 20,
        element.getBoundingClientRect().y + 12,
      ),
    )
  assert.ok(await text.evaluate(isInSight), 'the text it is about can be read beside it')
  await card.getByRole('button', { name: 'Show changes' }).click()
  await card.getByText('Removed: First line.').waitFor()
  await card.getByRole('button', { name: 'Accept' }).click()
  await text.getByText('First line, better.').waitFor()
  await page.keyboard.press('Control+z')
  await text.getByText('First line.', { exact: true }).waitFor()
  await page.keyboard.press('Control+Shift+z')
  await text.getByText('First line, better.').waitFor()

  // The shortcut asks for a general improvement, and the person may say no.
  await page.keyboard.press('Control+Shift+a')
  await card.getByText('This suggestion leaves out {{tone}}.').waitFor()
  assert.equal(await page.evaluate(() => String(getSelection())), '', 'nothing is marked')
  await card.getByRole('button', { name: 'Discard' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('button', { name: 'Edit block' }).waitFor()

  const { body: versions } = await backEnd.request<BlockVersion[]>(
    'renderer',
    'GET',
    `/blocks/${blockId}/versions`,
  )
  assert.equal(versions[0].aiAssist?.model, 'test')
  const { body: activity } = await backEnd.request<{ recent: AiRun[]; outcomes: object }>(
    'renderer',
    'GET',
    '/ai/activity',
  )
  assert.partialDeepStrictEqual(activity, { outcomes: { accepted: 1, discarded: 1 } })

  await page.getByRole('button', { name: 'Edit block' }).click()
  await text.click()
  await page.keyboard.press('Control+Shift+a')
  await card.getByRole('button', { name: 'Accept' }).and(page.locator(':enabled')).waitFor()
  await backEnd.request('mcp', 'PATCH', `/blocks/${blockId}`, { content: 'By an app.' })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await card.getByText('Somebody else changed the text after you asked').waitFor()
})

test('what is typed for AI assist never lands in the text, whatever it begins with', async (t) => {
  const { page, server } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Edit block').click()
  const text = page.getByRole('textbox', { name: 'Text' })
  const written = await text.innerText()
  await text.click()
  await page.keyboard.press('Control+Shift+a')
  await page.getByText("Don't show this again").click()
  await button('Send').click()
  await button('Discard').and(page.locator(':enabled')).click()

  await button('AI assist').click()
  await reaches(page, 'Run')
  // As a French keyboard has it.
  await button('Run').dispatchEvent('keydown', { key: 'é', code: 'Digit2' })
  await page.keyboard.type('cris')
  const wish = page.getByRole('textbox', { name: 'What should change?' })
  assert.equal(await wish.inputValue(), 'cris')
  await wish.fill('')
  await button('Run').focus()
  // Without a pause, however slow the machine is.
  const session = await page.context().newCDPSession(page)
  const type = (key: string) =>
    session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key })
  await Promise.all([...'2 Sätze weniger'].map(type))
  assert.equal(await wish.inputValue(), '2 Sätze weniger')
  server.play('Shorter.')
  await page.keyboard.press('Enter')
  await button('Accept').waitFor()
  assert.equal(await text.innerText(), written)

  // By the figure alone, a suggestion is asked for, and the person goes on writing.
  await button('AI assist').click()
  await reaches(page, 'Run')
  await page.keyboard.press('2')
  await reaches(page, 'Text')
  await page.keyboard.type('Mine. ')
  await text.getByText('Mine.').waitFor()
  await button('AI assist').click()
  assert.equal(await wish.inputValue(), '')
  // Enter only says it sooner.
  await reaches(page, 'Run')
  const before = server.requests.length
  await page.keyboard.press('2')
  await page.keyboard.press('Enter')
  await t.waitFor(() => assert.ok(server.requests.length > before), { timeout: PATIENCE_MS })
  assert.doesNotMatch(JSON.stringify(server.requests.at(-1)?.body), /Instruction: 2"/)
})

test('where a long text comes back short, both lengths are told', async (t) => {
  const { page, server } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('New block').click()
  await page.getByRole('textbox', { name: 'Text' }).fill('Say helo. '.repeat(200))
  server.play('Say hello. [The rest stays the same.]')
  await page.keyboard.press('Control+Shift+a')
  await button('Send').click()
  await page.getByText('This suggestion has 37 characters, your text 2,000.').waitFor()
})

test('a suggestion for a new block is still there after its first save', async (t) => {
  const { page, server } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('New block').click()
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Greeting')
  await page.getByRole('textbox', { name: 'Text' }).fill('Say helo.')
  server.play('Say hello.')
  await page.keyboard.press('Control+Shift+a')
  await button('Send').click()
  const card = page.getByRole('region', { name: 'AI assist suggestion' })
  const accept = card.getByRole('button', { name: 'Accept' }).and(page.locator(':enabled'))
  await accept.waitFor()
  await page.keyboard.press('Control+s')
  await button('Edit block').click()
  await accept.click()
  await page.getByRole('textbox', { name: 'Text' }).getByText('Say hello.').waitFor()
})

test('a version is marked only while it holds something of the suggestion', async (t) => {
  const { page, server, backEnd, blockId } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const text = page.getByRole('textbox', { name: 'Text' })
  const versions = async () =>
    (await backEnd.request<BlockVersion[]>('renderer', 'GET', `/blocks/${blockId}/versions`)).body
  for (const isRedone of [false, true]) {
    await button('Edit block').click()
    server.play(`Another, ${isRedone}.`)
    await button('AI assist').click()
    await button('Run').click()
    await button('Send').click()
    await button('Accept').and(page.locator(':enabled')).click()
    await text.getByText(`Another, ${isRedone}.`).waitFor()
    await page.keyboard.press('Control+z')
    await text.getByText('First line.').waitFor()
    if (isRedone) {
      await page.keyboard.press('Control+Shift+z')
      await text.getByText(`Another, ${isRedone}.`).waitFor()
      // What was closed without saving comes back with it.
      await page.keyboard.press('Escape')
      await button('Bring it back').click()
      await text.click()
    }
    await page.keyboard.press('Control+End')
    await page.keyboard.type(' My own.')
    await button('Save').click()
    await button('Edit block').waitFor()
    assert.equal((await versions())[0].aiAssist?.model, isRedone ? 'test' : undefined)
  }
})

test('a key in the menu of models sends nothing, and after each step the text has the keyboard', async (t) => {
  const { page, server } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Edit block').click()
  await button('AI assist').click()
  await button('Model').click()
  await page.locator('[role=menu]:focus, [role=menu] :focus').waitFor()
  await page.keyboard.press('1')
  await page.keyboard.press('Escape')
  server.play('Another.')
  await button('Run').click()
  await button('Send').click()
  await button('Discard').and(page.locator(':enabled')).waitFor()
  const question = page.getByRole('dialog', { name: 'Before you use AI assist' })
  // It waits for the person's decision, also when they leave the text for a while.
  await question.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await button('Edit block').click()
  await button('Discard').waitFor()
  // And when they ask for another, but don't send it. Their words wait, too.
  const wish = page.getByRole('textbox', { name: 'What should change?' })
  await button('AI assist').click()
  await reaches(page, 'Run')
  await page.keyboard.type('5 lines, short')
  await wish.press('Escape')
  await button('AI assist').click()
  await button('Run').click()
  await question.getByRole('button', { name: 'Cancel' }).click()
  // And when they leave before the other one is there.
  server.play({ says: ['Half a'], ends: 'never' })
  await button('AI assist').click()
  await reaches(page, 'Run')
  await page.keyboard.type('er')
  assert.equal(await wish.inputValue(), '5 lines, shorter')
  await button('Run').click()
  await button('Send').click()
  await page.getByText('Half a').waitFor()
  await question.waitFor({ state: 'detached' })
  await button('Cancel').click()
  await button('Edit block').click()
  await page.getByText('Another.', { exact: true }).waitFor()
  await button('Discard').click()
  await page.keyboard.type('Typed on')
  await page.getByRole('textbox', { name: 'Text' }).getByText('Typed on').waitFor()

  // Escape ends what is being written, not the edit. Whoever leaves is told that it won't come.
  for (const isLeft of [false, true]) {
    server.play({ says: ['Half a'], ends: 'never' })
    await button('AI assist').click()
    await button('Run').click()
    await button('Send').click()
    await button('Discard').and(page.locator(':disabled')).waitFor()
    await question.waitFor({ state: 'detached' })
    if (isLeft) break
    await page.keyboard.press('Escape')
    await page.getByText('You stopped this early').waitFor()
  }
  await button('Prompts').click()
  await button('Discard Changes').click()
  await page.getByRole('alert').getByText('You left before its answer was there.').waitFor()
  await button('Blocks').click()
  await page.getByRole('button', { name: 'Editor' }).first().click()
  await button('Edit block').click()
  await page.getByRole('textbox', { name: 'Text' }).getByText('First line.').waitFor()
  assert.equal(await button('Discard').count(), 0, 'what was discarded stays away')
})

test('an evaluation stands above the item, and a failure tells what to do', async (t) => {
  const { page, server, backEnd, blockId } = await openBlock(t)
  const acknowledge = () => page.getByRole('button', { name: 'Send', exact: true }).click()
  const part = { says: ['8 out of 10. Clear.'], finish: 'filter' as const }
  server.play(part, { status: 401, message: 'Invalid key' })
  await page.getByRole('button', { name: 'Evaluate' }).click()
  await page.getByRole('button', { name: 'Run' }).click()
  await acknowledge()
  const card = page.getByRole('region', { name: 'Evaluation' })
  await card.getByText('8 out of 10. Clear.').waitFor()
  const partly = card.getByText('stopped the answer, so it is only part of a grade.')
  await partly.waitFor()

  await page.getByRole('button', { name: 'Evaluate' }).click()
  await page.getByRole('button', { name: 'Run' }).click()
  const question = page.getByRole('dialog', { name: 'Before you use AI assist' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await partly.waitFor()
  await backEnd.request('mcp', 'PATCH', `/blocks/${blockId}`, { content: 'By an app.' })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await card.getByText('The text has changed since. Evaluate it again.', { exact: true }).waitFor()

  await page.getByRole('button', { name: 'Evaluate' }).click()
  await page.getByText('Privacy', { exact: true }).click()
  await page.getByText('Sends the text to OpenAI-compatible server.').waitFor()
  await page.getByRole('button', { name: 'Run' }).click()
  await acknowledge()
  await page.getByRole('alert').getByText('Invalid key').waitFor()
  await card.waitFor({ state: 'detached' })

  // A refusal in words is none either.
  server.play({ says: ["I can't help with that."], finish: 'refusal' })
  await page.getByRole('button', { name: 'Evaluate' }).click()
  await page.getByRole('button', { name: 'Run' }).click()
  await acknowledge()
  await page.getByRole('alert').getByText("declined this text: “I can't help").waitFor()
  await card.waitFor({ state: 'detached' })
})

test('a prompt built with AI says so in its version, and a new library block in its own', async (t) => {
  const { page, server, backEnd } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Build').click()
  await page.getByRole('textbox', { name: 'Prompt name' }).fill('Letter')
  server.play('Of the prompt, better.', 'Of the library, better.')
  for (const [index, name] of ['Of the prompt', 'Of the library'].entries()) {
    await button('Embedded Block').click()
    await reaches(page, 'New block name')
    await page.keyboard.type(name)
    const card = page.getByRole('listitem', { name, exact: true })
    await card.getByRole('textbox', { name: 'Text' }).click()
    await page.keyboard.type('First words')
    if (index === 1) await card.getByRole('checkbox', { name: 'Save to Block Library' }).click()
    await card.getByRole('button', { name: 'AI assist' }).click()
    await reaches(page, 'Run')
    await page.keyboard.press('Enter')
    await button('Send').click()
    const suggestion = page.getByRole('region', { name: 'AI assist suggestion' })
    await suggestion.getByText(`${name}, better.`).waitFor()
    await suggestion.getByRole('button', { name: 'Accept' }).click()
  }
  await button('Apply').click()
  await button('Update Prompt').waitFor()

  const read = async <Body>(path: string) =>
    (await backEnd.request<Body>('renderer', 'GET', path)).body
  const [prompt] = await read<Prompt[]>('/prompts')
  const [own, library] = prompt.blockRefs!.map(({ blockId }) => blockId)
  const markers = async (path: string) =>
    (await read<BlockVersion[]>(`${path}/versions`)).map(({ aiAssist }) => aiAssist?.model)
  assert.deepEqual(await markers(`/prompts/${prompt.id}`), ['test'])
  assert.deepEqual(await markers(`/blocks/${own}`), [undefined])
  assert.deepEqual(await markers(`/blocks/${library}`), ['test'])
})

test('a failure in a dialog is read and answered there, and a click beside it costs no text', async (t) => {
  const { page, server } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Build').click()
  await page.getByRole('group', { name: 'Editor', exact: true }).dblclick()
  await page
    .getByRole('listitem', { name: 'Editor', exact: true })
    .getByRole('button', { name: 'Edit block' })
    .click()
  const dialog = page.getByRole('dialog')
  const text = dialog.getByRole('textbox', { name: 'Text' })
  await text.click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' My own.')
  const failure = page.getByRole('alert').filter({ hasText: "AI assist didn't work" })
  for (const name of ['Dismiss', 'Open Settings → AI & connected apps']) {
    server.play({ status: 401, message: 'Invalid key' })
    await dialog.getByRole('button', { name: 'AI assist' }).click()
    await button('Run').click()
    await button('Send').click()
    await failure.getByText('Invalid key').waitFor()
    await failure.getByRole('button', { name }).click()
    if (name !== 'Dismiss') continue
    await failure.waitFor({ state: 'detached' })
    await page.mouse.click(5, 400)
    await text.getByText('My own.').waitFor()
  }
  const question = page.getByRole('alertdialog')
  for (const about of ["the edits you've made to this block", 'the blocks and tags']) {
    await question.getByText(about).waitFor()
    await button('Discard Changes').click()
  }
  await page.getByRole('heading', { name: 'AI & connected apps', exact: true }).first().waitFor()
})

test('a document is improved, undone and saved like a block, and a Skill keeps its variables', async (t) => {
  const { page, server, backEnd } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Prompts').click()
  await button('New').click()
  await page.getByRole('menuitem', { name: 'Document', exact: true }).click()
  await page.getByRole('textbox', { name: 'Document name' }).fill('Returns')
  const text = page.getByRole('textbox', { name: 'Markdown', exact: true })
  await text.fill('# Returns\n\nBring it back.')
  server.play(
    { says: ['# Returns\n\nBring it'], finish: 'length' },
    '# Returns\n\nBring it back within 30 days.',
  )
  const suggestion = page.getByRole('region', { name: 'AI assist suggestion' })
  const improve = async () => {
    await button('AI assist').click()
    await reaches(page, 'Run')
    await page.keyboard.press('Enter')
    await button('Send').click()
  }
  // Half a document can be read, but not taken for the whole one.
  await improve()
  await page.getByRole('alert').getByText('ran out of room').waitFor()
  await suggestion.getByText('Bring it').waitFor()
  await button('Copy text').waitFor()
  assert.equal(await button('Accept').count(), 0)

  await improve()
  await suggestion.getByText('30 days').waitFor()
  await button('Accept').click()
  assert.match(await text.inputValue(), /30 days/)
  assert.equal(await text.evaluate((it: HTMLTextAreaElement) => it.selectionEnd), 0)
  await page.keyboard.press('Control+z')
  assert.equal(await text.inputValue(), '# Returns\n\nBring it back.')
  await page.keyboard.press('Control+Shift+z')
  await page.keyboard.press('Control+s')
  await button('Edit document')
    .or(page.getByRole('heading', { name: 'Returns', level: 2 }))
    .first()
    .waitFor()
  const read = async <Body>(path: string) =>
    (await backEnd.request<Body>('renderer', 'GET', path)).body
  const [prompt] = await read<Prompt[]>('/prompts')
  const [version] = await read<BlockVersion[]>(`/prompts/${prompt.id}/versions`)
  assert.equal(version.aiAssist?.model, 'test')

  // What a Skill names in braces is filled in, unlike that of a document.
  await button('Prompts').click()
  await button('New').click()
  await page.getByRole('menuitem', { name: 'Skill', exact: true }).click()
  await page.getByRole('textbox', { name: 'Instructions', exact: true }).fill('Ask {{who}} first.')
  server.play('Ask first.')
  await improve()
  await suggestion.getByText('This suggestion leaves out {{who}}.').waitFor()
})

test('an OpenAI that nobody has chosen is no reason for a question', async (t) => {
  const { page } = await openBlock(t)
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  await page.getByRole('textbox', { name: 'Message' }).fill('Hello')
  await page.keyboard.press('Enter')
  await page.getByText('OK', { exact: true }).waitFor()
})

test('where the chosen default is gone, nothing goes to another provider without a question', async (t) => {
  const { page, server, backEnd } = await openBlock(t)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const { request } = backEnd
  const message = page.getByRole('textbox', { name: 'Message' })
  const dialog = page.getByRole('dialog')
  const askInChat = async (missing: string) => {
    await button('Chat & Browse').click()
    await message.fill('Hello')
    await page.keyboard.press('Enter')
    await dialog.getByText(missing).waitFor()
    await button('Cancel').click()
    assert.equal(await message.inputValue(), 'Hello')
    assert.equal(server.requests.length, 0)
  }
  const settings = await request<{ ai: object }>('renderer', 'GET', '/settings')
  const noticeAcknowledged = { chosen: ['openai-compatible'], insteadOfLocal: [] }
  const ai = { ...settings.body.ai, defaultProvider: 'local', noticeAcknowledged }
  await request('renderer', 'PATCH', '/settings', { ai })
  await page.reload()

  await button('Blocks').click()
  await page.getByRole('button', { name: 'Editor' }).first().click()
  await button('Edit block').click()
  await page.getByRole('textbox', { name: 'Text' }).click()
  await page.keyboard.press('Control+Shift+a')
  const missing = "Your default, Local model, isn't downloaded on this computer."
  await dialog.getByText(missing).waitFor()
  await button('Cancel').click()

  await askInChat(missing)
  await page.keyboard.press('Enter')
  await page.getByText("Don't show this again").click()
  await dialog.getByRole('button', { name: 'Send', exact: true }).click()
  await page.getByText('OK', { exact: true }).waitFor()
})
