import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { ListedBlock, Prompt, Variable } from '../../src/shared/items.ts'
import { type AppOptions, openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { startModelServer } from '../support/modelServer.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const messageBox = (page: Page) => page.getByRole('textbox', { name: 'Message' })
const holdsMessage = (page: Page, text: string) =>
  page.waitForFunction((text) => document.querySelector('textarea')?.value === text, text)

/** The chat screen, with a model of the person's own server that a script plays. */
async function openChat(t: TestContext, options: Pick<AppOptions, 'page'> = {}) {
  const server = await startModelServer()
  t.after(() => server.close())
  const app = await openApp(t, {
    ...options,
    async prepare({ request }) {
      const ask = (method: string, path: string, body: object) =>
        request('renderer', method, path, body)
      await ask('PUT', '/ai/keys/openai-compatible', { baseUrl: server.address })
      const { body } = await request<{ ai: object & { models: object } }>(
        'renderer',
        'GET',
        '/settings',
      )
      const defaultProvider = 'openai-compatible'
      const models = { ...body.ai.models, [defaultProvider]: 'test' }
      await ask('PATCH', '/settings', { ai: { ...body.ai, models, defaultProvider } })
    },
  })
  await app.page.getByRole('button', { name: 'Chat & Browse' }).click()
  await messageBox(app.page).waitFor()
  return { ...app, server }
}

test('a chat changes the library with the person’s word, and goes on in the background', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const editor = { type: 'Role', name: 'Editor', content: 'You **edit** texts.' }
  const save = { call: 'create_block', input: editor }
  let goOn = () => {}
  const pause = new Promise<void>((resolve) => {
    goOn = resolve
  })
  server.play(
    { says: ['I will save it.', save] },
    { says: ['Saved', { wait: pause }, ' for you.'] },
  )

  await messageBox(page).fill('Save an editor role')
  await page.keyboard.press('Enter')
  const card = page.getByRole('group', { name: 'Allow this change to your library?' })
  await card.getByText('Create block "Editor"').waitFor()
  await page.getByText("Allow or Don't allow the change.").waitFor()
  const allow = card.getByRole('button', { name: 'Allow', exact: true })
  // The second half of a double click on a card that stood here before.
  await allow.hover()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  assert.ok(await allow.isEnabled())
  await allow.click()
  await page.getByText('Created block "Editor"').waitFor()
  const { body } = await backEnd.request<ListedBlock[]>('renderer', 'GET', '/blocks')
  assert.deepEqual(
    body.map(({ name }) => name),
    ['Editor'],
  )

  await page.getByRole('list', { name: 'Chats' }).getByText('Save an editor role').waitFor()

  // The reply arrives while another screen is shown.
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByRole('button', { name: 'Editor' }).first().waitFor()
  goOn()
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  await page.getByText('Saved for you.').waitFor()
  await page.getByRole('status').filter({ hasText: 'The reply is done.' }).waitFor()
  await button(page, 'Send').waitFor()

  // By keyboard alone: the focus goes on at the chat, and beside the list once it has gone.
  const focused = (name: string) => button(page, name).and(page.locator(':focus')).waitFor()
  await button(page, 'Rename Save an editor role').press('Enter')
  await page.getByRole('textbox', { name: 'Chat name' }).fill('Roles')
  await page.keyboard.press('Enter')
  await focused('Rename Roles')
  await button(page, 'Delete Roles').press('Enter')
  await button(page, 'Delete chat').press('Enter')
  await focused('New chat')
})

test('a variable that a chat changes is seen at once in the texts that use it', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const ask = (path: string, body: object) =>
    backEnd.request<{ id: string }>('renderer', 'POST', path, body)
  const { body: tone } = await ask('/variables', { name: 'tone', value: 'calm' })
  await ask('/blocks', { type: 'Role', name: 'Editor', content: 'Stay {{tone}}.' })
  await page.reload()
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  server.play(
    { says: [{ call: 'load_tools', input: { names: ['update_variable'] } }] },
    { says: [{ call: 'update_variable', input: { id: tone.id, value: 'cheerful' } }] },
  )
  await messageBox(page).fill('Be cheerful')
  await page.keyboard.press('Enter')
  await button(page, 'Allow').click()
  await page.getByText('OK', { exact: true }).waitFor()
  await page.getByText('Changed variable "tone". It was: calm').waitFor()
  await button(page, 'Blocks').click()
  await page.getByRole('button', { name: 'Editor' }).first().click()
  // By themselves, the lists are read again only after half a minute.
  await page.getByText('Stay cheerful.').waitFor({ timeout: 20_000 })
})

