import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Block, Prompt, Variable } from '../../src/shared/items.ts'
import { type AppOptions, openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsText } from '../support/showsText.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const bringBack = (page: Page) => button(page, 'Bring it back')
const offered = (page: Page, what: string) =>
  page.getByText(`${what} was closed without saving.`, { exact: true }).waitFor()

/** An application that can be killed, and started anew on what its data folder holds. */
async function openMortalApp(t: TestContext, prepare?: NonNullable<AppOptions['prepare']>) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  let app = await openApp(t, { dataFolder, ...(prepare && { prepare }) })
  t.after(async () => {
    await app.page.close()
    await app.backEnd.stop()
    rmSync(dataFolder, { recursive: true })
  })

  async function areKept(words: readonly string[]) {
    const { body } = await app.backEnd.request('renderer', 'GET', '/typed-texts')
    const kept = JSON.stringify(body)
    assert.ok(words.length > 0 ? words.every((it) => kept.includes(it)) : !/held/.test(kept), kept)
  }
  /** Waits until these words are kept; without any, until nothing is. */
  const untilKept = (...words: string[]) =>
    t.waitFor(() => areKept(words), { timeout: PATIENCE_MS })
  return {
    untilKept,
    page: () => app.page,
    async items<Item>(kind: 'blocks' | 'prompts' | 'variables') {
      return (await app.backEnd.request<Item[]>('renderer', 'GET', `/${kind}`)).body
    },
    async files(id: string) {
      const { request } = app.backEnd
      return (await request<{ bytes: number }[]>('renderer', 'GET', `/prompts/${id}/files`)).body
    },
    /** Gives the page of the next start; `meanwhile` runs before that opens. */
    async killAndStart(meanwhile?: NonNullable<AppOptions['prepare']>) {
      await app.page.close()
      process.kill(app.backEnd.pid!, 'SIGKILL')
      await app.backEnd.stop()
      app = await openApp(t, { dataFolder, ...(meanwhile && { prepare: meanwhile }) })
      return app.page
    },
  }
}

async function addTone({ request }: BackEnd) {
  const block = { name: 'Tone', type: 'Role', content: 'Be calm.', tags: [] }
  await request('renderer', 'POST', '/blocks', block)
}

async function editTone(page: Page, text: string) {
  await button(page, 'Blocks').click()
  await button(page, 'Tone').click()
  await button(page, 'Edit block').click()
  await field(page, 'Text').fill(text)
}

async function startNew(page: Page, kind: string) {
  await button(page, 'Prompts').click()
  await button(page, 'New').click()
  await page.getByRole('menuitem', { name: kind, exact: true }).click()
}

test('what was typed when the program was killed comes back, until it is saved', async (t) => {
  const app = await openMortalApp(t, async (backEnd) => {
    await addTone(backEnd)
    await backEnd.request('renderer', 'POST', '/variables', { name: 'closing', value: 'Bye' })
  })
  const forms: [what: string, text: string, type: (page: Page, text: string) => Promise<void>][] = [
    ['“Tone”', 'Be calm, and kind.', editTone],
    [
      '“Style”',
      'Be brief.',
      async (page, text) => {
        await button(page, 'Blocks').click()
        await button(page, 'New block').click()
        await field(page, 'Name').fill('Style')
        // It goes along, though the block isn't saved.
        await button(page, 'Expected Output').click()
        await button(page, 'Add result').click()
        await field(page, 'Expected output').fill('Yes.')
        await field(page, 'AI Tool').fill('Any')
        await field(page, 'Model').fill('One')
        await page.keyboard.press('Enter')
        await page.getByText('Saves with this block.').waitFor()
        await field(page, 'Text').fill(text)
      },
    ],
    [
      '“Returns”',
      'Within 30 days.',
      async (page, text) => {
        await startNew(page, 'Document')
        await field(page, 'Document name').fill('Returns')
        await field(page, 'Markdown').fill(text)
      },
    ],
    [
      '“closing”',
      'With kind regards,',
      async (page, text) => {
        await button(page, 'Variables').click()
        await page.getByText('{{closing}}').click()
        await field(page, 'Value').fill(text)
      },
    ],
  ]
  for (const [what, text, type] of forms) {
    await type(app.page(), text)
    await app.untilKept(text)
    const page = await app.killAndStart()
    await offered(page, what)
    // Whoever looks around first still has it.
    await button(page, 'Explorer').click()
    await page.getByRole('heading', { name: 'Explorer', level: 1 }).waitFor()
    await bringBack(page).click()
    await showsText(page, text)
    await page.keyboard.press('Control+s')
    await app.untilKept()
  }
  const blocks = await app.items<Block>('blocks')
  assert.deepEqual(blocks.map(({ content }) => content).sort(), ['Be brief.', 'Be calm, and kind.'])
  assert.equal((await app.items<Prompt>('prompts'))[0]?.staticText, 'Within 30 days.')
  assert.equal((await app.items<Variable>('variables'))[0]?.value, 'With kind regards,')
  await button(app.page(), 'Blocks').click()
  await button(app.page(), 'Style').click()
  await app
    .page()
    .getByRole('button', { name: /^Expected Output/ })
    .click()
  await app.page().getByText('Yes.', { exact: true }).waitFor()
})

