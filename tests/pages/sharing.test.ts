/*
 * Plays whole sharing stories through the pages: libraries are shared, joined, declined, deleted
 * and rid of lost computers, with apps that meet in temporary folders on disk. A test presses
 * buttons on a page, queues answers for the folder dialogs, and asks a back end directly where the
 * page alone can't prove the result. Longer histories are laid down in prepare, where Pc stands
 * for a computer that is asked without a page. The order of steps matters throughout: a folder is
 * queued before the press that asks for it, and many waits on one page end only when another
 * computer has acted.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import { bringTogether } from '../../src/main/sync/folder/testCopies.ts'
import type { Block, Library, Profile } from '../../src/shared/items.ts'
import type { PendingKit } from '../../src/shared/schemas/kits.ts'
import { openApp } from '../support/app.ts'
import { bringKit, saveKit } from '../support/kit.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { Pc } from '../support/pc.ts'

/**
 * Each call makes a new, empty directory, so a second call within a test gives an unrelated place.
 * The clean-up takes everything in it, and force keeps it from failing where the folder is already
 * gone.
 */
function cloudFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-cloud-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/**
 * A string has to match the button's whole name, while a pattern is used as it stands. Taking the
 * first match avoids Playwright's error for several matches. The click waits for the button to be
 * there and enabled, so a press also waits for the step before it.
 */
const press = (page: Page, name: string | RegExp) =>
  page
    .getByRole('button', { name, ...(typeof name === 'string' && { exact: true }) })
    .first()
    .click()

async function openSharing(page: Page) {
  await press(page, 'Settings')
  await press(page, 'Libraries & sharing')
}

