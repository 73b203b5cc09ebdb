/**
 * npm run pictures: takes the guides' pictures anew, from the running application.
 * npm run pictures -- build variables: only these.
 */

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { type App, openApp } from '../../../tests/support/app.ts'
import { saveKit } from '../../../tests/support/kit.ts'
import {
  type ModelAnswer,
  type ModelServerRequest,
  startModelServer,
} from '../../../tests/support/modelServer.ts'
import { SHOT_THEMES, shotFile } from '../readGuides.ts'
import { addStarterPack, connectModel, fillLibrary, nameOwner } from './library.ts'
import { toWebp } from './webp.ts'

/**
 * Relative to the working directory, so the script has to run from the root of the project.
 */
const FOLDER = 'content/guides/shots'
/**
 * Typed into the chat and looked for by answerChat: one constant keeps both the same.
 */
const WISH = 'Make a block that says who pays for returns'
/**
 * Names of pictures; none means all of them. Only `shoot` heeds them: every scene still runs,
 * because later ones build on what earlier ones left on the screen.
 */
const asked = process.argv.slice(2)

/**
 * The latest goes to the front, so things end in reverse order: the model server, started after
 * the temporary folder was made, closes before that folder is removed.
 */
const ends: (() => unknown)[] = []
/**
 * Has the `after` of a test's context, which lets the tests' `openApp` be used outside a test.
 */
const t = { after: (end: () => unknown) => void ends.unshift(end) }
try {
  await takeAll()
} finally {
  for (const end of ends) await end()
}

async function takeAll() {
  mkdirSync(FOLDER, { recursive: true })
  // Plays the part of a folder that syncs: backup saves into it, and the two apps in team meet
  // there.
  const cloud = mkdtempSync(join(tmpdir(), 'brindlewick-pictures-'))
  t.after(() => rmSync(cloud, { recursive: true, force: true }))
  // Started before the apps, since connectModel needs its address while Mara's is being prepared.
  const model = await startModelServer({ otherwise: answerChat })
  t.after(() => model.close())
  const [mara, ines] = await Promise.all([
    openApp(t, {
      async prepare(backEnd) {
        await nameOwner(backEnd, 'Mara')
        await fillLibrary(backEnd)
        await connectModel(backEnd, model.address)
      },
    }),
    openApp(t, {
      async prepare(backEnd) {
        await nameOwner(backEnd, 'Ines')
        await addStarterPack(backEnd)
      },
    }),
  ])
  // The order matters: build presses "Open in Build" on the prompt that prompts left open in
  // Mara's window.
  await firstPrompt(ines)
  await prompts(mara)
  await build(mara)
  await variables(mara)
  await chat(mara)
  await webTabs(mara)
  await backup(mara, cloud)
  await team(mara, ines, cloud)
}

function answerChat({ body }: ModelServerRequest): ModelAnswer | string {
  // Searches the whole request, earlier messages included if they are sent along. That is why chat
  // asks its plain question first and makes the wish in a new chat.
  if (!JSON.stringify(body).includes(WISH)) {
    return 'Yes, within 30 days, as long as the lamp is unused and in its box.'
  }
  const input = { type: 'Context', name: 'Returns by post', content: 'We pay for the parcel.' }
  return { says: ['This is the block I would add.', { call: 'create_block', input }] }
}

async function firstPrompt({ page }: App) {
  await page.setViewportSize({ width: 900, height: 440 })
  await press(page, 'Prompts')
  await press(page, 'Reply to a message')
  await shoot('first-prompt', page.locator('main'))
}

async function prompts({ page }: App) {
  await page.setViewportSize({ width: 900, height: 640 })
  await press(page, 'Prompts')
  await press(page, 'Reply to a customer')
  await shoot('tour', page.locator('body'))
  await press(page, 'Copy to Clipboard')
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('customer name').fill('Jonas')
  await shoot('fill-in', dialog)
  // Closes the dialog, which would otherwise cover the page that build goes on from.
  await page.keyboard.press('Escape')
}

async function build({ page }: App) {
  await page.setViewportSize({ width: 1080, height: 440 })
  await press(page, 'Open in Build')
  await press(page, 'Properties')
  // A block on its way into the prompt.
  const block = page.getByRole('group', { name: 'Opening hours', exact: true })
  // The drag is done by hand, as the picture needs it unfinished: press on the block, move in
  // small steps, take the picture and release afterwards.
  await block.hover()
  await page.mouse.down()
  const cards = page.locator('[data-canvas-entry]')
  const below = (await cards.nth(1).boundingBox())!
  // Goes into the second card and then back up to just below its top edge. With that card at x 400
  // and y 200, the pointer passes (460, 220) and stops at (460, 204).
  await page.mouse.move(below.x + 60, below.y + 20, { steps: 10 })
  await page.mouse.move(below.x + 60, below.y + 4, { steps: 5 })
  await shoot('build', page.locator('main'))
  // Escape comes before the release, to call off the drag rather than drop the block.
  await page.keyboard.press('Escape')
  await page.mouse.up()
}

async function variables({ page }: App) {
  await page.setViewportSize({ width: 900, height: 640 })
  await press(page, 'Variables')
  await click(page.getByRole('row', { name: 'tone' }))
  await shoot('variables', page.locator('main'))
}