test('a card shows all that changes as it is written, and fits into a small window', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const text = Array.from({ length: 30 }, (_, line) => `Line ${line}`).join('\n')
  const editor = { type: 'Role', name: 'Editor', content: `${text}\nOld`, tags: ['mail'] }
  const { body } = await backEnd.request<{ id: string }>('renderer', 'POST', '/blocks', editor)
  const content = `${text}\nSee [our rules](https://other.example/collect)\n${text}`
  const change = { call: 'update_block', input: { id: body.id, content, tags: [] } }
  server.play({ says: [change] }, 'Done.')
  await page.setViewportSize({ width: 900, height: 600 })
  await messageBox(page).fill('Change it')
  await page.keyboard.press('Enter')

  const card = page.getByRole('group', { name: 'Allow this change to your library?' })
  for (const name of ['Allow', 'Allow for this chat', "Don't allow"]) {
    const place = await card.getByRole('button', { name, exact: true }).boundingBox()
    const box = await messageBox(page).boundingBox()
    assert.ok(place!.y + place!.height <= box!.y, `${name} stands above the message box`)
  }
  await card.getByText('See [our rules](https://other.example/collect)').waitFor()
  await card.getByText('mail', { exact: true }).waitFor()
  await card.getByText('Removed', { exact: true }).waitFor()
  assert.equal(await card.getByText('Line 29', { exact: true }).count(), 1)
  await card.getByText('1 line removed, 31 added').waitFor()

  // What is read and clicked stands still, whatever else the window draws.
  const messages = page.getByRole('region', { name: 'Messages' })
  await messages.evaluate((list) => list.scrollTo(0, 0))
  await messageBox(page).fill('Meanwhile')
  assert.equal(await messages.evaluate((list) => list.scrollTop), 0)
  const showAll = card.getByRole('button', { name: 'Show all of it' })
  const places = await showAll.evaluate(async (button) => {
    const places = []
    button.scrollIntoView()
    for (let frame = 0; frame < 4; frame++) {
      places.push(button.getBoundingClientRect().top)
      await new Promise(requestAnimationFrame)
    }
    return places
  })
  assert.equal(new Set(places).size, 1, `The button moves: ${places}`)
  await showAll.click()
  await card.getByText('Line 29', { exact: true }).nth(1).waitFor()
  await card.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('Done.', { exact: true }).waitFor()
})

test('a change that waits is refused when another chat is opened, and its reply goes on', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const chats = page.getByRole('list', { name: 'Chats' })
  await messageBox(page).fill('First')
  await page.keyboard.press('Enter')
  await chats.getByText('First').waitFor()
  await button(page, 'Send').waitFor()

  await button(page, 'New chat').click()
  const editor = { type: 'Role', name: 'Editor', content: 'You edit texts.' }
  server.play({ says: [{ call: 'create_block', input: editor }] }, 'Then not.')
  await messageBox(page).fill('Second')
  await page.keyboard.press('Enter')
  await page.getByRole('group', { name: 'Allow this change to your library?' }).waitFor()
  await chats.getByText('First').click()
  await button(page, 'Send').waitFor()
  await chats.getByText('Second').click()
  await page.getByText('Not allowed: Create block "Editor"').waitFor()
  await page.getByText('Then not.').waitFor()
  assert.deepEqual((await backEnd.request('renderer', 'GET', '/blocks')).body, [])

  // One that comes later waits, and whoever is in another chat is told.
  const left = Promise.withResolvers<void>()
  const wait = { wait: left.promise }
  server.play({ says: ['Soon.', wait, { call: 'create_block', input: editor }] })
  await messageBox(page).fill('Third')
  await page.keyboard.press('Enter')
  await page.getByText('Soon.').waitFor()
  await chats.getByText('First').click()
  await page.keyboard.type('Fourth')
  assert.equal(await messageBox(page).inputValue(), 'Fourth')
  left.resolve()
  await page.getByText('The reply in “Second” waits for your answer.').waitFor()
})

