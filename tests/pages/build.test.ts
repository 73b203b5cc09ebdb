/*
 * Drives the Build screen through Playwright and checks how blocks become prompts, prompt sets and
 * Skills, by mouse, by keyboard and as code. A test opens the app with openApp, often with a
 * library filled by prepare, then acts through locators that go by accessible role and name.
 * Results are checked on the page, on the clipboard or in the back end's own answers. Requests
 * sent as 'mcp' or 'renderer' straight to the back end change things behind the page's back, and a
 * dispatched focus event usually follows so that the page notices. The steps of a test build on
 * one another, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator, Page } from 'playwright-core'
import type { Block, Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import type { BackEnd } from '../support/backEnd.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { goTo, goToSearch, reaches } from '../support/keyboard.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

/**
 * Locators look for their element anew at each use, so they may be made before it exists. The
 * exact match matters because many names here contain one another, such as “Save” and “Save as
 * Dynamic”, or “Edit” and “Edit block”.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const field = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const radio = (page: Page, name: string) => page.getByRole('radio', { name, exact: true })
/**
 * Two cards of the same name make an action on this locator fail, as Playwright then finds more
 * than one element. Tests that put a block or prompt on the canvas twice use its card before the
 * second one is there.
 */
const card = (page: Page, name: string) => page.getByRole('listitem', { name, exact: true })
/** In the palette. */
const offer = (page: Page, name: string) => page.getByRole('group', { name, exact: true })
/**
 * Gives the titles in canvas order. It reads once and doesn't wait, so after a change that arrives
 * late, wait for something visible first or repeat the check.
 */
const cards = (page: Page) => page.locator('[data-canvas-entry] h3').allTextContents()
const asks = (page: Page) => page.getByRole('alertdialog').getByText('Discard your changes?')

/**
 * Without the read permission, copiedText couldn't get at the clipboard.
 */
const clipboard = { permissions: ['clipboard-read', 'clipboard-write'] }
const copiedText = (page: Page) => page.evaluate(() => navigator.clipboard.readText())
/**
 * Both of the first two tests must arrive at this text. The heading comes from the set's two
 * checkboxes, the lines from the blocks in the order Role, Style, Message, and the last line is
 * what was typed for {{message}}. The lines start at the margin because indentation would become
 * part of the string.
 */
const COPIED_SET = `## Step 1: Reply

You answer for Harbour Bikes.
Be brief.
It squeaks.`

/**
 * Asks the back end directly, so a check on what is stored doesn't rest on what the page shows.
 * Prompts, prompt sets and Skills all come in this one list.
 */
async function storedPrompts({ request }: BackEnd) {
  return (await request<Prompt[]>('renderer', 'GET', '/prompts')).body
}
async function addBlocks({ request }: BackEnd, ...names: string[]) {
  const added: Block[] = []
  // One request after the other, so the blocks are created in the order of the names. A block
  // “Tone” gets the text “Tone text”, which later tests expect word for word.
  for (const name of names) {
    const block = { name, type: 'Role', content: `${name} text`, tags: [] }
    added.push((await request<Block>('renderer', 'POST', '/blocks', block)).body)
  }
  return added
}
/** A prompt with blocks of its own. */
async function addPrompt({ request }: BackEnd, name: string, ...contents: string[]) {
  // The text serves as the name too: 'First' gives a card titled “First” that reads “First”. The
  // blocks carry no id, which makes them new ones that belong to this prompt, not references to
  // the library.
  const blocks = contents.map((content) => ({ name: content, type: 'Role', content }))
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const prompt = { name, description: '', tags: [], saveMode: 'dynamic', code }
  return (await request<Prompt>('renderer', 'POST', '/prompts/from-code', prompt)).body
}
/**
 * Goes by the name in the Prompts list, so it needs the stored name, not one that is still being
 * typed on the canvas. The wait for the heading keeps the next step from acting on the old screen.
 */
async function openInBuild(page: Page, name: string) {
  await button(page, 'Prompts').click()
  await button(page, name).dblclick()
  await page.getByRole('heading', { name: 'Build', level: 1 }).waitFor()
}