test('a list of values that comes back goes on in a row of its own', async (t) => {
  const app = await openMortalApp(t)
  await button(app.page(), 'Variables').click()
  await button(app.page(), 'New variable').first().click()
  await field(app.page(), 'Name').fill('tone')
  await app.page().getByLabel('Ask me each time').click()
  await app.page().getByLabel('Choose from a list').click()
  await field(app.page(), 'List value 1').fill('calm')
  await app.untilKept('calm')
  const page = await app.killAndStart()
  // It is offered once the lists are there, where it opens.
  const lists = await holdAnswers(page, 'GET', '/folders*')
  const kept = page.waitForResponse('**/typed-texts')
  await page.reload()
  await Promise.all([kept, lists.asked])
  await page.waitForTimeout(300)
  assert.equal(await bringBack(page).count(), 0)
  lists.end('answer')
  await bringBack(page).click()
  await button(page, 'Add value').click()
  await page.keyboard.type('brief')
  await page.keyboard.press('Control+s')
  await app.untilKept()
  assert.deepEqual((await app.items<Variable>('variables'))[0]?.choices, ['calm', 'brief'])
})

test('a form inside another comes back after it', async (t) => {
  const app = await openMortalApp(t, addTone)
  let page = app.page()
  await button(page, 'Build').click()
  await page.getByRole('group', { name: 'Tone', exact: true }).dblclick()
  await button(page, 'Embedded Block').click()
  await page.keyboard.type('Own')
  await field(page, 'Text').fill('Own text')
  await field(page, 'Prompt name').fill('Reply')
  const tone = () => page.getByRole('listitem', { name: 'Tone', exact: true })
  await tone().getByRole('button', { name: 'Edit block' }).click()
  const inDialog = () => page.getByRole('dialog').getByRole('textbox', { name: 'Text' })
  await inDialog().fill('Be calm, and kind.')
  await app.untilKept('Own text', 'and kind')

  page = await app.killAndStart()
  await offered(page, '“Reply”')
  await bringBack(page).click()
  await page.getByText('Own text').first().waitFor()
  await tone().waitFor() // it opens what was typed in it
  await offered(page, '“Tone”')
  await bringBack(page).click()
  await inDialog().getByText('Be calm, and kind.').waitFor()
  await button(page, 'Save block').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await app.untilKept('Own text')
  await button(page, 'Save as Dynamic').click()
  await app.untilKept()
  const [prompt] = await app.items<Prompt>('prompts')
  assert.equal(prompt?.blockRefs?.length, 2)
  const contents = (await app.items<Block>('blocks')).map(({ content }) => content)
  assert.deepEqual(contents, ['Be calm, and kind.'])

  await startNew(page, 'Skill')
  await field(page, 'Skill title').fill('Fitting')
  const addFile = async (path: string, text: string) => {
    await button(page, 'Add file').click()
    await page.getByRole('menuitem', { name: 'New file' }).click()
    await field(page, 'File path').fill(path)
    await field(page, 'File text').fill(text)
  }
  await addFile('saddle.md', 'High enough.')
  await button(page, 'Done').click()
  await addFile('frame.md', 'Not too long.')
  await app.untilKept('High enough.', 'Not too long.')
  page = await app.killAndStart()
  await offered(page, '“Fitting”')
  await bringBack(page).click()
  await offered(page, 'Your file')
  await bringBack(page).click()
  await button(page, 'Done').click()
  for (const path of ['saddle.md', 'frame.md']) await page.getByText(path).first().waitFor()
  // Each is still a file of its own.
  await addFile('bell.md', 'Loud.')
  await button(page, 'Done').click()
  await page.keyboard.press('Control+s')
  await button(page, 'Edit Skill').waitFor()
  const skill = (await app.items<Prompt>('prompts')).find(({ name }) => name === 'Fitting')!
  assert.equal((await app.files(skill.id)).length, 3)

  // The Skill is stored by now, and its files are read anew.
  await button(page, 'Edit Skill').click()
  await button(page, 'Edit bell.md').click()
  await field(page, 'File text').fill('Louder.')
  await app.untilKept('Louder.')
  page = await app.killAndStart()
  await offered(page, 'Your file')
  // What is finished before the list of files is there would be lost with that.
  const files = await holdAnswers(page, 'GET', '/prompts/*/files')
  const textIsRead = page.waitForResponse('**/prompts/*/files/*')
  await bringBack(page).click()
  await Promise.all([files.asked, textIsRead])
  await page.waitForTimeout(300)
  assert.ok(await button(page, 'Done').isDisabled())
  files.end('answer')
  await button(page, 'Done').click()
  await page.keyboard.press('Control+s')
  await button(page, 'Edit Skill').waitFor()
  assert.deepEqual((await app.files(skill.id)).map(({ bytes }) => bytes).sort(), [12, 13, 7])

  // Others may remove the file meanwhile.
  await button(page, 'Edit Skill').click()
  await button(page, 'Edit bell.md').click()
  await field(page, 'File text').fill('Loudest.')
  await app.untilKept('Loudest.')
  page = await app.killAndStart(({ request }) =>
    request('mcp', 'PATCH', `/prompts/${skill.id}`, { files: [] }),
  )
  await bringBack(page).click()
  await button(page, 'Done').click()
  await page.keyboard.press('Control+s')
  await button(page, 'Edit Skill').waitFor()
  assert.deepEqual(
    (await app.files(skill.id)).map(({ bytes }) => bytes),
    [8],
  )
})

