import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page, Request } from 'playwright-core'
import { openApp } from '../../../tests/support/app.ts'
import type { BackEnd } from '../../../tests/support/backEnd.ts'
import { PATIENCE_MS } from '../../../tests/support/patience.ts'
import type { Block, Variable } from '../../shared/items.ts'
import type { NotificationItem } from '../../shared/schemas/notifications.ts'
import { FEATURE_PRESETS } from '../../shared/settings/features.ts'

const link = (page: Page, name: string) =>
  page.getByRole('navigation').getByRole('button', { name, exact: true })
const screen = (page: Page, title: string) => page.getByRole('heading', { name: title, level: 1 })

async function addBlock(backEnd: BackEnd, name: string, content: string) {
  const block = { name, type: 'Role', content, tags: [] }
  return (await backEnd.request<Block>('mcp', 'POST', '/blocks', block)).body
}

/** Counts what is drawn anew in the page, from now on. */
async function watchDrawing(page: Page) {
  const count = await page.evaluateHandle(() => {
    const changes = { seen: 0 }
    new MutationObserver((records) => {
      changes.seen += records.length
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
    return changes
  })
  return () => count.evaluate(({ seen }) => seen)
}

/** As by the window's own button; what the browser asks is answered as our window does. */
async function closeWindow(page: Page) {
  page.once('dialog', (dialog) => dialog.dismiss())
  await page.close({ runBeforeUnload: true })
}

/** Comes back to the window, and waits until all that it then asks for is answered. */
async function comeBack(page: Page) {
  await page.getByText(/· v\d/).waitFor() // the first load is over, with answers of its own
  const answers = ['/blocks?news', '/variables?news', '/notifications'].map((path) =>
    isAnswered(page, path),
  )
  await page.evaluate(() => void window.dispatchEvent(new Event('focus')))
  await Promise.all(answers)
}

/**
 * Until the next answer from this path is here, to its last byte. Some count as failed: the browser drops
 * the request once the page has read all, sometimes before it knows that nothing more comes.
 */
function isAnswered(page: Page, path: string) {
  const isAsked = (request: Request) => request.url().includes(path)
  return Promise.race([
    page.waitForEvent('requestfinished', isAsked),
    page.waitForEvent('requestfailed', isAsked),
  ])
}

test('the person moves between screens, and back the way they came', async (t) => {
  const { page, tell } = await openApp(t)
  await link(page, 'Blocks').click()
  await screen(page, 'Blocks').waitFor()
  await page.keyboard.press('Control+4')
  await screen(page, 'Explorer').waitFor()
  await link(page, 'Back').click()
  await screen(page, 'Blocks').waitFor()
  await link(page, 'Back').click()
  await screen(page, 'Home').waitFor()
  assert.ok(await link(page, 'Back').isDisabled())

  await tell.updateState({ status: 'available', version: '9.0.0' })
  await page.getByText('Brindlewick 9.0.0 is available.').waitFor()
  await page.getByRole('button', { name: 'Later' }).click()
  await tell.updateState({ status: 'ready', version: '9.0.0', installsOnClose: true })
  await page.getByRole('button', { name: 'Restart to update' }).waitFor()
  const problem = 'Version 9.0.0 couldn’t be installed.'
  await tell.updateState({ status: 'ready', version: '9.0.0', installsOnClose: true, problem })
  await page.getByText(problem).waitFor()
})

test('a list follows an outside agent, and without news nothing is drawn', async (t) => {
  const { page, backEnd } = await openApp(t)
  await link(page, 'Blocks').click()
  await addBlock(backEnd, 'Careful assistant', 'Name your sources.')
  await comeBack(page)
  await page.getByText('Careful assistant').waitFor()

  const drawn = await watchDrawing(page)
  async function drawsNothing() {
    const before = await drawn() // with what the answers of before have still brought
    await comeBack(page)
    assert.equal(await drawn(), before)
  }
  await t.waitFor(drawsNothing, { timeout: PATIENCE_MS })
})

test('a link says what became of an item that isn’t there any more', async (t) => {
  const ids = { old: '', gone: '' }
  const { page, backEnd, tell } = await openApp(t, {
    async prepare(backEnd) {
      ids.old = (await addBlock(backEnd, 'Old', 'First text')).id
      await backEnd.request('renderer', 'POST', `/blocks/${ids.old}/archive`)
      ids.gone = (await addBlock(backEnd, 'Gone', 'Second text')).id
      await backEnd.request('renderer', 'DELETE', `/blocks/${ids.gone}`)
    },
  })

  for (const [id, fate, place] of [
    [ids.old, '“Old” is archived', 'Show in Archive'],
    [ids.gone, '“Gone” was deleted', 'Show in Recently deleted'],
  ] as const) {
    await tell.deepLink({ kind: 'block', id })
    await page.getByRole('region', { name: fate }).getByRole('button', { name: place }).click()
    await page.getByRole('row', { name: fate.slice(1, 4) }).waitFor()
  }
  await tell.deepLink({ kind: 'prompt', id: 'never-there' })
  await page.getByText('This prompt isn’t in your library').waitFor()

  const variable = { name: 'audience', value: 'Children' }
  const { body } = await backEnd.request<Variable>('renderer', 'POST', '/variables', variable)
  await comeBack(page)
  await link(page, 'Home').click()
  await page.getByRole('combobox', { name: 'Search' }).fill('audience')
  const found = page.getByRole('option', { name: 'audience' })
  await found.waitFor()
  await backEnd.request('renderer', 'DELETE', `/variables/${body.id}`)
  await found.click()
  await page.getByText('This variable isn’t in your library').waitFor()
})

test('of two links the later one counts, even if its item is found sooner', async (t) => {
  const { page, backEnd, tell } = await openApp(t)
  const listed = await addBlock(backEnd, 'Listed', 'First text')
  await link(page, 'Blocks').click()
  await comeBack(page)
  await page.getByText('Listed').waitFor()
  const { promise: isReleased, resolve: release } = Promise.withResolvers<void>()
  await page.route('**/blocks?news*', async (route) => {
    await isReleased
    await route.continue()
  })

  const unlisted = await addBlock(backEnd, 'Unlisted', 'Second text')
  await tell.deepLink({ kind: 'block', id: unlisted.id })
  await tell.deepLink({ kind: 'block', id: listed.id })
  const shown = page.getByRole('heading', { name: 'Listed', level: 2, exact: true })
  await shown.waitFor()
  release()
  await page.getByText('Unlisted').waitFor()
  await comeBack(page) // reads the list after all who have asked for it before
  assert.ok(await shown.isVisible())
})

test('links and notifications open their item, but never drop an edit unasked', async (t) => {
  const { page, backEnd, tell } = await openApp(t, {
    prepare: ({ request }) =>
      request('renderer', 'PATCH', '/settings', { features: FEATURE_PRESETS.simple }),
  })
  const linked = await addBlock(backEnd, 'Linked', 'First text')
  const edited = await addBlock(backEnd, 'Edited', 'Second text')
  const items = [
    toDo({ intent: 'open-variables', label: 'Open variables' }),
    toDo({ intent: 'open-item', label: 'Open' }, { entityType: 'block', id: edited.id }),
  ]
  await page.route('**/notifications', (route) => route.fulfill({ json: { items } }))
  await comeBack(page)

  // Who has hidden the variables finds their switch.
  const bell = page.getByRole('button', { name: 'Notifications, 2 to do' })
  await bell.click()
  await page.getByRole('button', { name: 'Open variables', exact: true }).click()
  await page.locator('[data-setting="feature-variables"]:focus-within').waitFor()

  await tell.deepLink({ kind: 'block', id: linked.id })
  const name = page.getByPlaceholder('Block name')
  await page.getByRole('button', { name: 'Edit block' }).click()
  await name.fill('Not saved yet')

  await bell.click()
  await page.getByRole('button', { name: 'Open', exact: true }).click()
  const question = page.getByRole('alertdialog')
  await question.waitFor()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  assert.equal(await name.inputValue(), 'Not saved yet')

  await tell.deepLink({ kind: 'block', id: edited.id })
  await question.getByRole('button', { name: 'Discard' }).click()
  await page.getByRole('heading', { name: 'Edited', level: 2 }).waitFor()

  await page.getByRole('button', { name: 'Edit block' }).click()
  await name.fill('Not saved yet')
  await closeWindow(page)
  await question.getByRole('button', { name: 'Keep Editing' }).click()
  await page.evaluate(() => Object.assign(window.brindleWick!, { downloadsRunning: 1 }))
  await tell.updateState({ status: 'ready', version: '9.0.0', installsOnClose: true })
  await page.getByRole('button', { name: 'Restart to update' }).click()
  await question.getByRole('button', { name: 'Discard' }).click()
  const unfinished = page.getByRole('alertdialog', { name: 'Close before it’s finished?' })
  await unfinished.getByRole('button', { name: 'Cancel' }).click()
  await unfinished.waitFor({ state: 'detached' })

  await closeWindow(page)
  await question.getByRole('button', { name: 'Discard' }).click()
  await Promise.all([
    page.waitForEvent('close'),
    page.getByRole('button', { name: 'Close anyway', exact: true }).click(),
  ])
})

function toDo(
  action: NotificationItem['actions'][number],
  data: NotificationItem['data'] = {},
): NotificationItem {
  return {
    id: action.intent,
    kind: 'action',
    source: 'sync',
    code: action.intent,
    title: 'Something happened on two computers',
    message: 'Look at what was kept.',
    libraryId: null,
    libraryName: null,
    createdAt: new Date().toISOString(),
    guide: null,
    actions: [action],
    data,
  }
}

test('a screen that can’t be drawn leaves the others to work with', async (t) => {
  const { page, backEnd } = await openApp(t)
  await addBlock(backEnd, 'Broken', 'Its text')
  await page.route('**/blocks?news*', async (route) => {
    const answer = await (await route.fetch()).json()
    for (const block of answer.items) block.content = null
    await route.fulfill({ json: answer })
  })
  await page.reload()
  await link(page, 'Blocks').click()
  await page.getByRole('alert').getByText('This screen can’t be shown').waitFor()
  await link(page, 'Archive').click()
  await page.getByText('Nothing archived').waitFor()
})

test('nothing of the library is in the page before the password', async (t) => {
  const { page } = await openApp(t, {
    async prepare({ request }) {
      await request('renderer', 'POST', '/folders', { name: 'Merger plans', parentId: null })
      await request('renderer', 'POST', '/app-lock/enable', { password: 'open' })
    },
  })
  const password = page.getByRole('textbox', { name: 'App Lock password' })
  await password.waitFor()
  await page.route('**/settings', (route) => route.abort(), { times: 1 })
  const folders = isAnswered(page, '/folders')
  await page.reload()
  await page.getByText('Could not load workspace data').waitFor()
  assert.equal(await page.getByRole('navigation').count(), 0)

  await password.waitFor()
  await folders
  assert.doesNotMatch(await page.content(), /Merger plans|<nav/)
  await password.fill('open')
  await page.keyboard.press('Enter')
  await page.getByText('Merger plans').waitFor()
})

test('a window that could load nothing loads all at the press of a button', async (t) => {
  const { page } = await openApp(t)
  await page.clock.install()
  await page.route('**/api/**', (route) => route.abort())
  await page.reload()
  await page.getByText('That didn’t work. Try again.').waitFor()
  await page.clock.pauseAt(Date.now() + 10_000) // nothing is tried again by itself
  await page.unrouteAll()
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByRole('combobox', { name: 'Search' }).waitFor()
})

test('the lock hides everything and keeps it as it is', async (t) => {
  const { page, backEnd, tell } = await openApp(t, {
    async prepare({ request }) {
      await request('renderer', 'POST', '/app-lock/enable', { password: 'open' })
      await request('renderer', 'PATCH', '/settings', { autoLockMinutes: 5 })
    },
  })
  await page.clock.install()
  await page.reload()
  const password = page.getByRole('textbox', { name: 'App Lock password' })
  await password.fill('wrong')
  await page.keyboard.press('Enter')
  await page.getByText('Incorrect password.').waitFor()
  await page.keyboard.type('open')
  await page.keyboard.press('Enter')

  await link(page, 'Blocks').click()
  await screen(page, 'Blocks').waitFor()
  await page.keyboard.press('Control+n')
  const name = page.getByPlaceholder('Block name')
  await name.fill('Not saved yet')
  // The page's clock also runs by itself, for as long as the test takes.
  await page.clock.runFor('04:00')
  await name.press('End')
  await page.clock.runFor('04:00')
  assert.equal(await password.count(), 0)
  await page.clock.runFor('01:01')
  await password.waitFor()
  assert.deepEqual(await page.getByRole('button').allInnerTexts(), ['Unlock', 'Forgot password?'])

  await closeWindow(page)
  await page.getByText('Unlock to close Brindlewick.').waitFor()
  await password.fill('open')
  await page.keyboard.press('Enter')
  const question = page.getByRole('alertdialog')
  await question.getByRole('button', { name: 'Keep Editing' }).click()
  await question.waitFor({ state: 'detached' })

  await page.clock.runFor('05:01')
  await password.waitFor()
  const { id } = await addBlock(backEnd, 'Linked', 'Its text')
  await tell.deepLink({ kind: 'block', id })
  await password.fill('open')
  await page.keyboard.press('Enter')
  await question.waitFor()
  assert.equal(await name.inputValue(), 'Not saved yet')

  await question.getByRole('button', { name: 'Discard' }).click()
  await page.getByRole('heading', { name: 'Linked', level: 2 }).waitFor()
  await page.getByText('Linked').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move' }).click()
  await page.getByLabel('Destination').click()
  // A computer that sleeps runs no timers, and the key that wakes it is no work.
  await page.clock.setSystemTime(Date.now() + 3_600_000)
  await page.keyboard.press('Shift')
  await page.clock.runFor('00:01')
  await password.click()
  await page.keyboard.type('open')
  await page.keyboard.press('Enter')
  await page.getByRole('listbox').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('listbox').waitFor({ state: 'detached' })
  await page.getByRole('dialog', { name: 'Move "Linked"' }).waitFor()
  await page.keyboard.press('Escape')

  // A guide beside a dialog has the keyboard, too.
  await link(page, 'Settings').click()
  await page.getByRole('button', { name: 'Libraries & sharing', exact: true }).click()
  await page.getByRole('button', { name: 'Join from another computer', exact: true }).click()
  await page.getByRole('link', { name: 'How do I add my other computer?' }).click()
  await page.getByRole('dialog', { name: 'Help', exact: true }).waitFor()
  // Nor does it matter when the clock is put right.
  await page.clock.setSystemTime(Date.now() - 3_600_000)
  await page.clock.runFor('05:10')
  await password.fill('open')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Help', exact: true }).waitFor()
})