test('from an empty library to a copied prompt set by mouse', async (t) => {
  // Nothing is prepared, so the library is empty, and both hints for that case must show.
  const { page, backEnd } = await openApp(t, { page: clipboard })
  await button(page, 'Build').click()
  await page.getByText('No blocks yet. Create some on the Blocks screen.').waitFor()
  await page.getByText('Drag blocks here to build your prompt').waitFor()

  for (const [index, [name, text]] of [
    ['Role', 'You answer for Harbour Bikes.'],
    ['Style', 'Be brief.'],
    ['Message', '{{message}}'],
  ].entries()) {
    // An empty canvas has its own button for the first block; the later ones come from “Embedded
    // Block”. Nothing is clicked before typing, so the button itself must put the focus in the
    // name field.
    await button(page, index === 0 ? 'Write a first block' : 'Embedded Block').click()
    await page.keyboard.type(name!)
    // The block has a name but no text yet, which isn't enough to apply it.
    assert.ok(await button(page, 'Apply').isDisabled())
    // A save leads to what the block still needs.
    await page.keyboard.press('Control+s')
    await reaches(page, 'Text')
    await page.keyboard.type(text!)
  }
  // Sends this one block to the library as well. After the save, Style must turn up in the palette
  // while the card of Role is still marked as embedded.
  await card(page, 'Style').getByRole('checkbox', { name: 'Save to Block Library' }).click()

  // Without a name it isn't saved, and says so for as long as it has none.
  await button(page, 'Save as Dynamic').click()
  const problem = page.getByText('Give this prompt a name to save it.')
  await problem.waitFor()
  // Typed without a click: the refused save has to have moved the focus to the name field.
  await page.keyboard.type('Reply')
  await problem.waitFor({ state: 'detached' })
  await button(page, 'Apply').click()
  await card(page, 'Role').getByText('Embedded').waitFor()
  await offer(page, 'Style').waitFor()

  // Nothing is lost by now, so nothing is asked.
  await button(page, 'Create variable “message”').click()
  // Makes the variable one that is asked for when copying, which is why the copy dialog further
  // down has a “message” field. The keyboard test creates the same kind with runtime: true.
  await page.getByRole('checkbox', { name: 'Ask me each time' }).click()
  await button(page, 'Save').click()
  await page.getByRole('row', { name: 'message' }).waitFor()

  await button(page, 'Build').click()
  await radio(page, 'Prompt set').click()
  await offer(page, 'Reply').dblclick()
  // The first checkbox adds “Step 1” to the heading and the second adds “Reply”; together they
  // give the first line of COPIED_SET.
  await card(page, 'Reply').getByRole('checkbox', { name: 'Include Step Number' }).click()
  await card(page, 'Reply').getByRole('checkbox', { name: 'Include Name' }).click()
  await page.getByRole('heading', { name: 'Step 1: Reply' }).waitFor()
  await field(page, 'Prompt set name').fill('Complaint')
  await button(page, 'Save prompt set').click()

  await page.getByRole('heading', { name: 'Complaint', level: 2 }).waitFor()
  await button(page, 'Copy to Clipboard').click()
  await field(page, 'message').fill('It squeaks.')
  // Looked for inside the dialog, as the name isn't matched exactly here and “Copy to Clipboard”
  // on the page would fit it too.
  const copy = page.getByRole('dialog').getByRole('button', { name: 'Copy' })
  await showsBriefly(page, 'Copied', () => copy.click())
  assert.equal(await copiedText(page), COPIED_SET)
  // Relies on the list being in order of creation: the prompt first, then the set. The set stores
  // just a reference to the prompt's id, not a copy of its text.
  const [prompt, set] = await storedPrompts(backEnd)
  assert.deepEqual(set?.promptSteps, [{ promptId: prompt?.id }])
})