test('a text meets what others have made of its item meanwhile', async (t) => {
  const app = await openMortalApp(t, async (backEnd) => {
    await addTone(backEnd)
    const text = { description: '', tags: [], saveMode: 'static', staticText: 'Dear Ann' }
    await backEnd.request('renderer', 'POST', '/prompts', { name: 'Letter', ...text })
  })
  await editTone(app.page(), 'Be kind.')
  await app.untilKept('Be kind.')
  const [tone] = await app.items<Block>('blocks')
  let page = await app.killAndStart(({ request }) =>
    request('mcp', 'PATCH', `/blocks/${tone!.id}`, { name: 'Manner' }),
  )
  await bringBack(page).click()
  await field(page, 'Text').getByText('Be kind.').waitFor()
  // As soon as the list is there.
  const isRenamed = async () => assert.equal(await field(page, 'Name').inputValue(), 'Manner')
  await t.waitFor(isRenamed, { timeout: PATIENCE_MS })

  page = await app.killAndStart(({ request }) => request('mcp', 'DELETE', `/blocks/${tone!.id}`))
  await bringBack(page).click()
  await field(page, 'Text').getByText('Be kind.').waitFor()
  await page.keyboard.press('Control+s')
  await page
    .getByRole('alertdialog')
    .getByText(/deleted/)
    .first()
    .waitFor()
  await bringBack(page).click()
  await app.untilKept()
  assert.equal((await app.items<Block>('blocks'))[0]?.content, 'Be kind.')

  await button(page, 'Manner').click()
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await field(page, 'Expected output').fill('Well said.')
  await app.untilKept('Well said.')
  page = await app.killAndStart(({ request }) => request('mcp', 'DELETE', `/blocks/${tone!.id}`))
  await bringBack(page).click()
  await field(page, 'Expected output').waitFor()
  assert.equal(await field(page, 'Expected output').inputValue(), 'Well said.')
  await button(page, 'Prompts').click()
  await button(page, 'Discard Result').click()

  // What others have made of blocks is still a text here.
  await button(page, 'Letter').click()
  await button(page, 'Edit prompt').click()
  await field(page, 'Text').fill('Dear Bob')
  await app.untilKept('Dear Bob')
  const [letter] = await app.items<Prompt>('prompts')
  page = await app.killAndStart(async ({ request }) => {
    const block = { name: 'Greeting', type: 'Role', content: 'Hello', tags: [] }
    const { id } = (await request<Block>('mcp', 'POST', '/blocks', block)).body
    const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
    await request('mcp', 'PATCH', `/prompts/${letter!.id}`, { saveMode: 'dynamic', blockRefs })
  })
  await bringBack(page).click()
  await page.getByText('This was made of blocks meanwhile').waitFor()
  await field(page, 'Text').getByText('Dear Bob').waitFor()
})