test('two people share a library, from its first name to the other’s first edit', async (t) => {
  const cloud = cloudFolder(t)
  // Each app has its own page, back end and dialog queue, so nothing is shared until both use the
  // cloud folder.
  const [mara, ines] = await Promise.all([openApp(t), openApp(t)])

  await openSharing(mara.page)
  await press(mara.page, 'Create a team library')
  await mara.page.getByLabel('Name', { exact: true }).fill('Harbour Bikes')
  await press(mara.page, 'Create')
  await saveKit(mara)
  mara.dialogs.folders.push(cloud)
  await press(mara.page, 'Choose where…')
  await press(mara.page, 'Share through this folder')
  const invite = mara.page.getByLabel('Invite', { exact: true })
  // An empty value counts as false, so this waits until the invite has been written into the
  // field.
  await mara.page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>('[data-invite-line]')?.value,
  )
  // It has the keyboard already, and a click takes all of it.
  await invite.and(mara.page.locator(':focus')).click()
  // Reading the selection instead of the field's value also proves that the click took the whole
  // invite: a partial selection would give Ines a broken line.
  const line = await mara.page.evaluate(() => String(getSelection()))
  await press(mara.page, 'Done')

  // What Mara pressed makes no second library.
  await openSharing(ines.page)
  await press(ines.page, 'Create a team library')
  await ines.page.getByLabel('Name', { exact: true }).fill('Harbour Bikes')
  await press(ines.page, 'Create')
  await saveKit(ines)
  // Ines picks the same folder as Mara, but it holds a library by now, so the page offers to join
  // it.
  ines.dialogs.folders.push(cloud)
  await press(ines.page, 'Choose where…')
  await ines.page.getByRole('button', { name: 'Join it' }).and(ines.page.locator(':focus')).click()
  // The invite sits in the middle of a letter, so the form has to find it between the greeting and
  // the name below.
  await ines.page.getByLabel('Invite').fill(`Hi Ines,\n\n${line}\n\nMara`)
  await ines.page.getByLabel('Invite').press('Enter')
  // This is the library's own folder, which sharing made inside the cloud folder, with the
  // library's name at the end.
  ines.dialogs.folders.push(join(cloud, 'Brindlewick - Harbour Bikes'))
  await press(ines.page, 'Choose folder…')
  await press(ines.page, 'Next')
  // A key goes to whatever has the focus, so Space has to wait until one of the radios holds it.
  await ines.page.locator('[role=radio]:focus').waitFor()
  await ines.page.keyboard.press('Space')
  await ines.page.getByRole('radio', { name: 'No, I’m new here', checked: true }).waitFor()
  // Whoever waits to be let in looks for the answer by itself.
  const look = ines.page.waitForRequest((it) => /\/libraries\/[^/]+\/sync$/.test(it.url()))
  await press(ines.page, 'Ask to join')
  const code = await ines.page.locator('[data-join-waiting] .select-all').innerText()
  await press(ines.page, 'Close')
  // The wait for this request began before the press on ‘Ask to join’, so a request sent before
  // the dialog closed counts as well.
  await look

  // The pattern fixes only the start of the name, so the button may say more after the word.
  await press(mara.page, /^Notifications/)
  await press(mara.page, 'Review')
  // The code read on Ines's page has to appear in Mara's dialog too, which lets the two compare
  // it.
  await mara.page.getByRole('dialog').getByText(code).waitFor()
  await press(mara.page, 'No, it’s someone new')
  // The typing below goes to the focused element, so the field must have the focus first. A name
  // added to the suggested one, not put in its place, would fail the exact checks for ‘Ines’
  // further down.
  await mara.page.getByLabel('Their name').and(mara.page.locator(':focus')).waitFor()
  await mara.page.keyboard.type('Ines') // in place of the one that her computer has told
  await press(mara.page, 'Add as a new member')

  // Nothing more is pressed on Ines's page: Mara's approval gets there by syncing.
  await ines.page.getByText(/^Up to date · primary owner/).waitFor()
  // The name that Mara typed has to come back into Ines's own profile, not just into Mara's list
  // of members.
  const profile = await ines.backEnd.request<Profile>('renderer', 'GET', '/profile')
  assert.equal(profile.body.displayName, 'Ines')
  // Left empty, the field would take the name away again.
  const nameField = ines.page.getByLabel('Your name')
  const showsName = async () => assert.equal(await nameField.inputValue(), 'Ines')
  // The field may be filled later than the back end's profile, so the check is repeated until it
  // stops throwing or the time is up.
  await t.waitFor(showsName, { timeout: PATIENCE_MS })
  await press(mara.page, 'Manage Harbour Bikes')
  const members = mara.page.getByRole('region', { name: 'Members' })
  await members.getByText('Ines', { exact: true }).waitFor()
  await members.getByRole('button', { name: 'Remove Ines' }).waitFor()
  // Without Mara's computer, nobody could let anyone in.
  await press(mara.page, 'Take off this computer')
  const question = mara.page.getByRole('alertdialog')
  await question.getByText(/nobody can let people into Harbour Bikes/).waitFor()
  // Mara's computer has to stay in the library, since the new role and the block from Ines both
  // need it.
  await question.getByRole('button', { name: 'Cancel' }).click()
  await mara.page.getByLabel('Ines’s role').click()
  await mara.page.getByRole('option', { name: 'Owner' }).click()
  // With Ines as an owner, the text no longer names the primary owner alone as the one to turn to.
  await mara.page.getByText(/or another owner the primary owner/).waitFor()
  await press(mara.page, 'Close')

  const shared = (await ines.backEnd.request<Library[]>('renderer', 'GET', '/libraries')).body
  const teams = shared.filter(({ kind }) => kind === 'team')
  // Ines began to create a library of the same name before she joined, so a count of one shows
  // that the attempt left nothing behind.
  assert.equal(teams.length, 1)
  const libraryId = teams[0]!.id
  const block = { type: 'Role', name: 'From Ines', content: 'You repair bikes.' }
  const { request } = ines.backEnd
  // The block is made in Ines's back end and looked for on Mara's page, so it has to travel
  // through the cloud folder.
  const made = await request<Block>('renderer', 'POST', `/blocks?libraryId=${libraryId}`, block)
  await press(mara.page, 'Blocks')
  await mara.page.getByText('From Ines').first().click()
  // Mara has the block open by now, so the count of comments has to change on a page that nobody
  // reloads.
  await request('renderer', 'POST', `/blocks/${made.body.id}/notes`, { content: 'Done' })
  await mara.page.getByRole('button', { name: 'Comments (1)' }).waitFor()
})