test('from an empty library to a copied prompt set by keyboard alone', async (t) => {
  const { page } = await openApp(t, {
    page: clipboard,
    prepare: ({ request }) =>
      request('renderer', 'POST', '/variables', { name: 'message', value: '', runtime: true }),
  })
  const { keyboard } = page
  // A key press waits for nothing, unlike a click on a locator, so the app must be on screen
  // before the first shortcut.
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
  await keyboard.press('Control+2')
  await page.getByRole('heading', { name: 'Build', level: 1 }).waitFor()
  await goTo(page, 'Prompt name')
  await keyboard.type('Reply')
  for (const [name, text] of [
    ['Role', 'You answer for Harbour Bikes.'],
    ['Message', '{{message}}'],
    ['Style', 'Be brief.'],
  ]) {
    // The first time, the button lies ahead of the name field. After that the focus is in the text
    // of the last block, and the button lies behind it.
    await goTo(page, 'Embedded Block', name === 'Role' ? 'on' : 'back')
    await keyboard.press('Enter')
    await reaches(page, 'New block name')
    await keyboard.type(name!)
    await goTo(page, 'Text')
    await keyboard.type(text!)
  }
  // Escape leads out of the text, and the keyboard goes on from there.
  await keyboard.press('Escape')
  // The focus moves some time after the key press. Without this wait, the next goTo might still
  // start in the text field.
  await page.waitForFunction(() => document.activeElement === document.body)

  // The last one goes up by one place, and keeps the focus; undone, and done again.
  await goTo(page, 'Move block up', 'back')
  await keyboard.press('Enter')
  // Checks place and name at once, as nth-child counts from 1. The blocks were written as Role,
  // Message, Style; moving Style from third to second gives the order COPIED_SET needs. Undo must
  // put it back in third place, and redo in second.
  await page.locator('li:nth-child(2)[aria-label=Style]').waitFor()
  await reaches(page, 'Move block up')
  await keyboard.press('Control+z')
  await page.locator('li:nth-child(3)[aria-label=Style]').waitFor()
  await keyboard.press('Control+Shift+z')
  await page.locator('li:nth-child(2)[aria-label=Style]').waitFor()
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Reply', level: 2 }).waitFor()

  // The next shortcut works too: no field has the focus but where something new was asked for.
  const goWith = async (key: string, title: string) => {
    await keyboard.press(key)
    await page.getByRole('heading', { name: title, level: 1 }).waitFor()
  }
  await goWith('Control+2', 'Build')
  await goWith('Control+3', 'Prompts')
  await goTo(page, 'New')
  await keyboard.press('Enter')
  await reaches(page, 'Static prompt')
  // The menu opens with the focus on its first choice, and the arrow moves to the second. Escape
  // then leaves the name field, so that the next shortcut isn't pressed from inside it.
  await keyboard.press('ArrowDown')
  await reaches(page, 'Dynamic prompt')
  await keyboard.press('Enter')
  await reaches(page, 'Prompt name')
  await keyboard.press('Escape')
  await goWith('Control+3', 'Prompts')
  await goWith('Control+2', 'Build')
  await goTo(page, 'Prompt')
  // Arrow keys change the choice within a group of radio buttons. From “Prompt” this one leads to
  // “Prompt set”, as the hint about dragging prompts confirms.
  await keyboard.press('ArrowLeft')
  await page.getByText('Drag prompts here to build your prompt set').waitFor()
  await goToSearch(page)
  // Part of the name is enough to find “Reply”. The arrow leads from the search field into the
  // results, and Enter adds the prompt to the canvas.
  await keyboard.type('rep')
  await keyboard.press('ArrowDown')
  await reaches(page, 'Reply')
  await keyboard.press('Enter')
  await card(page, 'Reply').waitFor()
  await goTo(page, 'Include Step Number')
  await keyboard.press('Space')
  await goTo(page, 'Include Name')
  await keyboard.press('Space')
  await goTo(page, 'Prompt set name', 'back')
  await keyboard.type('Complaint')
  await keyboard.press('Control+s')
  await page.getByRole('heading', { name: 'Complaint', level: 2 }).waitFor()
  await keyboard.press('Control+Shift+c')
  await field(page, 'message').waitFor()
  // No click and no goTo before it: the dialog must open with its first field focused, and Enter
  // there must copy.
  await keyboard.type('It squeaks.')
  await showsBriefly(page, 'Copied', () => keyboard.press('Enter'))
  assert.equal(await copiedText(page), COPIED_SET)
})

test('blocks are dragged to their places', async (t) => {
  const { page } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'A', 'B', 'C') })
  await button(page, 'Build').click()
  // The hint of the empty canvas serves as the target for the first drop. Later drops aim at
  // cards.
  const canvas = page.getByText('Drag blocks here to build your prompt')

  /** Drops something on the upper or the lower part of a card. */
  async function drag(from: Locator, onto: Locator, part: 'upper' | 'lower') {
    // Raw mouse moves neither wait nor scroll, so hover first brings the source into view and the
    // pointer onto it. The target is measured after the button is down. For a card at y 100 with
    // height 50, 'upper' is y 110 and 'lower' is y 140, on either side of the middle at 125. The
    // four steps give the page several move events, as a hand would.
    await from.hover()
    await page.mouse.down()
    const { x, y, width, height } = (await onto.boundingBox())!
    await page.mouse.move(x + width / 2, y + height * (part === 'upper' ? 0.2 : 0.8), { steps: 4 })
    await page.mouse.up()
  }
  // A lands on the empty canvas, B above A gives B, A, and C below B gives B, C, A.
  await drag(offer(page, 'A'), canvas, 'upper')
  await drag(offer(page, 'B'), card(page, 'A'), 'upper')
  await drag(offer(page, 'C'), card(page, 'B'), 'lower')
  assert.deepEqual(await cards(page), ['B', 'C', 'A'])
  // A card that is already on the canvas takes the place of the one it is dropped on. B leaves the
  // first place, C and A move up, and B ends last, although it was dropped on the upper part of A.
  await drag(card(page, 'B').locator('[data-grip]'), card(page, 'A'), 'upper')
  assert.deepEqual(await cards(page), ['C', 'A', 'B'])

  // Given up, a drag changes nothing; a short one is a click, and two of these add a block.
  await offer(page, 'A').hover()
  await page.mouse.down()
  await card(page, 'C').hover()
  // Shows that the drag has begun, so Escape has something to give up. The button is released
  // afterwards, or it would still be down for the next gesture.
  await page.getByText('Drop here to add at the end').waitFor()
  await page.keyboard.press('Escape')
  await page.mouse.up()
  await offer(page, 'C').dblclick()
  assert.deepEqual(await cards(page), ['C', 'A', 'B', 'C'])
  // One step takes back the second C, the other the move of B. Had the drag that was given up left
  // a step of its own, this would end at C, A, B.
  for (let step = 0; step < 2; step++) await button(page, 'Undo').click()
  assert.deepEqual(await cards(page), ['B', 'C', 'A'])
})

