/*
 * Packs files into a zip, gives it to the import through the file chooser, and compares what the
 * dialog says with what the back end has stored. The first zip is refused as a whole; the second
 * is taken in with a report of what was changed. The Skill from the second is then edited, so the
 * later steps depend on that import.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Prompt } from '../../src/shared/items.ts'
import type { StoredSkill } from '../../src/shared/schemas/skills.ts'
import { buildZip } from '../../src/shared/skills/zip.ts'
import { openApp } from '../support/app.ts'

const SKILL_MD =
  '---\nname: Bike Fitting\ndescription: Finds the frame size.\n---\n# Fitting\n\nAsk.'

test('a Skill comes in as others pack it, or the person is told why not', async (t) => {
  const { page, backEnd } = await openApp(t)
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  const dialog = page.getByRole('dialog')
  const close = () => dialog.getByRole('button', { name: 'Close' }).first().click()
  const storedNames = async () => {
    const { body } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
    return body.map(({ name }) => name)
  }

  // The folder is made behind the page's back, so a reload is needed to show it. It is opened
  // before the imports because the new Skill should land in it.
  await backEnd.request('renderer', 'POST', '/folders', { name: 'Published', parentId: null })
  await page.reload()
  await page.getByRole('button', { name: 'Published' }).first().click()
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  // Three steps up from ‘a/b’ lead out of the zip. The message names the path without ‘a/’, the
  // folder that holds SKILL.md.
  await importZip(page, { 'a/SKILL.md': SKILL_MD, 'a/b/../../../evil.sh': 'rm' })
  await dialog.getByText("This Skill can't be imported").waitFor()
  await dialog.getByText("‘b/../../../evil.sh’ can't be used as a file path").waitFor()
  // One bad path keeps out the good SKILL.md as well.
  assert.deepEqual(await storedNames(), [])
  await close()

  // As many files as a zip may hold, most of them of no use.
  const junk = Array.from({ length: 1996 }, (_, index) => [`__MACOSX/${index}`, 'junk'])
  await page.route(/prompts\?news/, (route) => route.abort(), { times: 1 })
  // 1996 useless entries and these four make 2000.
  await importZip(page, {
    ...Object.fromEntries(junk),
    'fitting/SKILL.md': SKILL_MD,
    'fitting/docs/sizes.md': 'M',
    'fitting/run.cmd': '@echo off\r\necho a\r\n',
    'fitting/photo.png': '\0PNG',
  })
  // Stored is stored, whatever becomes of the list.
  await dialog.getByText('‘Fitting’ is in your library.').waitFor()
  await dialog.getByText("‘photo.png’ isn't a text file").waitFor()
  await dialog.getByText('Changed to fit').waitFor()
  assert.deepEqual(await storedNames(), ['Fitting'])
  await close()
  // The earlier request for the list was aborted, once only, so the focus event gives the page a
  // reason to fetch it again.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByRole('heading', { name: 'Fitting', level: 2 }).waitFor()
  await page.getByRole('button', { name: 'View docs/sizes.md' }).click()
  await dialog.getByText('M', { exact: true }).waitFor()
  await close()

  // It lies in the open folder, and a script for Windows keeps its line ends.
  await page.getByRole('button', { name: 'Fitting', exact: true }).first().waitFor()
  await page.getByRole('button', { name: 'Edit Skill' }).click()
  await page.getByRole('button', { name: 'Edit run.cmd' }).click()
  await dialog.getByRole('textbox', { name: 'File text' }).press('Control+End')
  await page.keyboard.type('pause\n')
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Update', exact: true }).click()
  await page.getByRole('button', { name: 'Edit Skill' }).waitFor()
  const [stored] = (await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')).body
  assert.ok(stored!.folderId)
  const { body: skill } = await backEnd.request<StoredSkill>(
    'renderer',
    'GET',
    `/skills/${stored!.id}`,
  )
  const script = skill.files.find(({ path }) => path === 'run.cmd')
  // The typed line ended in a bare line feed, yet it is stored with the carriage return that the
  // other lines have.
  assert.equal(script?.text, '@echo off\r\necho a\r\npause\r\n')
})

async function importZip(page: Page, files: Record<string, string>) {
  const entries = Object.entries(files).map(([path, text]) => ({
    path,
    data: new TextEncoder().encode(text),
  }))
  // The wait has to start before the click that opens the chooser, and can be awaited only after
  // it.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'New', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Import a Skill…' }).click()
  await (await chooser).setFiles({
    name: 'skill.zip',
    mimeType: 'application/zip',
    buffer: Buffer.from(buildZip(entries)),
  })
}