test('a folder dialog that can’t be shown says why', async (t) => {
  const { page } = await openApp(t)
  await openSharing(page)
  await press(page, 'Use on my other computers')
  // The replacement is made inside the page and before the press, so the rejected error reaches
  // the page's own code with its isForPerson mark still on it.
  await page.evaluate(() => {
    const failure = Object.assign(new Error('Install “zenity”.'), { isForPerson: true })
    Object.assign(window.brindleWick!, { pickFolder: () => Promise.reject(failure) })
  })
  await press(page, 'Choose where…')
  await page.getByRole('alert').getByText('Install “zenity”.').waitFor()
})

test('the second computer takes out the lost first one, which had let it in', async (t) => {
  const cloud = cloudFolder(t)
  const [first, second] = await Promise.all([openApp(t), openApp(t)])
  await openSharing(first.page)
  await press(first.page, 'Use on my other computers')
  first.dialogs.folders.push(cloud)
  await press(first.page, 'Choose where…')
  await press(first.page, 'Start syncing')
  // The kit is kept because the second computer needs it much later, to take over the approving.
  const kit = await saveKit(first)
  await press(first.page, 'Close')

  await openSharing(second.page)
  await press(second.page, 'Use on my other computers')
  // Three answers for three presses. The library's own folder brings the offer to join, an
  // unrelated empty folder takes it away, and the folder above the library brings it back.
  second.dialogs.folders.push(join(cloud, 'Brindlewick - Personal'), cloudFolder(t), cloud)
  await press(second.page, 'Choose where…')
  const joinIt = second.page.getByRole('button', { name: 'Join it' })
  await joinIt.waitFor()
  await press(second.page, 'Choose another place…')
  // The offer must be gone before the next choice, or the later click could hit the button left
  // from the first one.
  await joinIt.waitFor({ state: 'detached' })
  await press(second.page, 'Choose another place…')
  await joinIt.and(second.page.locator(':focus')).click()
  // The folder above the library's will do.
  mkdirSync(join(cloud, 'Photos'))
  // Photos is empty, so asking with it is refused. The second answer, one level above the library,
  // is then accepted.
  second.dialogs.folders.push(join(cloud, 'Photos'), cloud)
  await press(second.page, 'Choose folder…')
  await press(second.page, 'Ask to add this computer')
  const refusal = second.page.getByText('That folder doesn’t hold a Brindlewick library.')
  await refusal.waitFor()
  await press(second.page, 'Choose another folder…')
  await refusal.waitFor({ state: 'detached' })
  await press(second.page, 'Ask to add this computer')
  await press(first.page, /^Notifications/)
  await press(first.page, 'Review')
  await press(first.page, 'Decline')
  await second.page.getByRole('dialog', { name: 'Your request was declined' }).waitFor()
  await press(second.page, 'Close')
  // After the refusal the library can still be managed here, so its syncing is stopped before the
  // second attempt begins.
  await press(second.page, 'Manage Personal')
  await press(second.page, 'Stop syncing on this computer')
  await second.page.getByRole('alertdialog').getByRole('button', { name: 'Stop syncing' }).click()
  await press(second.page, 'Close')

  await press(second.page, 'Join from another computer')
  // The second attempt points straight at the library's folder, where the first one used the
  // folder above.
  second.dialogs.folders.push(join(cloud, 'Brindlewick - Personal'))
  await press(second.page, 'Choose folder…')
  await press(second.page, 'Ask to add this computer')
  await press(first.page, /^Notifications/)
  await press(first.page, 'Review')
  await press(first.page, 'This is my computer')
  // The code, which nobody has to compare any more, goes by itself.
  await second.page.getByRole('dialog', { name: 'This computer is added' }).waitFor()
  await press(second.page, 'Close')
  await second.page.getByText(/^Syncs to .* Up to date$/).waitFor()

  await press(second.page, 'Manage Personal')
  await press(second.page, /^Make this computer the approving computer/)
  // The kit saved on the first computer lets the second take over the approving without any press
  // on the first.
  await bringKit(second, kit)
  await second.page.keyboard.press('Enter')
  await press(second.page, 'Remove this computer')
  await press(second.page, 'Remove and replace keys')
  // The removal replaces the keys, so another kit has to be saved after the one used above.
  await saveKit(second)
  await press(first.page, /^Notifications/)
  await first.page.getByText(/^This computer was removed from Personal/).waitFor()
})