test('whoever clears a saved Skill for the next one can leave it as it is', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'A', 'B') })
  await button(page, 'Build').click()
  await radio(page, 'Skill').click()
  await offer(page, 'A').dblclick()
  await field(page, 'Skill title').fill('Erik')
  await button(page, 'Apply').click()
  // The button's new name tells that Erik is saved and that the canvas still belongs to it. That
  // is the state in which clearing has to warn.
  await button(page, 'Update Skill').waitFor()
  await button(page, 'Clear').click()
  await page.getByText('Saving will change “Erik”.').waitFor()
  await button(page, 'Start a new one instead').click()
  await reaches(page, 'Skill title')
  await page.keyboard.type('Doris')
  await offer(page, 'B').dblclick()
  await button(page, 'Save as Dynamic Skill').click()
  await page.getByRole('heading', { name: 'Doris', level: 2 }).waitFor()
  // Erik must still have its one block: clearing the canvas and starting anew may not reach the
  // stored Skill. The result is sorted, so the order of the list doesn't matter.
  const stored = (await storedPrompts(backEnd)).map(({ name, blockRefs }) => [
    name,
    blockRefs?.length,
  ])
  assert.deepEqual(stored.sort(), [
    ['Doris', 1],
    ['Erik', 1],
  ])
})

test('what is typed while a prompt is saved is neither taken nor lost', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: (backEnd) => addPrompt(backEnd, 'Letter', 'First'),
  })
  await openInBuild(page, 'Letter')
  await card(page, 'First').getByRole('button', { name: 'Edit block' }).click()
  await page.getByText('This block is embedded in this prompt only.').waitFor()
  // Continues “First” to “First words”, so the editor must open with the caret at the end of the
  // text.
  await page.keyboard.type(' words')
  await page.keyboard.press('Control+s')
  await card(page, 'First').getByText('First words').waitFor()
  await field(page, 'Prompt name').fill('Letters')

  // Holds the answer to the save back until end is called, so that the test can type while it is
  // under way. Waiting for asked makes sure that the request has gone out before “ lost” is typed.
  const refused = await holdAnswers(page, 'PATCH', '/prompts/*/from-code')
  await page.keyboard.press('Control+s')
  await refused.asked
  await page.keyboard.type(' lost')
  await page.keyboard.press('Control+s')
  refused.end('refuse')
  await page.getByText('Refused by the test.').waitFor()
  // The focus must have survived the refusal, as nothing is clicked. “Letters” plus “ home”
  // without “ lost” shows that keys pressed during the save were not taken, while those after it
  // were.
  await page.keyboard.type(' home')
  assert.equal(await field(page, 'Prompt name').inputValue(), 'Letters home')
  await button(page, 'Blocks').click()
  await asks(page).waitFor()
  await page.keyboard.press('Escape')

  // Saved, it is saved: also when the lists can't be read again.
  await page.route('**/prompts?news*', (route) => route.fulfill({ status: 500 }), { times: 1 })
  await button(page, 'Apply').click()
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]'))
  await button(page, 'Cancel').click()
  await page.getByRole('heading', { name: 'Letters home', level: 2 }).waitFor()
  // The rest must be empty: a refused save, a repeated one and a good one still leave one prompt.
  const [prompt, ...others] = await storedPrompts(backEnd)
  assert.deepEqual([prompt?.name, others], ['Letters home', []])
  const { body } = await backEnd.request<Block>(
    'renderer',
    'GET',
    `/blocks/${prompt?.blockRefs?.[0]?.blockId}`,
  )
  assert.equal(body.content, 'First words')
})