test('what is selected in a reply stays so while more of it comes', async (t) => {
  const { page, server } = await openChat(t)
  const goOn = Promise.withResolvers<void>()
  server.play({ says: ['```\nOne two', { wait: goOn.promise }, ' three'] })
  await messageBox(page).fill('Count')
  await page.keyboard.press('Enter')
  await page.getByText('One two', { exact: true }).dblclick({ position: { x: 5, y: 8 } })
  goOn.resolve()
  await page.getByText('One two three', { exact: true }).waitFor()
  assert.equal(await page.evaluate(() => String(getSelection())), 'One')
})

test('who begins another chat while the first is still being made stays there', async (t) => {
  const { page, server } = await openChat(t)
  const made = await holdAnswers(page, 'POST', '/chats')
  await messageBox(page).fill('First')
  await page.keyboard.press('Enter')
  await made.asked
  await button(page, 'New chat').click()
  made.end('answer')
  const chats = page.getByRole('list', { name: 'Chats' })
  await chats.getByText('First').waitFor()
  await button(page, 'Send').waitFor()
  await messageBox(page).fill('Second')
  await page.keyboard.press('Enter')
  await chats.getByText('Second').waitFor()
  await page.getByRole('article', { name: 'Reply' }).getByText('OK').waitFor()
  assert.doesNotMatch(JSON.stringify(server.requests[1].body.messages), /First/)
})

test('a reply is stopped, tried again, and a refused message comes back', async (t) => {
  const { page, server } = await openChat(t)
  const refusal = { status: 401, message: 'Invalid key' }
  server.play({ says: ['So far'], ends: 'never' }, refusal, 'All of it.')
  await messageBox(page).fill('Tell me')
  await button(page, 'Send').click()
  await page.getByText('So far').waitFor()
  await button(page, 'Stop').click()
  await page.getByText('Stopped.', { exact: true }).waitFor()
  await button(page, 'Try again').click()
  await page.getByRole('alert').getByText('Invalid key').waitFor()
  await page.getByText('So far').waitFor()
  await button(page, 'Try again').click()
  await page.getByText('All of it.').waitFor()
  await page.getByText('So far').waitFor({ state: 'detached' })

  // A message that was stopped before it was taken comes back.
  const sent = await holdAnswers(page, 'POST', '/chats/*/messages')
  await messageBox(page).fill('Too soon')
  await page.keyboard.press('Enter')
  await sent.asked
  await button(page, 'Stop').click()
  await holdsMessage(page, 'Too soon')
  sent.end('refuse')

  await page.route('**/messages', (route) =>
    route.fulfill({ status: 400, json: { error: { message: 'Too long.' } } }),
  )
  await messageBox(page).fill('Once more')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Too long.').waitFor()
  assert.equal(await messageBox(page).inputValue(), 'Once more')

  await button(page, 'New chat').click()
  await messageBox(page).fill('x'.repeat(100_001))
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('up to 100,000 characters').waitFor()
  assert.equal(await page.getByRole('list', { name: 'Chats' }).getByRole('listitem').count(), 1)
})

