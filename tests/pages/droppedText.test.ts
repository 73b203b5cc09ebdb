import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Locator } from 'playwright-core'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

test('what Escape takes away comes back with one click, until the screen is left', async (t) => {
  let tone = ''
  const { page, backEnd } = await openApp(t, {
    async prepare({ request }) {
      for (const name of ['Task', 'Tone']) {
        const block = { name, type: 'Role', content: `${name} here.`, tags: [] }
        tone = (await request<Block>('renderer', 'POST', '/blocks', block)).body.id
      }
    },
  })
  const { keyboard } = page
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const text = page.getByRole('textbox', { name: 'Text' })
  const bringBack = button('Bring it back')

  await button('Blocks').click()
  await button('Tone').click()
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.press('Control+End')
  await keyboard.type(' Mine.')
  await page.keyboard.press('Escape')
  await button('Edit block').waitFor()
  await keyboard.press('Escape')
  await button('Task').click()
  await page.getByText('“Tone” was closed without saving.').waitFor()
  await bringBack.click()
  await text.getByText('Tone here. Mine.').waitFor()
  await keyboard.press('Control+s')
  await button('Edit block').waitFor()
  assert.equal(await bringBack.count(), 0)

  // An editor that is opened as usual begins with what is stored.
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.press('Control+End')
  await keyboard.type(' Not this.')
  await keyboard.press('Escape')
  await bringBack.waitFor()
  await button('Edit block').click()
  await text.getByText('Tone here. Mine.', { exact: true }).waitFor()

  // The offer outlasts another text, and whoever would rather go on writing that one.
  await keyboard.press('Escape')
  await button('Task').click()
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.press('Control+End')
  await keyboard.type(' Nor this.')
  await bringBack.click()
  await button('Keep Editing').click()
  await text.getByText('Task here. Nor this.').waitFor()
  await keyboard.press('Escape')
  await button('1 more').click()
  await page.getByRole('menuitem', { name: '“Tone”' }).click()
  for (const written of ['Tone here. Mine. Not this.', 'Task here. Nor this.']) {
    await text.getByText(written).waitFor()
    await keyboard.press('Control+s')
    await button('Edit block').waitFor()
    if (await bringBack.isVisible()) await bringBack.click()
  }
  await button('Tone').click()

  // Whoever archives what they are writing in is asked before it goes along.
  await button('Edit block').click()
  await text.waitFor()
  await keyboard.type('But this. ')
  await page.getByRole('group', { name: 'Tone' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await button('Keep Editing').click()
  await text.getByText('But this.').click()
  await keyboard.press('Escape')

  // It comes back also where the block has gone meanwhile.
  await backEnd.request('mcp', 'POST', `/blocks/${tone}/archive`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.getByText('“Tone” is archived').waitFor()
  await bringBack.click()
  await text.getByText('But this.').click()
  await keyboard.press('Escape')
  await bringBack.waitFor()
  await button('Home').click()
  await bringBack.waitFor({ state: 'detached' })
})

test('values that were typed for a text come back as well', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      for (const name of ['who', 'what']) {
        await request('renderer', 'POST', '/variables', { name, runtime: true, value: '' })
      }
      const text = { description: '', tags: [], saveMode: 'static' }
      const staticText = '{{who}}: {{what}}'
      await request('renderer', 'POST', '/prompts', { ...text, name: 'Mail', staticText })
      const skill = { name: 'Report', kind: 'skill', skill: { name: 'report' }, staticText }
      await request('renderer', 'POST', '/prompts', { ...text, ...skill, description: 'Reports' })
    },
  })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const value = (name: string) => page.getByRole('textbox', { name, exact: true })
  const holds = (field: Locator, text: string) =>
    t.waitFor(async () => assert.equal(await field.inputValue(), text), { timeout: PATIENCE_MS })
  await button('Prompts').click()
  for (const [name, copy] of [
    ['Mail', 'Copy to Clipboard'],
    ['Report', 'Copy SKILL.md'],
  ]) {
    await button(name!).click()
    await button(copy!).click()
    await value('who').fill(`${name} for Ann`)
    await page.keyboard.press('Escape')
    // Until it has faded out, its fields take what is typed.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    // Most people look there first.
    await button(copy!).click()
    await value('who').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await page.getByText('“Fill in your values” was closed without saving.').waitFor()
    await button('Bring it back').click()
    await value('what').fill('Thanks')
    await showsBriefly(page, 'Copied', () => page.keyboard.press('Enter'))
    const copied = await page.evaluate(() => navigator.clipboard.readText())
    assert.match(copied, new RegExp(`${name} for Ann: Thanks`))
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }

  // A second Escape closes the prompt itself, and one click leads back to it from another one.
  await button('Mail').click()
  await button('Copy to Clipboard').click()
  await value('who').fill('Mail for Bob')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  await button('Report').click()
  await button('Copy SKILL.md').waitFor()
  await button('Bring it back').click()
  await holds(value('who'), 'Mail for Bob')
  await value('what').fill('Thanks')
  await showsBriefly(page, 'Copied', () => page.keyboard.press('Enter'))
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await button('Report').click()

  await button('Copy SKILL.md').or(button('Copied')).first().click()
  await value('who').fill('Not this')
  // Whoever is told that a value is missing goes on where they were.
  await button('Copy SKILL.md').click()
  await page.getByText('{{what}} has no value').waitFor()
  await page.keyboard.press('Enter')
  const bringBack = button('Bring it back')
  await bringBack.click()
  await holds(value('who'), 'Not this')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // Whoever closes the Skill before its form is there is offered the values again.
  const read = await holdAnswers(page, 'GET', '/prompts/*/resolve*')
  await bringBack.click()
  await read.asked
  await page.keyboard.press('Escape')
  await button('Copy SKILL.md').waitFor({ state: 'detached' })
  read.end('answer')
  await button('Mail').click()
  await page.getByRole('heading', { name: 'Mail' }).waitFor()
  await bringBack.click()
  await holds(value('who'), 'Not this')
  await page.keyboard.press('Escape')
  await button('Dismiss').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await button('Mail').click()

  // What is written about an item isn't lost by "Cancel" either, nor when another one is opened.
  await button('Expected Output').click()
  for (const [add, field] of [
    ['Add result', 'Expected output'],
    ['Add comment', 'Comment'],
  ]) {
    const written = page.getByRole('textbox', { name: field!, exact: true })
    await button(add!).click()
    await written.fill('Well said')
    if (add === 'Add result') {
      // Its dock keeps it, closed or open.
      await button('Expected Output').click()
      await button('Expected Output').click()
      assert.equal(await written.inputValue(), 'Well said')
    }
    await button('Cancel').click()
    // No dialog covers the offer: the form may be open again.
    if (add === 'Add result') await button(add).click()
    await bringBack.click()
    await holds(written, 'Well said')
    await button('Cancel').click()
    if (add === 'Add result') {
      await button(add).click()
      await written.fill('Another')
      await bringBack.click()
      await button('Keep Editing').click()
      assert.equal(await written.inputValue(), 'Another')
      await bringBack.click()
      await button('Discard Result').click()
      await holds(written, 'Well said')
      await button('Cancel').click()
    }
    await button('Report').click()
    await page.getByRole('heading', { name: 'Report' }).waitFor()
    await bringBack.click()
    await written.waitFor()
    assert.equal(await written.inputValue(), 'Well said')
    await button('Cancel').click()
    await page.getByRole('heading', { name: 'Mail' }).waitFor()
    await button('Dismiss').click()
    // It has a "Cancel" until it has faded out.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }

  await button('Variables').click()
  await button('New variable').click()
  await value('Name').fill('closing')
  await value('Value').fill('A long signature')
  await button('Cancel').click()
  await bringBack.click()
  assert.equal(await value('Value').inputValue(), 'A long signature')
  for (const name of ['Value', 'Name']) await value(name).fill('')
  await holds(value('Name'), '')
})