test('values that are being filled in come back to their own item, where values are remembered', async (t) => {
  const app = await openMortalApp(t, async ({ request }) => {
    await request('renderer', 'POST', '/variables', { name: 'notes', runtime: true, value: '' })
    const text = { description: '', tags: [], staticText: 'Sum up: {{notes}}' }
    const skill = { ...text, kind: 'skill', skill: { name: 'report' }, description: 'Reports' }
    await request('renderer', 'POST', '/prompts', { ...text, name: 'Visit', saveMode: 'static' })
    await request('renderer', 'POST', '/prompts', { ...skill, name: 'Report', saveMode: 'static' })
  })
  const fillIn = async (screen: string, name: string, copy: string, notes: string) => {
    await button(app.page(), screen).click()
    const item = app.page().getByRole(screen === 'Prompts' ? 'button' : 'option', { name })
    await item.first().click()
    await button(app.page(), copy).first().click()
    await field(app.page(), 'notes').fill(notes)
  }
  for (const [screen, name, copy, notes] of [
    ['Chat & Browse', 'Visit', 'Copy', 'Ann is well.'],
    ['Chat & Browse', 'Report', 'Copy SKILL.md', 'Bob is ill.'],
    ['Prompts', 'Visit', 'Copy to Clipboard', 'Eve is in.'],
  ] as const) {
    await fillIn(screen, name, copy, notes)
    // Also while the person looks at another one.
    const others = app.page().getByRole('option', { name: name === 'Visit' ? 'Report' : 'Visit' })
    if (screen === 'Chat & Browse') await others.click()
    await app.untilKept(notes)
    const page = await app.killAndStart()
    await offered(page, `${name}: “Fill in your values”`)
    await bringBack(page).click()
    await field(page, 'notes').waitFor()
    assert.equal(await field(page, 'notes').inputValue(), notes)
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
    await app.untilKept()
  }

  await fillIn('Chat & Browse', 'Visit', 'Copy', 'Ida is out.')
  await app.untilKept('Ida is out.')
  const page = await app.killAndStart(({ request }) =>
    request('renderer', 'PATCH', '/settings', { rememberRuntimeValues: false }),
  )
  await app.untilKept()
  assert.equal(await bringBack(page).count(), 0)
})

test('a locked application reads nothing of it before it is unlocked', async (t) => {
  const app = await openMortalApp(t, addTone)
  await editTone(app.page(), 'Be kind.')
  await app.untilKept('Be kind.')
  const page = await app.killAndStart(({ request }) =>
    request('renderer', 'POST', '/app-lock/enable', { password: 'open it' }),
  )
  const asked: string[] = []
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  await page.reload()
  await page.getByLabel('Password').fill('open it')
  assert.equal(asked.filter((path) => path.endsWith('/typed-texts')).length, 0)
  await page.keyboard.press('Enter')
  await offered(page, '“Tone”')
})