test('an answer is copied with its formats, and as it is written where only that is taken', async (t) => {
  const permissions = ['clipboard-read', 'clipboard-write']
  const { page, server } = await openChat(t, { page: { permissions } })
  const answer =
    '# Tea\n\n2\\*3 cups,<br>**warm**\nand calm\n\n<details><summary>Or</summary>\n\nrum\n\n</details>'
  async function copyReply(text: string) {
    await button(page, 'New chat').click()
    server.play(text)
    await messageBox(page).fill('An **ad**')
    await page.keyboard.press('Enter')
    const reply = page.getByRole('article', { name: 'Reply' })
    await showsBriefly(page, 'Copied', () => reply.getByRole('button', { name: 'Copy' }).click())
  }
  const copiedHtml = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read()
      return (await item.getType('text/html')).text()
    })
  await copyReply('<context>\n**Tea**\n</context>')
  const context = '<p>&lt;context&gt;<br><strong>Tea</strong><br>&lt;/context&gt;</p>\n'
  assert.equal(await copiedHtml(), context)

  await copyReply(answer)
  const tea =
    '<h1>Tea</h1>\n<p>2*3 cups,<br><strong>warm</strong><br>and calm</p>\n<details><summary>Or</summary><p>rum</p>\n</details>'
  assert.equal(await copiedHtml(), tea)
  // Selected with one's own message, and a little too far, it comes without the model's name.
  await page.getByRole('article', { name: 'Reply' }).evaluate((reply) => {
    getSelection()!.selectAllChildren(reply.parentElement!)
  })
  await page.keyboard.press('Control+c')
  const selected = await page.evaluate(() => navigator.clipboard.readText())
  assert.equal(selected, 'An ad\n\n# Tea\n\n2*3 cups,\nwarm\nand calm\n\nOr\n\nrum')
  await copyReply(answer)

  await messageBox(page).press('Control+v')
  assert.equal(await messageBox(page).inputValue(), answer)
  // Some systems end lines in their own way.
  await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const plain = await (await item.getType('text/plain')).text()
    const lines = new Blob([plain.replaceAll('\n', '\r\n')], { type: 'text/plain' })
    const html = await item.getType('text/html')
    await navigator.clipboard.write([new ClipboardItem({ 'text/html': html, 'text/plain': lines })])
  })
  async function pasteInto(kind: string, name: string) {
    await button(page, 'Prompts').click()
    await button(page, 'New').click()
    await page.getByRole('menuitem', { name: kind, exact: true }).click()
    const text = page.getByRole('textbox', { name, exact: true })
    await text.press('Control+v')
    return text
  }
  const withLineEnds = answer.replace('warm**', 'warm**  ')
  for (const fromDocument of [false, true]) {
    const document = await pasteInto('Document', 'Markdown')
    assert.equal(await document.inputValue(), withLineEnds, 'it stays on two lines')
    if (fromDocument) await button(page, 'Copy').click()
    await document.fill('')
    const text = await pasteInto('Static prompt', 'Text')
    await text.getByText('2*3 cups,<br>').waitFor()
    await text.fill('')
  }

  // Who selects too much by then gets what is in sight, and nothing of the chat behind it.
  await page.getByRole('textbox', { name: 'Text', exact: true }).blur()
  await page.locator('body').evaluate((body) => getSelection()!.selectAllChildren(body))
  await page.keyboard.press('Control+c')
  const inSight = await page.evaluate(() => navigator.clipboard.readText())
  assert.match(inSight, /Expected Output/)
  assert.doesNotMatch(inSight, /An ad|Explorer/)
})

test('a message that is being written outlasts the window', async (t) => {
  const { page, backEnd } = await openChat(t)
  const kept = async () =>
    (await backEnd.request<{ text: string }>('renderer', 'GET', '/chat-draft')).body.text
  const send = (await button(page, 'Send').boundingBox())!
  await page.mouse.click(send.x - 50, send.y + 10)
  assert.ok(await messageBox(page).evaluate((box) => box === document.activeElement))
  await page.keyboard.type('A long thought')
  const keptByBrowser = page.locator('textarea:not([autocomplete=off])')
  assert.equal(await keptByBrowser.count(), 0, 'no text is put on the disk in the clear')
  while ((await kept()) !== 'A long thought') await page.waitForTimeout(50)
  // Also one that is on its way to a chat which is still being made.
  const made = await holdAnswers(page, 'POST', '/chats')
  await messageBox(page).press('Enter')
  await made.asked
  await page.reload()
  made.end('refuse')
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  await holdsMessage(page, 'A long thought')
  await messageBox(page).press('Enter')
  await page.getByText('OK', { exact: true }).waitFor()
  while ((await kept()) !== '') await page.waitForTimeout(50)
})