test('a prompt is found by the words of its embedded blocks', async (t) => {
  const { page } = await openApp(t, {
    async prepare(backEnd) {
      await addPrompt(backEnd, 'Refund', 'It takes five days')
      await addPrompt(backEnd, 'Exchange', 'It takes a week')
    },
  })
  for (const [screen, role] of [
    ['Prompts', 'row'],
    ['Chat & Browse', 'option'],
  ] as const) {
    await button(page, screen).click()
    // Waiting for the row first gives meaning to its disappearance. On a list that hasn't loaded
    // yet, 'detached' would hold at once. Neither prompt's name contains “five days”, so the match
    // must come from the block.
    await page.getByRole(role, { name: 'Exchange' }).waitFor()
    await page.getByRole('main').getByLabel('Search', { exact: true }).fill('five days')
    await page.getByRole(role, { name: 'Exchange' }).waitFor({ state: 'detached' })
    await page.getByRole(role, { name: 'Refund' }).waitFor()
  }
})

test('a prompt loses none of its blocks unseen', async (t) => {
  const { page, backEnd } = await openApp(t, {
    prepare: (backEnd) => addPrompt(backEnd, 'Letter', 'First', 'Second'),
  })
  // Blocks that can't be read are no reason to drop them.
  const reads = '**/blocks?ids=*'
  await page.route(reads, (route) => route.fulfill({ status: 500 }))
  await openInBuild(page, 'Letter')
  await page.getByText('Some blocks of this prompt couldn’t be read').waitFor()
  // While blocks are unread, neither a save nor editing as code is offered, since both would work
  // from an incomplete list.
  assert.ok(await button(page, 'Update Prompt').isDisabled())
  await radio(page, 'Code').click()
  assert.ok(await button(page, 'Edit').isDisabled())
  await page.unroute(reads)
  await radio(page, 'Visual').click()
  await card(page, 'Second').waitFor()
  assert.ok(await button(page, 'Update Prompt').isEnabled())

  // What an AI app changes meanwhile shows wherever nobody is at work.
  await field(page, 'Prompt name').fill('Letters')
  // One prompt was prepared, and the cast to a tuple of one lets it be taken apart without checks.
  // These blockRefs keep the original order, First then Second, for the steps below.
  const [{ id, blockRefs }] = (await storedPrompts(backEnd)) as [Prompt]
  // Changes the stored prompt past the page, then sends the window a focus event, as if someone
  // came back to the app. That makes the page read again.
  async function changeByAiApp(blockRefs: Prompt['blockRefs']) {
    await backEnd.request('mcp', 'PATCH', `/prompts/${id}`, { blockRefs })
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  }
  // Repeats the comparison until it holds or the time runs out, because cards reads once and the
  // new order arrives late.
  const shows = (names: string[]) =>
    t.waitFor(async () => assert.deepEqual(await cards(page), names), { timeout: PATIENCE_MS })
  // The name is being changed here and the blocks elsewhere. Both must stand: the new order shows,
  // and “Letters” stays in its field.
  await changeByAiApp(blockRefs!.toReversed())
  await shows(['Second', 'First'])
  assert.equal(await field(page, 'Prompt name').inputValue(), 'Letters')
  await field(page, 'Prompt name').fill('Letter')
  await card(page, 'First').getByRole('button', { name: 'Edit block' }).click()
  const text = page.getByRole('dialog').getByRole('textbox', { name: 'Text' })
  await text.fill('Half a word')
  // With the dialog open, the change must not touch the text in it. The order on the canvas is
  // checked once the dialog is closed.
  await changeByAiApp(blockRefs)
  assert.equal(await text.innerText(), 'Half a word')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await shows(['First', 'Second'])

  // So do its own blocks, which are in no list: their old words must not be saved again.
  const { blockId } = blockRefs![0]!
  await backEnd.request('mcp', 'PATCH', `/blocks/${blockId}`, { content: 'Newer words' })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await card(page, 'First').getByText('Newer words').waitFor()
  await backEnd.request('mcp', 'PATCH', `/prompts/${id}`, { tags: ['calm'] })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await button(page, 'Remove calm').waitFor()

  // One that is deleted while it is edited comes back with what was written.
  const deleted = page.getByText('A block in this prompt was deleted: First.')
  await card(page, 'First').getByRole('button', { name: 'Edit block' }).click()
  await text.fill('Last words')
  await backEnd.request('renderer', 'DELETE', `/blocks/${blockId}`)
  await backEnd.request('mcp', 'PATCH', `/prompts/${id}`, { tags: [] })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await deleted.waitFor()
  await page.keyboard.press('Control+s')
  await card(page, 'First').getByText('Last words').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Undo takes back the rescue of the block, so the notice of its deletion must return.
  await page.keyboard.press('Control+z')

  // It is named, and can be taken out.
  await deleted.waitFor()
  await button(page, 'Cancel').click()
  await openInBuild(page, 'Letter')
  await deleted.waitFor()
  // The prompt was opened afresh, so the placeholder comes from what is stored: the reference to
  // the deleted block remains, with its name, until someone takes it out.
  assert.deepEqual(await cards(page), ['[Block removed: First]', 'Second'])
  await button(page, 'Take it out').click()
  await page.getByText('A block in this prompt was deleted').waitFor({ state: 'detached' })
  assert.deepEqual(await cards(page), ['Second'])

  // Deleted meanwhile, the prompt doesn't take its words along.
  await backEnd.request('renderer', 'DELETE', `/prompts/${id}`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The button goes once the page knows of the deletion. Saving before that would test another
  // case.
  await button(page, 'Add to favorites').waitFor({ state: 'detached' })
  await button(page, 'Update Prompt').click()
  await button(page, 'Keep Editing').click()
  await page.getByText('This prompt was deleted meanwhile, so').waitFor()
  assert.deepEqual(await cards(page), ['Second'])
  // The canvas now holds the last copy of this work, so leaving must still ask.
  await button(page, 'Blocks').click()
  await asks(page).waitFor()
})

test('a library block edited on the canvas keeps what others write in it', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'Tone') })
  // Takes the first block in the library, which is enough as just one was prepared. The id is
  // fetched before the edits, since the name changes.
  const stored = async () => (await backEnd.request<Block[]>('renderer', 'GET', '/blocks')).body[0]!
  const { id } = await stored()
  await button(page, 'Build').click()
  await offer(page, 'Tone').dblclick()
  await card(page, 'Tone').getByRole('button', { name: 'Edit block' }).click()
  await page.getByRole('dialog').getByRole('textbox', { name: 'Name' }).fill('Voice')
  await backEnd.request('mcp', 'PATCH', `/blocks/${id}`, { content: 'Be calm.' })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByRole('dialog').getByText('Be calm.').waitFor()
  // No focus event follows, so the page isn't told of the new tag before it saves. The save of the
  // name must still leave the tag in place.
  await backEnd.request('mcp', 'PATCH', `/blocks/${id}`, { tags: ['calm'] })
  await button(page, 'Save block').click()
  await offer(page, 'Voice').waitFor()
  const { name, content, tags } = await stored()
  assert.deepEqual([name, content, tags], ['Voice', 'Be calm.', ['calm']])

  // Opened again, the dialog has forgotten what was dropped. Deleted elsewhere, the block doesn't
  // take along what is typed here.
  const text = page.getByRole('dialog').getByRole('textbox', { name: 'Text' })
  const edit = () => card(page, 'Voice').getByRole('button', { name: 'Edit block' }).click()
  await edit()
  await text.fill('Dropped.')
  await button(page, 'Cancel').click()
  await edit()
  // innerText, not inputValue: the text editor isn't a plain input, and inputValue works on form
  // fields alone.
  assert.equal(await text.innerText(), 'Be calm.')
  await text.fill('Be kind.')
  await backEnd.request('renderer', 'DELETE', `/blocks/${id}`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The page must have noticed the deletion before the save. A library block's placeholder bears
  // no name, unlike that of an embedded block.
  await page.locator('[data-canvas-entry][aria-label="[Block removed]"]').waitFor()
  await button(page, 'Save block').click()
  await button(page, 'Keep Editing').click()
  await page.getByText('This block was deleted meanwhile, so').waitFor()
  await page.getByRole('dialog').getByText('Be kind.').waitFor()
})