test('what somebody has closed is offered on its screen, and once more after the next start', async (t) => {
  const app = await openMortalApp(t, addTone)
  const closeTone = async (page: Page, text: string) => {
    await editTone(page, text)
    await page.keyboard.press('Escape')
    await offered(page, '“Tone”')
  }
  let page = app.page()
  await closeTone(page, 'An hour of work.')
  await closeTone(page, 'x')
  await button(page, '1 more').waitFor()
  await button(page, 'Home').click()
  await bringBack(page).waitFor({ state: 'detached' })
  await app.untilKept('An hour of work.', '"x"')

  page = await app.killAndStart()
  await offered(page, '“Tone”')
  await button(page, 'Explorer').click()
  await button(page, 'Blocks').click()
  await page.getByRole('heading', { name: 'Blocks', level: 1 }).waitFor()
  await button(page, '1 more').click()
  await page.getByRole('menuitem', { name: '“Tone”' }).click()
  await field(page, 'Text').getByText('An hour of work.').waitFor()
  await page.keyboard.press('Escape')
  await button(page, '1 more').waitFor()
  await app.untilKept('An hour of work.', 'closedIn')

  // The letter was offered twice by now, the other text is closed anew.
  page = await app.killAndStart()
  await offered(page, '“Tone”')
  assert.equal(await button(page, '1 more').count(), 0)
  await button(page, 'Blocks').click()
  await button(page, 'Home').click()
  await bringBack(page).waitFor({ state: 'detached' })
  await app.untilKept()

  // Saving the item ends it, too, but a new one has nothing to do with another.
  await closeTone(page, 'Stray.')
  await button(page, 'New block').click()
  await field(page, 'Text').fill('Be brief.')
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await field(page, 'Expected output').fill('First.')
  await button(page, 'Cancel').last().click()
  await button(page, 'Add result').click()
  await field(page, 'Expected output').fill('Second.')
  await button(page, 'Cancel').last().click()
  await field(page, 'Name').fill('Style')
  await page.keyboard.press('Control+s')
  await button(page, 'Edit block').waitFor()
  await editTone(page, 'Be calmer.')
  await page.keyboard.press('Control+s')
  await button(page, 'Edit block').waitFor()
  await button(page, 'Add comment').click()
  await field(page, 'Comment').fill('Third.')
  await button(page, 'Cancel').click()
  await app.untilKept('First.', 'Second.', 'Third.')
  page = await app.killAndStart()
  await offered(page, 'Your comment')
  await button(page, '2 more').click()
  await page.getByRole('menuitem', { name: 'Dismiss all' }).click()
  await app.untilKept()
})

test('a text whose file went with the program says so', async (t) => {
  const app = await openMortalApp(t, addTone)
  let page = app.page()
  const addResult = async (text: string, name: string) => {
    await button(page, 'Add result').click()
    await field(page, 'Expected output').fill(text)
    await field(page, 'AI Tool').fill('Any')
    await field(page, 'Model').fill('One')
    await attach(name)
  }
  const attach = (name: string) =>
    page
      .locator('input[type=file]')
      .setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('Long answer') })
  await button(page, 'Blocks').click()
  await button(page, 'New block').click()
  await field(page, 'Name').fill('Style')
  await field(page, 'Text').fill('Be brief.')
  await button(page, 'Expected Output').click()
  await addResult('Yes.', 'yes.txt')
  await field(page, 'Model').press('Enter')
  await page.getByRole('link', { name: 'yes.txt (11 B)' }).waitFor()
  await addResult('No.', 'no.txt')
  await app.untilKept('yes.txt', 'no.txt')

  page = await app.killAndStart()
  await bringBack(page).click()
  await page.getByText('“yes.txt” wasn’t kept when Brindlewick closed.').waitFor()
  await bringBack(page).click()
  const lost = page.getByText('“no.txt” wasn’t kept when Brindlewick closed. Attach it again.')
  await lost.waitFor()
  await attach('no.txt')
  await lost.waitFor({ state: 'detached' })
  await field(page, 'Model').press('Enter')
  await page.getByRole('link', { name: 'no.txt (11 B)' }).waitFor()
  await button(page, 'Save').click()
  await button(page, 'Edit block').waitFor()
  await page.getByRole('button', { name: /^Expected Output/ }).click()
  await page.getByRole('link', { name: 'no.txt (11 B)' }).waitFor()
  await button(page, 'Older entry').click()
  await page.getByText('Yes.', { exact: true }).waitFor()
})

test('what was declined or discarded is never offered again', async (t) => {
  const app = await openMortalApp(t, addTone)
  await editTone(app.page(), 'Be kind.')
  await app.untilKept('Be kind.')
  let page = await app.killAndStart()
  await button(page, 'Dismiss').click()
  await app.untilKept()

  await editTone(page, 'Be quick.')
  await app.untilKept('Be quick.')
  page.once('dialog', (dialog) => dialog.dismiss())
  await page.close({ runBeforeUnload: true })
  const closed = page.waitForEvent('close')
  await button(page, 'Discard Changes').click()
  await closed
  await app.untilKept()
  page = await app.killAndStart()
  await page.getByRole('heading', { name: 'Home', level: 1 }).waitFor()
  assert.equal(await bringBack(page).count(), 0)
})