async function chat({ page }: App) {
  await page.setViewportSize({ width: 1160, height: 560 })
  await press(page, 'Chat & Browse')
  const say = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text)
    await page.keyboard.press('Enter')
  }
  await say('Can a customer send a lamp back?')
  // The start of what answerChat says; without this wait, the picture could be taken before the
  // answer is there.
  await page.getByText('Yes, within 30 days').waitFor()
  await page.getByPlaceholder('Search prompts and blocks').fill('customer')
  await click(page.getByText('Reply to a customer'))
  await shoot('chat', page.locator('main'))
  await press(page, 'New chat')
  await say(WISH)
  // The question stays unanswered, so this scene doesn't confirm the new block.
  await shoot('allow', page.getByRole('group', { name: 'Allow this change to your library?' }))
}

async function webTabs({ page }: App) {
  await page.setViewportSize({ width: 1000, height: 440 })
  await press(page, 'New tab')
  await shoot('web-tabs', page.locator('main'))
}

async function backup(app: App, cloud: string) {
  const { page, dialogs } = app
  await page.setViewportSize({ width: 1000, height: 760 })
  await press(page, 'Settings')
  await press(page, 'Backup & data')
  await press(page, 'Choose folder…')
  // Queued before the press that asks for a folder, since the system's dialog is no part of the
  // page and can't be clicked there.
  dialogs.folders.push(cloud)
  await press(page, 'Choose where…')
  await press(page, 'Turn on backups')
  await saveKit(app)
  await page.getByText('Your first backup is saved.').waitFor()
  await press(page, 'Close')
  await press(page, 'Restore from backup…')
  // Backups are picked by their time of day, such as "3:07 PM"; the pattern has to fit the whole
  // text.
  await click(page.getByRole('dialog').getByText(/^\d+:\d+ [AP]M$/))
  await shoot('restore', page.getByRole('dialog'))
  await page.keyboard.press('Escape')
}

/**
 * The two apps take turns: Mara creates the library and its invite, Ines asks to join with it, and
 * Mara approves. The invite is passed on here by the script, the rest through `cloud`.
 */
async function team(mara: App, ines: App, cloud: string) {
  for (const { page } of [mara, ines]) {
    await page.setViewportSize({ width: 1000, height: 760 })
    await press(page, 'Settings')
    await press(page, 'Libraries & sharing')
  }
  await press(mara.page, 'Create a team library')
  await mara.page.getByLabel('Name', { exact: true }).fill('Harbour Bikes')
  await press(mara.page, 'Create')
  mara.dialogs.folders.push(cloud)
  await press(mara.page, 'Choose where…')
  await press(mara.page, 'Share through this folder')
  const invite = mara.page.getByLabel('Invite', { exact: true })
  // The field may be there before its text. An element without content matches `:empty`, so this
  // waits until the invite is written.
  await invite.and(mara.page.locator(':not(:empty)')).waitFor()
  await shoot('invite', mara.page.getByRole('dialog'))
  // Read while the dialog is still open, for Ines to fill in below.
  const line = await invite.inputValue()
  await press(mara.page, 'Done')

  await press(ines.page, 'Join a team library')
  await ines.page.getByLabel('Invite').fill(line)
  await press(ines.page, 'Next')
  // The folder inside `cloud` that belongs to the shared library; its name ends in the one typed
  // for Mara above, so the two change together.
  ines.dialogs.folders.push(join(cloud, 'Brindlewick - Harbour Bikes'))
  await press(ines.page, 'Choose folder…')
  await press(ines.page, 'Next')
  await ines.page.getByText('No, I’m new here').click()
  await press(ines.page, 'Ask to join')
  await saveKit(ines)

  await mara.page.getByRole('button', { name: /^Notifications/ }).click()
  await press(mara.page, 'Review')
  await press(mara.page, 'No, it’s someone new')
  await mara.page.getByLabel('Their name').fill('Ines')
  await shoot('approve', mara.page.getByRole('dialog'))
  await press(mara.page, 'Add as a new member')
  await press(mara.page, 'Manage Harbour Bikes')
  // Waits for the new member to be listed. `first()` is needed because Playwright refuses to wait
  // on a locator that fits several elements.
  await mara.page.getByRole('region', { name: 'Members' }).getByText('Ines').first().waitFor()
  await shoot('members', mara.page.getByRole('region', { name: 'Members' }))
}

/**
 * Takes the first button of exactly this name, as Playwright would otherwise throw when there are
 * several.
 */
function press(page: Page, name: string) {
  return click(page.getByRole('button', { name, exact: true }).first())
}

async function click(it: Locator) {
  await it.click()
  // Nothing is to look as if the pointer were on it.
  await it.page().mouse.move(0, 0)
}

/** In both themes, cut to this part of the window. */
async function shoot(name: string, part: Locator) {
  // Leaves before any waiting, so a scene whose picture isn't asked for runs on at once.
  if (asked.length > 0 && !asked.includes(name)) return
  const page = part.page()
  await part.waitFor()
  // An empty page of the same browser, in which toWebp does its work. The app's page is then
  // brought back to the front for the screenshots.
  const canvas = await page.context().newPage()
  await page.bringToFront()
  for (const theme of SHOT_THEMES) {
    await page.emulateMedia({ colorScheme: theme, reducedMotion: 'reduce' })
    // Measured anew for each theme, in case the part has moved. The box is null for something
    // invisible, which the `waitFor` above guards against.
    const clip = (await part.boundingBox())!
    const png = await page.screenshot({ clip, animations: 'disabled' })
    const webp = await toWebp(canvas, png)
    // `shotFile` also names the pictures in the guides' pages, so what is written here is what
    // they load.
    writeFileSync(join(FOLDER, shotFile(name, theme)), webp)
    console.log(`${name}-${theme}: ${Math.round(webp.length / 1024)} KB`)
  }
  await canvas.close()
}