test('a composition is written as code', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'Tone') })
  await button(page, 'Build').click()
  await offer(page, 'Tone').dblclick()
  await field(page, 'Prompt name').fill('Letter')
  await radio(page, 'Code').click()
  await button(page, 'Edit').click()
  const code = field(page, 'Canvas code')
  // Kept for the id of Tone in it, which the code written below needs.
  const shown = await code.inputValue()

  // Left as it was, it asks nothing.
  await radio(page, 'Visual').click()
  await radio(page, 'Code').click()
  await button(page, 'Edit').click()
  // Valid JSON, but a list where an object is expected, so it is the shape that gets reported.
  await code.fill('[]')
  await button(page, 'Format').click()
  await page.getByText('Expected a JSON object with').waitFor()
  await button(page, 'Embedded Block').click()
  await asks(page).waitFor()
  await page.keyboard.press('Escape')

  const { id } = JSON.parse(shown).blocks[0]
  const added = { name: 'New', type: 'Task', content: 'Write to {{who}}.' }
  // The entry without an id becomes a new block. The one with an id refers to the library block,
  // whose own text wins: “Ignored” has to turn into “Tone text”.
  const typed = { brindlewickFormat: 'blocks/v1', blocks: [added, { id, content: 'Ignored' }] }
  await code.fill(JSON.stringify(typed))
  const reading = await holdAnswers(page, 'GET', '/blocks?ids=*')
  await button(page, 'Format').click()
  await reading.asked
  // The code is a single line, so End reaches its very end. The space is typed while the blocks
  // are still being read, and the late answer must not overwrite it with formatted code.
  await code.press('End')
  await page.keyboard.type(' ')
  reading.end('answer')
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]'))
  assert.equal(await code.inputValue(), `${JSON.stringify(typed)} `)
  await button(page, 'Format').click()
  // “who” in quotation marks occurs nowhere in the typed code, which has it as {{who}}. Its
  // appearance therefore marks the formatted text.
  await page.waitForFunction(() => document.querySelector('textarea')?.value.includes('"who"'))
  assert.equal(JSON.parse(await code.inputValue()).blocks[1].content, 'Tone text')

  // It is what is saved, and then shows as cards.
  await button(page, 'Apply').click()
  await button(page, 'Edit').waitFor()
  await radio(page, 'Visual').click()
  assert.deepEqual(await cards(page), ['New', 'Tone'])
  assert.equal((await storedPrompts(backEnd))[0]?.blockRefs?.length, 2)
})

