import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import type { Prompt } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { holdAnswers } from '../support/holdAnswers.ts'
import { PATIENCE_MS } from '../support/patience.ts'
import { showsBriefly } from '../support/showsBriefly.ts'

test('what is filled in for a text is copied letter by letter', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'message', runtime: true, value: '' })
      const block = {
        name: 'Reply',
        type: 'Task',
        content: '# Answer *this*\n\n- {{message}}',
        tags: [],
      }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByText('Reply').first().click()
  await page.getByRole('button', { name: 'Copy to Clipboard' }).click()
  const box = page.getByRole('dialog').getByRole('textbox', { name: 'message' })
  await box.fill('costs 2*3*4 EUR\n\n\n3) if __name__ == "<main>"')
  await showsBriefly(page, 'Copied', () => box.press('Enter'))

  const copied = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (await item.getType(type)).text()
    return { html: await read('text/html'), plain: await read('text/plain') }
  })
  assert.equal(copied.plain, '# Answer *this*\n\n- costs 2*3*4 EUR\n\n\n3) if __name__ == "<main>"')
  assert.match(
    copied.html,
    /<li>costs 2\*3\*4 EUR<br><br><br>3\) if __name__ == "&lt;main&gt;"<\/li>/,
  )
})

test('what was filled in last is offered, and typing replaces it', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      for (const name of ['customer', 'city']) {
        await request('renderer', 'POST', '/variables', { name, runtime: true, value: '' })
      }
      const content = 'Write to {{customer}} in {{city}}.'
      const block = { name: 'Letter', type: 'Task', content, tags: [] }
      await request('renderer', 'POST', '/blocks', block)
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByText('Letter').first().click()
  const customer = page.getByRole('textbox', { name: 'customer' })
  const city = page.getByRole('textbox', { name: 'city' })

  async function copiedAfter(fill: () => Promise<unknown>) {
    await page.getByRole('button', { name: 'Copy to Clipboard' }).click()
    await customer.waitFor()
    await fill()
    await customer.waitFor({ state: 'detached' })
    return page.evaluate(() => navigator.clipboard.readText())
  }
  async function type(...values: string[]) {
    for (const value of values) {
      await page.keyboard.type(value)
      await page.keyboard.press('Enter')
    }
  }
  // From box to button and back: a letter goes into the box that has the keyboard.
  const onAndBack = async () => {
    for (const key of ['A', 'Tab', 'Tab', 'Shift+Tab', 'R', 'Shift+Tab', 'n', 'n', 'Tab']) {
      await page.keyboard.press(key)
    }
    await type('ome')
  }
  assert.equal(await copiedAfter(onAndBack), 'Write to Ann in Rome.')
  assert.equal(await copiedAfter(() => type('Bob', '')), 'Write to Bob in Rome.')

  const held = await holdAnswers(page, 'GET', '/variables/runtime/history?*')
  const early = async () => {
    await type('Kim', '')
    held.end('answer')
  }
  assert.equal(await copiedAfter(early), 'Write to Kim in Rome.')

  const byMouse = async () => {
    await city.click()
    await page.keyboard.type('Oslo')
    await page.getByRole('button', { name: 'Ann' }).click()
    await page.keyboard.type('Eve')
    await city.click()
    await type(' (N)')
  }
  assert.equal(await copiedAfter(byMouse), 'Write to Eve in Oslo (N).')

  const byTab = async () => {
    await page.getByRole('list', { name: 'Recent values for customer' }).waitFor()
    await page.keyboard.type('Bob')
    await page.keyboard.press('Tab')
    await page.keyboard.type('Bern')
    for (const key of ['Shift+Tab', 'End', 'b', 'y', 'Tab', 'Tab', 'Enter']) {
      await page.keyboard.press(key)
    }
  }
  assert.equal(await copiedAfter(byTab), 'Write to Bobby in Bern.')

  // An arrow key opens the list of the values used before; Escape leaves what was typed.
  const byArrow = async () => {
    await page.getByRole('list', { name: 'Recent values for customer' }).waitFor()
    await page.keyboard.type('Zoe')
    await page.keyboard.press('ArrowDown')
    await page.getByRole('option', { name: 'Bobby', selected: false }).waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('listbox').waitFor({ state: 'detached' })
    assert.equal(await customer.inputValue(), 'Zoe')
    await page.keyboard.press('Enter')
    for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'Enter', 'Enter']) {
      await page.keyboard.press(key)
    }
  }
  assert.equal(await copiedAfter(byArrow), 'Write to Zoe in Oslo (N).')

  // "Clear" leaves what was typed, and takes the rest out of its box, which is then to be filled in.
  const clear = page.getByRole('button', { name: 'Clear' })
  async function clearBoth() {
    await page.keyboard.type('Ann')
    await clear.first().click()
    await clear.nth(1).waitFor({ state: 'detached' })
    await clear.click()
    await clear.waitFor({ state: 'detached' })
    await page.keyboard.press('Enter')
  }
  assert.equal(await copiedAfter(clearBoth), 'Write to Ann in [city].')
})