test('who removes a stolen computer says which of those that came with its keys are theirs', async (t) => {
  const location = join(cloudFolder(t), 'Personal')
  const names = ['Laptop', 'Tablet', 'Thief']
  // Only the number of names counts here. The names themselves are given in the loop below, by
  // position.
  const pcs = await Promise.all(names.map(() => Pc.start('Ana')))
  t.after(() => Promise.all(pcs.map((pc) => pc.stop())))
  const { page } = await openApp(t, {
    async prepare({ request }) {
      await request('renderer', 'POST', '/libraries/local/connect', {
        location,
        createFolder: true,
      })
      const { body: kit } = await request<PendingKit>('renderer', 'GET', '/identity/pending-kit')
      // One computer at a time asks and is approved before the next. Laptop, at 0, comes without
      // the kit, while Tablet and Thief, at 1 and 2, bring its file and code.
      for (const [at, pc] of pcs.entries()) {
        await pc.ask('PATCH /profile', {}, { deviceName: names[at] })
        const { file, code } = kit
        const asking = { location, alreadyMember: true, ...(at > 0 && { kit: { file, code } }) }
        await pc.ask('POST /libraries/join', {}, asking)
        const path = `/libraries/local/requests/${await pc.deviceId()}/approve`
        const { status } = await request('renderer', 'POST', path, { asMine: true })
        assert.equal(status, 200)
      }
    },
  })
  await openSharing(page)
  await press(page, 'Manage Personal')
  // Several rows can have a button of this name, so the right one is reached through the parent of
  // the text that ends in ‘Laptop’.
  await page
    .getByText(/ - Laptop$/)
    .locator('..')
    .getByRole('button', { name: 'Remove this computer' })
    .click()
  const remove = page.getByRole('button', { name: 'Remove and replace keys' })
  const answer = (name: RegExp, fate: string) =>
    page.getByRole('radiogroup', { name }).getByRole('radio', { name: fate }).click()
  await answer(/Tablet/, 'It’s mine')
  // One answer of two isn't enough: the button stays disabled until Thief has been decided on as
  // well.
  assert.ok(await remove.isDisabled())
  await answer(/Thief/, 'Remove it too')
  await remove.click()
  // The kit is offered once the removal is through, so the computers are asked where they stand
  // only after this.
  await page.getByRole('button', { name: 'Save kit file…' }).waitFor()
  const standings = pcs.map((pc) => pc.ask('POST /libraries/:id/sync', { id: 'local' }))
  const isIn = (await Promise.all(standings)).map(({ member }) => member)
  // The results keep the order of the names: Laptop is out, Tablet stays, and Thief is out.
  assert.deepEqual(isIn, [false, true, false])
})