test('a prompt set isn’t copied without one of its steps', async (t) => {
  const { page, backEnd } = await openApp(t, {
    page: clipboard,
    async prepare(backEnd) {
      // Created one after the other, so that Read comes first in the list; the path of its block
      // is taken from there below.
      for (const name of ['Read', 'Reply']) await addPrompt(backEnd, name, `${name} it.`)
    },
  })
  await button(page, 'Build').click()
  await radio(page, 'Prompt set').click()
  await offer(page, 'Read').dblclick()
  await card(page, 'Read').getByText('Read it.').waitFor()

  const reads = '**/resolve?*'
  // Set after Read has loaded, so that Reply alone can't be read. Copying is still off for the
  // whole set. Once the route is gone, the page recovers without a click.
  await page.route(reads, (route) => route.fulfill({ status: 500 }))
  await offer(page, 'Reply').dblclick()
  await card(page, 'Reply').getByText('This prompt couldn’t be read. Trying again…').waitFor()
  assert.ok(await button(page, 'Copy').isDisabled())
  await page.unroute(reads)
  await card(page, 'Reply').getByText('Reply it.').waitFor()

  // A copy takes what the prompts say now.
  const [{ blockRefs }] = (await storedPrompts(backEnd)) as [Prompt]
  const path = `/blocks/${blockRefs![0]!.blockId}`
  // The page gets no focus event, so the card may still show the old text. The copy must read the
  // prompts again by itself.
  await backEnd.request('renderer', 'PATCH', path, { content: 'Read all of it.' })
  await showsBriefly(page, 'Copied', () => button(page, 'Copy').click())
  assert.equal(await copiedText(page), 'Read all of it.\n\nReply it.')

  // So does one whose values were typed before the set was changed.
  const variable = { name: 'who', value: '', runtime: true }
  await backEnd.request('renderer', 'POST', '/variables', variable)
  await backEnd.request('renderer', 'PATCH', path, { content: 'Ask {{who}}.' })
  await button(page, 'Copy').click()
  await field(page, 'who').fill('Ann')
  // Closes the dialog with “Ann” typed but not copied. Adding a step then changes the set, and the
  // typed value must still be on offer in the next dialog.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await offer(page, 'Reply').dblclick()
  await button(page, 'Bring it back').click()
  await showsBriefly(page, 'Copied', () => field(page, 'who').press('Enter'))
  assert.equal(await copiedText(page), 'Ask Ann.\n\nReply it.\n\nReply it.')

  // Another kind would take the steps away.
  await radio(page, 'Skill').click()
  await page.getByText('the prompts on the canvas will be cleared').waitFor()
  await button(page, 'Cancel').click()
  assert.deepEqual(await cards(page), ['Read', 'Reply', 'Reply'])
})