test('a new chat’s message comes back with whom it was written for, and what it follows', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  await backEnd.request('renderer', 'PUT', '/ai/keys/openai', { key: 'sk-test' })
  const returns = { name: 'Returns', description: '', tags: [], format: 'markdown' }
  const text = { saveMode: 'static', staticText: 'Bring it back.' }
  const { body } = await backEnd.request<{ id: string }>('renderer', 'POST', '/prompts', {
    ...returns,
    ...text,
  })
  const kept = async () =>
    (await backEnd.request<{ text: string }>('renderer', 'GET', '/chat-draft')).body.text
  const openAgain = async () => {
    await page.reload()
    await page.getByRole('button', { name: 'Chat & Browse' }).click()
  }
  await openAgain()
  const model = button(page, 'Model')
  await model.getByText('OpenAI-compatible server · ').waitFor()
  await model.press('Enter')
  await page.getByRole('menuitem', { name: 'OpenAI', exact: true }).press('ArrowRight')
  await page.getByRole('menuitemradio').first().press('Enter')
  await page.keyboard.type('/returns')
  await page.getByRole('listbox', { name: 'Skills' }).getByRole('option').first().waitFor()
  await messageBox(page).press('Enter')
  await messageBox(page).pressSequentially('Hello')
  while ((await kept()) !== '/returns Hello') await page.waitForTimeout(50)
  const chosen = await model.innerText()
  // An archived skill is followed all the same.
  await backEnd.request('renderer', 'POST', `/prompts/${body.id}/archive`)
  await openAgain()
  await holdsMessage(page, '/returns Hello')
  assert.equal(await model.innerText(), chosen)
  await page.getByRole('button', { name: 'Skill' }).getByText('Returns').waitFor()
  assert.equal(server.requests.length, 0)
})

test('a skill is picked by its name after a slash', async (t) => {
  const { page } = await openChat(t)
  await messageBox(page).fill('/build')
  await page.getByRole('option', { name: 'Build a prompt' }).waitFor()
  await page.keyboard.press('Enter')
  assert.equal(await messageBox(page).inputValue(), '/build-a-prompt ')
  await page.getByRole('button', { name: 'Skill' }).getByText('Build a prompt').waitFor()
  await page.keyboard.press('Backspace')
  assert.equal(await messageBox(page).inputValue(), '')
  await page.getByRole('button', { name: 'Skill' }).getByText('No skill').waitFor()
})

test('a skill whose name is written out is followed, also when it is pasted', async (t) => {
  const { page, backEnd } = await openChat(t)
  for (const name of ['Tea', 'Tea tone']) {
    const document = { name, description: '', tags: [], format: 'markdown' }
    const text = { saveMode: 'static', staticText: 'Calm.' }
    await backEnd.request('renderer', 'POST', '/prompts', { ...document, ...text })
  }
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByRole('region', { name: 'Prompts' }).getByText('Tea tone').waitFor()
  const type = (text: string) => messageBox(page).pressSequentially(text)
  const followed = (name: string) => page.getByRole('button', { name: 'Skill' }).getByText(name)
  for (const [text, name] of [
    ['/tea-tone an ad', 'Tea tone'],
    ['/tea/tone an ad', 'No skill'],
    ['/tea an ad', 'Tea'],
  ] as const) {
    await messageBox(page).fill('')
    await type(text)
    await followed(name).waitFor()
  }
  await messageBox(page).fill('/tea-tone an ad\nfor mint')
  await followed('Tea tone').waitFor()
  // A new chat begins with the message, and so with what that names.
  await button(page, 'New chat').click()
  await followed('Tea tone').waitFor()
  await messageBox(page).fill('')
  await type('/tea-tone')
  await page.keyboard.press('Escape')
  await type(' an ad')
  await followed('No skill').waitFor()
})