test('a library that goes leaves its texts in one’s own prompts, and says in which', async (t) => {
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      const add = async (path: string, body: object) =>
        (await request<{ id: string }>('renderer', 'POST', path, body)).body.id
      // The order is fixed by the ids: the block needs the library's, and the prompt needs the
      // block's.
      const sales = await add('/libraries', { name: 'Sales' })
      const tone = { type: 'Role', name: 'Tone', content: 'Calm', tags: [] }
      const blockId = await add(`/blocks?libraryId=${sales}`, tone)
      // With name and type left out, the prompt resolves to the block's bare content, which is why
      // ‘Calm’ alone is expected at the end.
      const blockRefs = [{ blockId, includeName: false, includeType: false }]
      const letter = { name: 'Letter', description: '', tags: [], saveMode: 'dynamic', blockRefs }
      await add('/prompts', letter)
    },
  })
  await openSharing(page)
  await press(page, 'Manage Sales')
  await press(page, 'Delete Sales')
  const question = page.getByRole('alertdialog').or(page.getByRole('dialog')).last()
  await question.getByText('Your own prompt “Letter” uses blocks from it.').waitFor()
  await question.getByRole('button', { name: 'Delete Sales' }).click()
  // Its row had got the focus back from the dialog, and goes.
  await page.getByRole('button', { name: 'Manage Sales' }).waitFor({ state: 'detached' })
  // A browser drops the focus to the body when the focused element goes, so this waits until the
  // page has put it somewhere else.
  await page.waitForFunction(() => document.activeElement !== document.body)
  const { body: prompts } = await backEnd.request<{ id: string }[]>('renderer', 'GET', '/prompts')
  const path = `/prompts/${prompts[0]!.id}/resolve`
  const { body } = await backEnd.request<{ text: string }>('renderer', 'GET', path)
  assert.equal(body.text, 'Calm')
})

test('where a stolen computer has removed the desk at the same moment, its owner chooses', async (t) => {
  const id = 'local'
  const laptop = await Pc.start('Ana')
  t.after(() => laptop.stop())
  const location = join(cloudFolder(t), 'Brindlewick - Personal')
  // A second copy of the library beside the first lets both computers act without seeing each
  // other.
  const away = `${location} (away)`
  const { page } = await openApp(t, {
    async prepare(backEnd) {
      // This lets the app's own back end be asked in the same way as the laptop.
      const desk = Pc.of(backEnd)
      const putOut = async (pc: Pc, other: Pc) => {
        const deviceIds = [await other.deviceId()]
        await pc.ask('POST /libraries/:id/devices/revoke', { id }, { deviceIds })
      }
      await desk.ask('POST /libraries/:id/connect', { id }, { location, createFolder: true })
      const { file, code } = await desk.ask('GET /identity/pending-kit')
      await desk.ask('POST /identity/kit-confirmed')
      await laptop.ask('POST /libraries/restore', {}, { location, kit: { file, code } })
      const toDesk = { deviceId: await desk.deviceId() }
      await laptop.ask('POST /libraries/:id/approving-pc', { id }, toDesk)
      // The desk takes in its new role before the copy is made, so both sides start from the same
      // state.
      await desk.ask('POST /sync/now')

      cpSync(location, away, { recursive: true })
      await laptop.ask('POST /libraries/:id/folder', { id }, { location: away })
      // The laptop has just handed the approving to the desk, so it takes it back with the kit, in
      // its own copy, before it removes the desk.
      await laptop.ask('POST /libraries/:id/approving-pc/kit', { id }, { kit: { file, code } })
      await putOut(laptop, desk)
      await putOut(desk, laptop)
      // The copies may meet only after both removals. Had they met earlier, one side could have
      // learnt of its removal before making its own.
      bringTogether(away, location)
      await desk.ask('POST /sync/now')
    },
  })
  await press(page, /^Notifications/)
  await press(page, 'Choose a list')
  const dialog = page.getByRole('dialog', { name: 'Who is in Personal?' })
  await dialog.getByRole('radio', { checked: true }).waitFor()
  await press(page, 'Follow this list')
  await dialog.waitFor({ state: 'detached' })

  // The wrong list, and back.
  await openSharing(page)
  const removed = page.getByText('This computer isn’t in this library.')
  // Each round picks the list that isn't followed. The first lands on the one without this
  // computer, so the notice shows; the second returns to the other, and the notice is gone.
  for (const state of ['visible', 'detached'] as const) {
    await press(page, 'Manage Personal')
    await press(page, 'Choose again…')
    await dialog.getByRole('radio', { checked: false }).click()
    await press(page, 'Follow this list')
    await dialog.waitFor({ state: 'detached' })
    await press(page, 'Manage Personal')
    await removed.waitFor({ state })
    await press(page, 'Close')
  }
})