test('a Skill is made of blocks and keeps its files', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'Steps') })
  await button(page, 'Build').click()
  await radio(page, 'Skill').click()
  await offer(page, 'Steps').dblclick()
  await card(page, 'Steps').getByRole('checkbox', { name: 'Heading' }).click()
  await page.keyboard.press('Control+s')
  await page.getByText('Give this Skill a title to save it.').waitFor()
  // No Skill title is filled in: the name is enough for the save, and it is the one the Prompts
  // list shows further down.
  await field(page, 'Name').fill('bike-fitting')
  await field(page, 'Description').fill('Fits a bike.')
  await page.getByRole('heading', { name: 'Steps', level: 2 }).waitFor()
  assert.ok(await button(page, 'Copy SKILL.md').isDisabled())
  await button(page, 'Add file').click()
  await page.getByRole('menuitem').first().click()
  await page.keyboard.type('sizes.md')
  await button(page, 'Done').click()
  await button(page, 'Apply').click()
  await button(page, 'Update Skill').waitFor()
  await page.getByText('Not linked from SKILL.md yet').waitFor()
  assert.ok(await button(page, 'Copy SKILL.md').isEnabled())

  // A save of the files sends them all: so they must include what others have added.
  const [{ id }] = (await storedPrompts(backEnd)) as [Prompt]
  // The request sends the whole list, so sizes.md is in it along with the new file.
  const files = ['sizes.md', 'prices.md'].map((path) => ({ path, text: '' }))
  await backEnd.request('mcp', 'PATCH', `/prompts/${id}`, { files })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await button(page, 'Remove prices.md').waitFor()

  // A list of files that can't be read is never taken for an empty one.
  await button(page, 'Prompts').click()
  const search = page.getByRole('main').getByRole('textbox', { name: 'Search' })
  await search.fill('bike')
  // From here on the files can't be read. The Skill is saved with a new title all the same, and
  // the count of 2 at the end shows that the save didn't empty the list.
  await page.route('**/prompts/*/files', (route) => route.fulfill({ status: 500 }))
  await openInBuild(page, 'bike-fitting')
  await button(page, 'Try again').waitFor()
  await field(page, 'Skill title').fill('Bike fitting')
  await button(page, 'Update Skill').click()
  await page.getByRole('heading', { name: 'Bike fitting', level: 2 }).waitFor()
  // Saving leads back to the Prompts screen, where the search must be as it was left.
  assert.equal(await search.inputValue(), 'bike')
  const [skill] = await storedPrompts(backEnd)
  assert.deepEqual(
    [skill?.kind, skill?.skill?.name, skill?.skillFileCount],
    ['skill', 'bike-fitting', 2],
  )
})

test('a result that is discarded is gone, and the prompt is saved without it', async (t) => {
  const { page } = await openApp(t, { prepare: (backEnd) => addPrompt(backEnd, 'Letter', 'Tone') })
  await openInBuild(page, 'Letter')
  await field(page, 'Prompt name').fill('Long letter')
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  // The tool and model are left empty, so the result is unfinished when the prompt is applied, and
  // the app asks what to do with it.
  await page.keyboard.type('Half of what it gave')
  await button(page, 'Apply').click()
  await button(page, 'Discard Result').click()
  await button(page, 'Add result').waitFor()
  // Goes straight on without a question about changes, which shows that the save went through
  // after the discard.
  await button(page, 'Prompts').click()
  await button(page, 'Long letter').waitFor()
})

test('a prompt saved as its text leaves the canvas, whatever failed after that', async (t) => {
  const { page, backEnd } = await openApp(t, { prepare: (backEnd) => addBlocks(backEnd, 'Tone') })
  await button(page, 'Build').click()
  await offer(page, 'Tone').dblclick()
  await field(page, 'Prompt name').fill('Letter')
  await button(page, 'Expected Output').click()
  await button(page, 'Add result').click()
  await page.keyboard.type('What it gave')
  await field(page, 'AI Tool').fill('Any')
  await field(page, 'Model').fill('Any')
  await button(page, 'Save').click()
  // Fails the saving of the result, not that of the prompt. The message is matched up to “couldn”,
  // as getByText is content with part of the text.
  await page.route('**/expected-outputs', (route) => route.fulfill({ status: 500 }))
  await button(page, 'Save as Static').click()
  await page.getByText('Saved. 1 expected output couldn').waitFor()
  await button(page, 'Continue').click()
  await page.getByRole('heading', { name: 'Letter', level: 2 }).waitFor()
  const stored = await storedPrompts(backEnd)
  // Exactly one prompt, with the block's text in place of a reference: the failure afterwards
  // neither undid the save nor led to a second one.
  assert.deepEqual(
    stored.map(({ saveMode, staticText }) => [saveMode, staticText]),
    [['static', 'Tone text']],
  )
})