test('what was filled in for somebody else is seen before it is copied', async (t) => {
  const names = [
    ...['name', 'born', 'illness', 'medicines', 'home', 'day', 'ward', 'bed'],
    ...['doctor', 'nurse', 'meals', 'visits'],
  ]
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      for (const name of names) {
        await request('renderer', 'POST', '/variables', { name, runtime: true, value: '' })
      }
      const content = names.map((name) => `{{${name}}}`).join(' ')
      await request('renderer', 'POST', '/blocks', {
        name: 'Letter',
        type: 'Task',
        content,
        tags: [],
      })
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByText('Letter').first().click()
  const boxes = page.getByRole('dialog').getByRole('textbox')
  const copy = page.getByRole('dialog').getByRole('button', { name: 'Copy' })

  /** What is copied after so many clicks on "Copy". */
  async function copied(clicks: number, fill: () => Promise<unknown>) {
    await page
      .getByRole('button', { name: /^(Copy to Clipboard|Copied)$/ })
      .last()
      .click()
    await boxes.first().waitFor()
    await fill()
    for (let left = clicks; left > 0; left -= 1) {
      const focused = await page.evaluateHandle(() => document.activeElement)
      await copy.click()
      // It shows the next ones.
      if (left > 1) await page.waitForFunction((it) => document.activeElement !== it, focused)
    }
    await copy.waitFor({ state: 'detached' })
    return page.evaluate(() => navigator.clipboard.readText())
  }
  const anns = names.map((name) => `Ann’s ${name}`)
  const first = async () => {
    for (const [index, value] of anns.entries()) await boxes.nth(index).fill(value)
  }
  assert.equal(await copied(1, first), anns.join(' '))

  const type = (text: string) => async () => {
    await page.getByRole('dialog').getByText('Clear').nth(11).waitFor()
    await page.keyboard.type(text)
  }
  const withFirst = (value: string) => [value, ...anns.slice(1)].join(' ')
  assert.equal(await copied(3, type('Bob')), withFirst('Bob'))
  // The same once more takes one click.
  assert.equal(await copied(1, async () => {}), withFirst('Bob'))

  // So do those that somebody has looked through, also where a long text then moves them out of sight.
  const long = 'Cid\n'.repeat(14)
  // The wheel is heard only in a window that is as large as its page.
  await page.setViewportSize({ width: 1200, height: 780 })
  const look = async () => {
    await type('Cid')()
    const end = (await copy.boundingBox())!.y - 60
    await boxes.first().hover()
    while ((await boxes.last().boundingBox())!.y > end) await page.mouse.wheel(0, 100)
    await boxes.first().fill(long)
  }
  assert.equal(await copied(1, look), withFirst(long))
  // Whoever goes to the end at once has seen only that.
  const jump = async () => {
    await type('Dan')()
    await boxes.last().focus()
  }
  assert.equal(await copied(2, jump), withFirst('Dan'))
})