test('typed values come back to what was to be copied, and to nothing else', async (t) => {
  const ids: string[] = []
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const add = async (path: string, item: object) =>
        (await request<{ id: string }>('renderer', 'POST', path, item)).body.id
      await add('/variables', { name: 'who', runtime: true, value: '' })
      const blockRefs = []
      for (const name of ['Hello', 'Bye']) {
        const blockId = await add('/blocks', { name, type: 'Task', content: `${name} {{who}}` })
        blockRefs.push({ blockId, includeName: false, includeType: false })
      }
      const prompt = { description: '', tags: [] }
      ids.push(await add('/prompts', { ...prompt, name: 'Mail', saveMode: 'dynamic', blockRefs }))
      const staticText = 'For {{who}}'
      await add('/prompts', { ...prompt, name: 'Bill', saveMode: 'static', staticText })
    },
  })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const who = page.getByRole('textbox', { name: 'who' })
  async function typeAndClose(value: string) {
    await who.fill(value)
    await page.keyboard.press('Escape')
    await who.waitFor({ state: 'detached' })
    await page.keyboard.press('Escape')
    await button('Copy to Clipboard').waitFor({ state: 'detached' })
  }
  await button('Prompts').click()
  await button('Mail').click()
  await button('Choose which blocks to copy').last().click()
  await page.getByRole('checkbox', { name: 'Bye' }).click()
  await button('Copy 1 of 2').click()
  await typeAndClose('Ann')
  await page.getByText('Mail: “Fill in your values” was closed').waitFor()
  await button('Bring it back').click()
  await who.waitFor()
  await showsBriefly(page, 'Copied', () => page.keyboard.press('Enter'))
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), 'Hello Ann')

  await button('Copy to Clipboard').click()
  await typeAndClose('Bob')
  await backEnd.request('renderer', 'DELETE', `/prompts/${ids[0]}`)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await button('Mail').waitFor({ state: 'detached' })
  await button('Bring it back').click()
  await page.getByText('“Mail” was deleted').waitFor()
  await button('Bill').click()
  await button('Copy to Clipboard').click()
  await t.waitFor(async () => assert.equal(await who.inputValue(), 'Ann'), { timeout: PATIENCE_MS })
})