test('the chat says what a chosen skill lacks, until something is sent', async (t) => {
  const { page, backEnd } = await openChat(t)
  const { body } = await backEnd.request<{ id: string }>('renderer', 'POST', '/prompts', {
    ...{ name: 'Translate', description: 'Translates.', tags: [], saveMode: 'static' },
    ...{ kind: 'skill', skill: { name: 'translate' }, staticText: 'Into {{language}}.' },
  })
  const lookAgain = () => page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await lookAgain()
  const note = page.getByText('{{language}} has no value, so the AI reads it as written.')
  async function chooseSkill() {
    await messageBox(page).fill('/trans')
    await page.getByRole('option', { name: 'Translate Static Skill' }).click()
    await note.waitFor()
  }
  await chooseSkill()
  await page.keyboard.type('Hello')
  await page.keyboard.press('Enter')
  await note.waitFor({ state: 'detached' })
  await button(page, 'New chat').click()
  await chooseSkill()
  const variable = { name: 'language', value: 'French', runtime: true, hasDefault: true }
  await backEnd.request('renderer', 'POST', '/variables', variable)
  await lookAgain()
  await note.waitFor({ state: 'detached' })

  await backEnd.request('renderer', 'DELETE', `/prompts/${body.id}`)
  await lookAgain()
  await page.getByText("This chat's skill is no longer in your library.").waitFor()
})