test('what was copied is the same where it is pasted, and is followed where it was changed', async (t) => {
  const text =
    '<rules>\n- [ ] Run *all* of src/\\*.ts at [home](https://a.example)\n</rules>\n\n1\\. {{who}}\nsteps:\n  - name: a\n\n```yaml\n*x*\n```'
  const { page, backEnd } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      await request('renderer', 'POST', '/variables', { name: 'who', value: '__init__' })
      const prompt = { name: 'Rules', description: '', tags: [], saveMode: 'static' }
      await request('renderer', 'POST', '/prompts', { ...prompt, staticText: text })
    },
  })
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  await page.getByRole('button', { name: 'Rules', exact: true }).click()
  const copy = page.getByRole('button', { name: 'Copy to Clipboard' })
  await showsBriefly(page, 'Copied', () => copy.click())

  async function pastedInto(name: string, kind = 'Static prompt') {
    await page.getByRole('button', { name: 'New', exact: true }).click()
    await page.getByRole('menuitem', { name: kind, exact: true }).click()
    await page.getByRole('textbox', { name: /^(Document name|Name)$/ }).fill(name)
    await page.getByRole('textbox', { name: /^(Markdown|Text)$/ }).click()
    await page.keyboard.press('Control+v')
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    await page.getByRole('heading', { name, level: 2 }).waitFor()
    const { body } = await backEnd.request<Prompt[]>('renderer', 'GET', '/prompts')
    return body.find((prompt) => prompt.name === name)?.staticText
  }
  const filled = text.replace('{{who}}', '\\_\\_init\\_\\_')
  assert.equal(await pastedInto('Same'), filled)
  const withLineEnds = filled.replaceAll('\\', '').replace('\nsteps', '  \nsteps')
  assert.equal(await pastedInto('Notes', 'Document'), withLineEnds)

  // Another program has made one word bold.
  await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const html = await (await item.getType('text/html')).text()
    const changed = new Blob([html.replace('name: a', 'name: <b>a</b>')], { type: 'text/html' })
    const plain = await item.getType('text/plain')
    await navigator.clipboard.write([
      new ClipboardItem({ 'text/html': changed, 'text/plain': plain }),
    ])
  })
  assert.match((await pastedInto('Changed')) ?? '', /name: \*\*a\*\*/)
})

test('a part of a text is copied as it looks, with its numbers and marks', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const staticText =
        '1. Read\n2. *Ask*\n   - why\n   - how\n3. Answer\n\n7. Sign\n\n> Bye\n\nEnd\n\n~~90~~ 80\n\n> Dear all,\n> see you.\n\n```\nnpm i\nnpm t\n```\n\nOver\n\nא\n1 – 2\n\n- ב'
      const description = 'For parents\nand **all**'
      const prompt = { name: 'Steps', description, tags: [], saveMode: 'static', staticText }
      await request('renderer', 'POST', '/prompts', prompt)
    },
  })
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  await page.getByRole('button', { name: 'Steps', exact: true }).click()
  await page.getByText('Answer').waitFor()
  for (const [first, last, copied, within] of [
    ['Ask', 'Sign', '2. Ask\n   - why\n   - how\n3. Answer\n7. Sign'],
    ['how', 'End', '   - how\n3. Answer\n7. Sign\n\n> Bye\n\nEnd'],
    ['nsw', 'nsw', 'nsw'],
    ['90', '80', '~~90~~ 80'],
    ['90', '90', '90'],
    // Without what merely stands around it.
    ['Dear', 'see', 'Dear all,\nsee'],
    ['npm i', 'npm t', 'npm i\nnpm t'],
    // Without unseen marks for its direction.
    ['א', 'ב', 'א\n1 – 2\n\n- ב'],
    ['parents', 'all', 'parents\nand **all', 'body'],
  ] as const) {
    await selectWords(page, first, last, within)
    // Until the code for it has been loaded, the browser copies.
    let text: string
    const start = Date.now()
    do {
      await page.keyboard.press('Control+c')
      text = await page.evaluate(() => navigator.clipboard.readText())
    } while (text !== copied && Date.now() - start < PATIENCE_MS)
    assert.equal(text, copied)
  }
})