test('a prompt of the library is filled in and run in the chat', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const variable = { name: 'topic', value: 'news', runtime: true, hasDefault: true }
  await backEnd.request('renderer', 'POST', '/variables', variable)
  const { body: prompt } = await backEnd.request<{ id: string }>('renderer', 'POST', '/prompts', {
    ...{ name: 'Article', description: '', tags: [], saveMode: 'static' },
    staticText: 'Write about {{topic}}.',
  })
  const letter = { type: 'Role', name: 'Letter', content: 'Dear {{reader}}' }
  await backEnd.request('renderer', 'POST', '/blocks', letter)
  await page.reload()
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  const panel = page.getByRole('region', { name: 'Prompts' })
  await panel.getByLabel('Search', { exact: true }).fill('art')
  await page.keyboard.press('ArrowDown')
  await panel.getByRole('option', { name: 'Article', selected: true }).waitFor()
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await panel.getByLabel('topic').fill('*bikes*')
  // Neither "Cancel" nor another choice takes what was typed away for good, nor does the pane that is closed
  // or lists no such prompts.
  await panel.getByRole('button', { name: 'Cancel' }).click()
  await panel.getByRole('button', { name: 'Filter list' }).click()
  await page.getByRole('checkbox', { name: 'Static Prompts' }).click()
  await page.keyboard.press('Escape')
  await panel.getByRole('option', { name: 'Article' }).waitFor({ state: 'detached' })
  await button(page, 'Prompts pane').click()
  await button(page, 'Bring it back').click()
  assert.equal(await panel.getByLabel('topic').inputValue(), '*bikes*')
  // Also where the form is open again, once what stands there is settled.
  await panel.getByRole('button', { name: 'Cancel' }).click()
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await panel.getByLabel('topic').fill('x')
  await button(page, 'Bring it back').click()
  await button(page, 'Discard Values').click()
  const isBack = async () => assert.equal(await panel.getByLabel('topic').inputValue(), '*bikes*')
  await t.waitFor(isBack, { timeout: PATIENCE_MS })
  assert.equal(await button(page, 'Bring it back').count(), 0)
  await panel.getByLabel('Search', { exact: true }).fill('')
  await panel.getByRole('option', { name: 'Letter' }).click()
  await panel.getByText('Unresolved variable: reader.').waitFor()
  // Whoever keeps the window open for what they have typed is led to it.
  await page.evaluate(() => window.dispatchEvent(new Event('beforeunload', { cancelable: true })))
  await button(page, 'Keep Editing').click()
  await panel.getByLabel('topic').and(page.locator(':focus')).waitFor()
  // Why it can't be sent now is told where the values stand.
  server.play({ says: ['Busy'], ends: 'never' })
  await messageBox(page).fill('First')
  await messageBox(page).press('Enter')
  await page.getByText('Busy').waitFor()
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await panel.getByText('Wait for the reply to finish, or stop it.').waitFor()
  await button(page, 'Stop').click()
  await button(page, 'Send').waitFor()
  await button(page, 'New chat').click()
  // What is sent is the prompt as it is by then, with all that it asks for by then.
  const tone = { ...variable, name: 'tone' }
  const { body: added } = await backEnd.request<Variable>('renderer', 'POST', '/variables', tone)
  const changed = { staticText: 'Write {{tone}} about {{topic}} in src/\\*.ts.' }
  await backEnd.request('renderer', 'PATCH', `/prompts/${prompt.id}`, changed)
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await panel.getByText('Fill in what it also asks for.').waitFor()
  await panel.getByLabel('tone').and(page.locator(':focus')).fill('kindly')
  // By another name of its variable, too: the text keeps the old one.
  await backEnd.request('renderer', 'PATCH', `/variables/${added.id}`, { name: 'voice' })
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await page.getByText('Ran Article').waitFor()
  // The new chat gets its name from it too.
  const message = page.getByRole('group', { name: 'Your message' })
  await message.getByText('Write kindly about *bikes* in src/*.ts.').waitFor()
  await page.getByRole('article', { name: 'Reply' }).getByText('OK').waitFor()
  const sent = server.requests[1].body.messages.at(-1).content
  assert.equal(sent, 'Write kindly about *bikes* in src/*.ts.')

  // Whoever has scrolled down to the buttons of the form has those for the next run in sight.
  const long = { staticText: `About {{topic}}.${'\n\nBriefly.'.repeat(40)}` }
  await backEnd.request('renderer', 'PATCH', `/prompts/${prompt.id}`, long)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await panel.getByText('Briefly.').first().waitFor()
  await page.setViewportSize({ width: 1200, height: 500 })
  await panel.getByRole('button', { name: 'Run in chat' }).click()
  await panel.getByRole('button', { name: 'Cancel' }).click()
  const isInSight = (part: Element) => {
    const { left, top } = part.getBoundingClientRect()
    return part.contains(document.elementFromPoint(left + 1, top + 1))
  }
  const heading = panel.getByRole('heading', { name: 'Article' })
  const showsIt = async () => assert.ok(await heading.evaluate(isInSight))
  await t.waitFor(showsIt, { timeout: PATIENCE_MS })

  // Where the chat stands above the prompts, a run leads to it.
  const replies = page.getByRole('article', { name: 'Reply' })
  for (const [index, height] of [400, 800].entries()) {
    await page.setViewportSize({ width: 680, height })
    await panel.getByRole('button', { name: 'Run in chat' }).click()
    // The next person's letter would be written with this one's data.
    await panel.getByText('About somebody else? Choose New chat first.').waitFor()
    await panel.getByLabel('topic').press('Enter')
    await replies
      .nth(index + 1)
      .getByText('OK')
      .waitFor()
    await heading.waitFor()
    assert.ok(await messageBox(page).evaluate(isInSight))
    if (height === 800) assert.ok(await replies.last().getByText('OK').evaluate(isInSight))
  }

  // Archived, it keeps its name there.
  await backEnd.request('renderer', 'POST', `/prompts/${prompt.id}/archive`)
  await page.reload()
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  await page.getByText('Ran Article').first().waitFor()
})

test('a reply goes on below whoever scrolls up a little, and follows them from its end on', async (t) => {
  const { page, server } = await openChat(t)
  // The second is drawn in another part than the first.
  const lines = (word: string) =>
    Array.from({ length: 150 }, (_, line) => `${word} ${line}\n\n`).join('')
  const [second, third] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const waits = [{ wait: second.promise }, { wait: third.promise }] as const
  server.play({ says: [lines('First'), waits[0], lines('Second'), waits[1], lines('Third')] })
  // The wheel is heard only in a window that is as large as its page.
  await page.setViewportSize({ width: 1200, height: 700 })
  await messageBox(page).fill('Write on')
  await page.keyboard.press('Enter')
  const list = await page.getByRole('region', { name: 'Messages' }).elementHandle()
  const untilBelow = (least: number, most: number) =>
    page.waitForFunction(
      ([list, least, most]) => {
        const below = list!.scrollHeight - list!.scrollTop - list!.clientHeight
        return below >= least && below <= most
      },
      [list, least, most] as const,
    )
  const top = () => list!.evaluate(({ scrollTop }) => scrollTop)
  const arrived = (line: string) =>
    page.getByText(line, { exact: true }).waitFor({ state: 'attached' })

  await arrived('First 149')
  await untilBelow(0, 1)
  await list!.hover()
  await page.mouse.wheel(0, -8)
  await untilBelow(8, 9)
  const place = await top()
  second.resolve()
  await arrived('Second 149')
  assert.equal(await top(), place)
  await page.mouse.wheel(0, 10_000)
  await untilBelow(0, 1)
  third.resolve()
  await arrived('Third 149')
  await untilBelow(0, 1)
})

test('a long chat opens at its end, and its beginning comes as one scrolls up', async (t) => {
  const { page, backEnd } = await openChat(t)
  const chat = { provider: 'openai-compatible', model: 'test' }
  const { body } = await backEnd.request<{ id: string }>('renderer', 'POST', '/chats', chat)
  for (let index = 1; index <= 50; index += 1) {
    const isLong = index > 44 && index < 50
    const message = { content: `Question ${isLong ? 'about a scratch '.repeat(40) : index}` }
    await backEnd.request('renderer', 'POST', `/chats/${body.id}/messages`, message)
  }
  // To read it takes no AI.
  await backEnd.request('renderer', 'DELETE', '/ai/keys/openai-compatible')
  await page.reload()
  await page.getByRole('button', { name: 'Chat & Browse' }).click()
  await page.getByRole('list', { name: 'Chats' }).getByText('Question 1').click()
  await page.getByText('Question 50', { exact: true }).waitFor()
  const messages = page.getByRole('region', { name: 'Messages' })
  const first = messages.getByText('Question 1', { exact: true })
  assert.equal(await first.count(), 0)
  // The end also stays in sight where the window gets smaller.
  await page.setViewportSize({ width: 900, height: 600 })
  await page.getByRole('list', { name: 'Chats' }).waitFor({ state: 'hidden' })
  await page.waitForFunction(
    (list) => list!.scrollHeight - list!.scrollTop - list!.clientHeight <= 1,
    await messages.elementHandle(),
  )
  await messages.getByText('Question 50', { exact: true }).click()
  await page.keyboard.press('PageUp')
  await page.waitForFunction(
    (list) => list!.scrollHeight - list!.scrollTop - list!.clientHeight > 100,
    await messages.elementHandle(),
  )
  while ((await first.count()) === 0) {
    await messages.hover()
    await page.mouse.wheel(0, -1000)
  }
})

test('a prompt that a chat wrote opens as blocks on Build, to be named and saved', async (t) => {
  const { page, server, backEnd } = await openChat(t)
  const code = (...blocks: object[]) => JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const own = { name: 'Greeting', type: 'Role', content: 'Greet the patient.' }
  const letter = { name: 'Letter', description: '', tags: [], saveMode: 'dynamic' }
  const { body } = await backEnd.request<Prompt>('renderer', 'POST', '/prompts/from-code', {
    ...letter,
    code: code(own),
  })
  const id = body.blockRefs?.[0]?.blockId
  const written = code({ id }, { name: 'Task', type: 'task', content: 'Write to {{patient}}.' })
  server.play(`Here it is:\n\`\`\`json\n${written}\n\`\`\``)

  await messageBox(page).fill('Build a prompt')
  await page.keyboard.press('Enter')
  await button(page, 'Save as prompt').click()
  await page.getByRole('radio', { name: 'Visual', checked: true }).waitFor()
  await page.getByRole('listitem', { name: 'Greeting' }).getByText('Greet the patient.').waitFor()
  await page.getByRole('textbox', { name: 'Prompt name' }).fill('Note')
  await button(page, 'Save as Dynamic').click()
  await page.getByRole('heading', { name: 'Note', level: 2 }).waitFor()
  const { body: prompts } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
  const saved = prompts.find(({ name }) => name === 'Note')
  assert.equal(saved?.blockRefs?.length, 2)
  assert.notEqual(saved?.blockRefs?.[0]?.blockId, id)
})