test('words are copied with their marks, but without the colours and font of the window', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      const staticText =
        'Dear **all**,\n\nwe [meet](https://lake.example) *soon*.\n\n- Bring **warm** coats\n- Bye\n\nThe **school**'
      const prompt = { name: 'Letter', description: '', tags: [], saveMode: 'static', staticText }
      await request('renderer', 'POST', '/prompts', prompt)
    },
  })
  await page.getByRole('button', { name: 'Prompts', exact: true }).click()
  await page.getByRole('button', { name: 'Letter', exact: true }).click()
  const lines = page.locator('.markdown-text p')
  const threeClicks = { clickCount: 3, position: { x: 5, y: 5 } }
  await lines.last().waitFor()
  const link = '<a href="https://lake.example/" rel="noopener noreferrer">'
  for (const [select, copied] of [
    [() => selectWords(page, 'all', 'we'), '<p><strong>all</strong>,</p>\n<p>we</p>'],
    [() => selectWords(page, 'eet', 'soon'), `${link}eet</a> <em>soon</em>`],
    [() => selectWords(page, 'arm', 'coats'), '<strong>arm</strong> coats'],
    [() => selectWords(page, 'Bring ', 'Bring '), 'Bring&nbsp;'],
    [() => lines.first().click(threeClicks), 'Dear <strong>all</strong>,'],
    [() => lines.last().click(threeClicks), 'The <strong>school</strong>'],
  ] as const) {
    // Until the code for it has been loaded, the browser copies.
    let html: string
    const start = Date.now()
    do {
      await select()
      await page.keyboard.press('Control+c')
      const read = page.evaluate(async () => {
        const [item] = await navigator.clipboard.read()
        return (await item.getType('text/html')).text()
      })
      html = await read.catch(() => '') // it is still being written
    } while (html !== copied && Date.now() - start < PATIENCE_MS)
    assert.equal(html, copied)
  }
})

test('over several blocks, their texts are copied without what can’t be selected', async (t) => {
  const { page } = await openApp(t, {
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
    async prepare({ request }) {
      for (const [type, content] of [
        ['Role', 'Be kind.'],
        ['Task', 'Say:\n\n- hello'],
      ]) {
        await request('renderer', 'POST', '/blocks', { name: type, type, content, tags: [] })
      }
    },
  })
  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await page.getByText('Be kind.').waitFor()
  const copied = async () => {
    await selectWords(page, 'Be kind', 'hello', 'body')
    await page.keyboard.press('Control+c')
    const text = await page.evaluate(() => navigator.clipboard.readText())
    assert.equal(text, 'Be kind.\n\nSay:\n\n- hello')
  }
  // Until the code for it has been loaded, the browser copies.
  await t.waitFor(copied, { timeout: PATIENCE_MS })
})

/** From the first place of one text to the end of another. */
async function selectWords(page: Page, first: string, last: string, within = '.markdown-text') {
  await page.evaluate(
    ([first, last, within]) => {
      const text = document.querySelector(within)!
      const words = document.createTreeWalker(text, NodeFilter.SHOW_TEXT)
      const find = (word: string) => {
        while (!words.currentNode.nodeValue?.includes(word)) words.nextNode()
        return [words.currentNode, words.currentNode.nodeValue!.indexOf(word)] as const
      }
      const start = find(first)
      const [end, position] = find(last)
      getSelection()!.setBaseAndExtent(...start, end, position + last.length)
    },
    [first, last, within],
  )
}
