// Needs a process of its own: it starts a browser.

import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { type BackEnd, startBackEnd } from '../../../tests/support/backEnd.ts'
import { ORIGIN, openPage } from '../../../tests/support/browser.ts'
import { buildPage } from '../../../tests/support/builds.ts'
import { PATIENCE_MS } from '../../../tests/support/patience.ts'
import { showsBriefly } from '../../../tests/support/showsBriefly.ts'
import { PASTED } from './testing/pasted.ts'

let backEnd: BackEnd

before(async () => {
  backEnd = await startBackEnd()
  for (const [name, runtime] of [
    ['company', false],
    ['customer city', false],
    ['Customer name', true],
  ]) {
    await backEnd.request('renderer', 'POST', '/variables', { name, runtime, value: 'x' })
  }
})

after(() => backEnd?.stop())

async function open(t: { after(end: () => Promise<void>): void }, text: string, view = 'block') {
  const { page, close } = await openPage(await buildPage('editors/testing/page.html'), {
    permissions: ['clipboard-read', 'clipboard-write'],
  })
  page.setDefaultTimeout(PATIENCE_MS)
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  t.after(async () => {
    await close()
    if (errors.length > 0) throw new AggregateError(errors, 'The page reported errors')
  })
  await page.addInitScript(
    (bridge) => {
      const onWordLearned = (learn: (word: string) => void) => Object.assign(window, { learn })
      Object.assign(window, { brindleWick: { ...bridge, onSettingsSynced() {}, onWordLearned } })
    },
    { rendererToken: backEnd.tokens.renderer, apiPort: backEnd.port },
  )
  await page.goto(`${ORIGIN}/#${new URLSearchParams({ text, view })}`)
  await page.locator('main > *').first().waitFor()
  if (view === 'block') {
    await page.waitForFunction(() => document.activeElement?.matches('.text-editor'))
  }
  return page
}

const storedText = (page: Page) =>
  page.evaluate(() => (window as { storedText?: string }).storedText)

const clipboard = (page: Page) =>
  page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const read = async (type: string) => (await item.getType(type)).text()
    return { html: await read('text/html'), plain: await read('text/plain') }
  })

test('variables are offered behind "{{"', async (t) => {
  const page = await open(t, 'Dear ')
  const offered = page.getByRole('button', { name: /^\{\{/ })

  await page.keyboard.type('{{CU')
  await page.getByText('Asks each time').waitFor()
  assert.deepEqual(await offered.allInnerTexts(), [
    '{{Customer name}}\nAsks each time',
    '{{customer city}}',
  ])
  const isSpoken = (name: string) =>
    page.waitForFunction((name) => {
      const id = document.activeElement?.getAttribute('aria-activedescendant')
      return id && document.getElementById(id)?.textContent.startsWith(name)
    }, name)
  await isSpoken('{{Customer name}}')
  await page.keyboard.press('ArrowUp')
  await isSpoken('{{customer city}}')
  await page.keyboard.press('Enter')
  assert.equal(await storedText(page), 'Dear {{customer city}}')
  await page.keyboard.press('Control+z')
  assert.equal(await storedText(page), 'Dear {{CU')
  await page.keyboard.press('Control+y')
  assert.equal(await storedText(page), 'Dear {{customer city}}')

  await page.keyboard.type(' and {{com')
  await offered.waitFor()
  await page.keyboard.press('Escape')
  await offered.waitFor({ state: 'detached' })
  await page.keyboard.type('p x{{com')
  assert.equal(await offered.count(), 0, 'neither where it was closed nor behind a letter')
  assert.equal(await storedText(page), 'Dear {{customer city}} and {{comp x{{com')

  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('｛｛｝｝')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.type('city')
  assert.equal(await offered.count(), 0, 'its end is there already')

  for (const [text, braces, key] of [
    ['宛先は', '{{', 'Enter'],
    ['اكتب إلى', '{{', 'Tab'],
    ['（', '｛｛', 'Enter'],
  ]) {
    await page.keyboard.press('Control+a')
    await page.keyboard.insertText(`${text}${braces}`)
    await page.keyboard.type('city')
    await offered.waitFor()
    await page.keyboard.press(key)
    assert.equal(await storedText(page), `${text}{{customer city}}`)
  }
})

test('a word that was added to the dictionary loses its red line', async (t) => {
  const page = await open(t, 'The Zorbix shop')
  await page.evaluate(() => (window as unknown as { learn(word: string): void }).learn('zorbix'))
  await page.keyboard.type(': ‘ZORBIX’ Zorbixes')
  const unchecked = page.locator('.text-editor [spellcheck=false]')
  assert.deepEqual(await unchecked.allTextContents(), ['Zorbix', 'ZORBIX'])
  assert.equal(await storedText(page), 'The Zorbix shop: ‘ZORBIX’ Zorbixes')
})

test('what is typed, formatted and pasted is stored as markdown', async (t) => {
  const page = await open(t, 'Use ')
  const { keyboard } = page
  assert.equal(await storedText(page), undefined, 'nothing was changed yet')
  await keyboard.press('Control+b')
  await keyboard.type('few')
  await page.getByRole('button', { name: 'Bold' }).click()
  await keyboard.type(' words:')
  await keyboard.press('Enter')
  await keyboard.type('- one')
  await keyboard.press('Enter')
  await keyboard.press('Tab')
  await keyboard.type('two')
  for (let count = 0; count < 3; count += 1) await keyboard.press('Enter')
  for (const line of ['```', 'f(*args)', '', '__init__', '```']) {
    await keyboard.type(line)
    await keyboard.press('Enter')
  }
  const typed = 'Use **few** words:\n\n- one\n  - two\n\n```\nf(*args)\n\n__init__\n```'
  assert.equal(await storedText(page), typed)

  const pasted = 'Then:\n1. **Check**\n2. `a_b`'
  await page.evaluate((text) => navigator.clipboard.writeText(text), pasted)
  await keyboard.press('Control+v')
  assert.equal(await storedText(page), `${typed}\n\n${pasted}`)
  await page.getByRole('button', { name: 'Undo' }).click()
  assert.equal(await storedText(page), typed)
})

test('a list that is typed with all its markers is the same one', async (t) => {
  const page = await open(t, '')
  await page.keyboard.type('* a\n* b\n- c\n\n1) one\n2) two\n2) 2) three')
  assert.equal(await storedText(page), '* a\n* b\n* c\n\n1) one\n2) two\n\n2\\) 2) three')
})

test('dates that are typed keep their numbers', async (t) => {
  const page = await open(t, '')
  await page.keyboard.type('1. May: fair\n2. May: trip\n8. May: choir\n15. May: rest')
  assert.equal(
    await storedText(page),
    '1. May: fair\n2. May: trip\n\n8\\. May: choir\n\n15\\. May: rest',
  )
})

test('a sum that is typed with its sign is no entry of a list', async (t) => {
  const page = await open(t, 'Rent 9\n\\+ fee 3')
  await page.keyboard.type('\n- credit 5\n- rest 7\nso\n- $5 left\nor\n+ 2\nand\n- 3 eggs')
  const typed = [
    '\\- credit 5',
    '\\- rest 7',
    'so',
    '\\- $5 left',
    'or',
    '\\+ 2',
    'and',
    '- 3 eggs',
  ]
  assert.equal(await storedText(page), ['Rent 9\n\\+ fee 3', ...typed].join('\n\n'))
})

test('a row of signs between two scenes is no entry of a list', async (t) => {
  const page = await open(t, 'One')
  await page.keyboard.type('\n* * *\nTwo\n- - -\nThree')
  assert.equal(await storedText(page), 'One\n\n* * *\n\nTwo\n\n- - -\n\nThree')
})

for (const [what, before, typed, stored] of [
  ['a sum before an entry’s text', 'a\n- for you', '5 € ', 'a\n\n- 5 € for you'],
  ['a sign before an entry’s text', '- a\n5 °C', '- ', '- a\n- \\- 5 °C'],
] as const) {
  test(`typing takes nothing away: ${what}`, async (t) => {
    const page = await open(t, '')
    await page.keyboard.type(before)
    await page.keyboard.press('Home')
    await page.keyboard.type(typed)
    assert.equal(await storedText(page), stored)
  })
}

const paste = (page: Page, html: string, plain: string) =>
  page.evaluate(
    ([html, plain]) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/html', html)
      clipboardData.setData('text/plain', plain)
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
      document.activeElement!.dispatchEvent(event)
      return event.defaultPrevented
    },
    [html, plain],
  )

test('what was copied in the usual programs arrives as it was, and leaves so', async (t) => {
  const page = await open(t, '')
  const documentPage = await open(t, '', 'document')
  const area = documentPage.getByRole('textbox', { name: 'Markdown' })
  const wordsOfLines = (text: string) =>
    text.split('\n').map((line) => line.replace(/\[[ x]\]/, '').match(/[\p{L}\p{N}]+/gu))
  for (const [what, html, expected, plain = ''] of PASTED) {
    const stored = expected.replaceAll('↵', '\n')
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Delete')
    await paste(page, html, plain)
    assert.equal(await storedText(page), stored, what)
    await page.keyboard.press('Control+a')
    await page.keyboard.press('Control+x')
    const copied = await page.evaluate(() => navigator.clipboard.readText())
    assert.deepEqual(wordsOfLines(copied), wordsOfLines(stored), `${what}, as plain text`)
    await page.keyboard.press('Control+v')
    assert.equal(await storedText(page), stored, `${what}, pasted again`)

    await area.fill('')
    const isTaken = await paste(documentPage, html, plain)
    const text = isTaken ? await area.inputValue() : plain
    assert.equal(text, expected.replaceAll('↵', '  \n'), `${what}, in a document`)
  }
  const formulas = '$K_{a2}$ \\(c_0\\,x\\) \\[<br>+ x \\\\<br>\\] C:\\a\\_new'
  await area.fill('')
  await paste(documentPage, `<b>So</b> ${formulas} _x_`, '')
  const written = `**So** ${formulas.replaceAll('<br>', '\n')} \\_x\\_`
  assert.equal((await area.inputValue()).replaceAll('  \n', '\n'), written)
  const isTaken = await paste(documentPage, '<p>2*3*4 _x_</p>', '2*3*4 _x_')
  assert.equal(isTaken, false, 'text without formats is left to the text area')
})

test('the keys of tables, lists and code', async (t) => {
  const page = await open(t, '')
  const { keyboard } = page
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key)
  }
  const isInText = () => page.evaluate(() => document.activeElement!.matches('.text-editor'))
  for (const row of ['| a | b |', '| - | - |', '| 1 | 2 |']) {
    await keyboard.type(row)
    await press('Enter')
  }
  await press('Enter')
  await keyboard.type('- one')
  await press('Enter', 'Tab')
  await keyboard.type('two')
  await press('Home', 'Shift+Tab', 'End')
  const list = '| a | b |\n| - | - |\n| 1 | 2 |\n\n- one\n- two'
  assert.equal(await storedText(page), list)
  await press('Enter', 'Enter')
  await keyboard.type('```')
  await press('Enter', 'Tab')
  await keyboard.type('x')
  assert.equal(await storedText(page), `${list}\n\n\`\`\`\n  x`)
  await press('Home', 'Shift+Tab')
  assert.equal(await storedText(page), `${list}\n\n\`\`\`\nx`)
  assert.ok(await isInText())
  await press('Shift+Tab')
  assert.equal(await isInText(), false, 'nothing was left to take back')
})

for (const [where, text, keys, stored] of [
  ['behind the last entry', '- a\n- b', ['Tab'], null],
  ['behind a nested one, backwards', '- a\n  - b', ['Shift+Tab'], null],
  ['behind code, and before its fence', '```\nx\n```', ['Tab'], null],
  ['before the fence', '```\nx\n```', ['Home', 'Tab'], null],
  ['in a line of code', '```\nx y', ['ArrowLeft', 'Tab'], null],
  ['coming by an empty last entry', '- a\n- ', ['Tab'], null],
  [
    'coming back to where it indents',
    '- a\n  - b',
    ['Home', 'Tab', 'Shift+Tab', 'Shift+Tab'],
    null,
  ],
  ['with all of it selected', 'a\n\n```\nx\ny', ['Control+a', 'Tab'], null],
  ['before an entry', '- a\n- b', ['Home', 'Tab'], '- a\n  - b'],
  ['in the indent of code', '```\nx', ['Home', 'Tab', 'Tab'], '```\n    x'],
  ['several entries', '- a\n- b\n- c', ['Shift+ArrowUp', 'Tab'], '- a\n  - b\n  - c'],
  [
    'several lines of code, with their fence',
    '```\nx\ny\n```',
    ['Shift+ArrowUp', 'Shift+ArrowUp', 'Tab'],
    '```\n  x\n  y\n```',
  ],
] as const) {
  test(`Tab ${stored ? 'indents' : 'goes on, and changes nothing'}: ${where}`, async (t) => {
    const page = await open(t, text)
    for (const key of keys) await page.keyboard.press(key)
    assert.equal((await storedText(page)) ?? null, stored)
    const isInText = await page.evaluate(() => document.activeElement!.matches('.text-editor'))
    assert.equal(isInText, stored !== null)
  })
}

test('wide braces become the usual ones as the last is typed', async (t) => {
  const page = await open(t, 'old ｛｛a｝｝ ')
  const { keyboard } = page
  const type = async (text: string) => {
    for (const sign of text) await keyboard.insertText(sign)
  }
  await type('｛｛会社名｝｝')
  assert.equal(await storedText(page), 'old ｛｛a｝｝ {{会社名}}')
  await keyboard.press('Control+z')
  assert.equal(await storedText(page), 'old ｛｛a｝｝ ｛｛会社名｝｝')
  await keyboard.press('Control+a')
  await type('｛｛！メモ｝｝{{x｝｝')
  await keyboard.press('Backspace')
  assert.equal(await storedText(page), '{{!メモ}}{{x}')

  // As an input method does it: the whole word at once.
  await keyboard.press('Control+a')
  const session = await page.context().newCDPSession(page)
  const composed = { text: '｛｛顧客｝｝', selectionStart: 6, selectionEnd: 6 }
  await session.send('Input.imeSetComposition', composed)
  await session.send('Input.insertText', { text: composed.text })
  await page.waitForFunction(() => (window as { storedText?: string }).storedText === '{{顧客}}')
})

test('Backspace and Delete join a text with a list’s', async (t) => {
  const page = await open(t, '- one\n- two\n\nthree\n\n- four')
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await press('ArrowUp', 'Home', 'Backspace')
  assert.equal(await storedText(page), '- one\n- twothree\n\n- four')
  await press('ArrowUp', 'End', 'Delete')
  assert.equal(await storedText(page), '- onetwothree\n\n- four')
})

test('a text that is cut and pasted is the same again', async (t) => {
  const text = 'Be **kind**:\n- a\n  - b\n\n\n\n```\nc_d_\n  e\n```\n## End'
  const page = await open(t, text)
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+x')
  assert.equal(await storedText(page), '')
  await page.keyboard.press('Control+v')
  assert.equal(await storedText(page), text)
})

test('a text that was selected with Ctrl+A goes into a line', async (t) => {
  const page = await open(t, 'Ann')
  await press(page, 'Control+a', 'Control+c', 'End', 'Space', 'Control+v')
  assert.equal(await storedText(page), 'Ann Ann')
})

test('the mouse selects to the edge, and on beyond it', async (t) => {
  const page = await open(t, ['First', ...Array(50).fill('line'), 'Last'].join('\n\n'))
  const selects = (text: string) =>
    page.waitForFunction((text) => String(getSelection()).startsWith(text), text)
  const { x, y } = (await page.getByText('First').boundingBox())!
  await page.mouse.move(x + 60, y + 8)
  await page.mouse.down()
  await page.mouse.move(0, y + 8)
  await selects('First')
  await page.mouse.move(x + 60, 719)
  await page.waitForFunction(() => String(getSelection()).endsWith('Last'))
  await page.mouse.up()
})

test('Page Down goes on where one has read to', async (t) => {
  const lines = Array.from({ length: 60 }, (_, number) => `Line ${number}.`)
  const page = await open(t, lines.join('\n\n'))
  await page.addStyleTag({ content: 'main { height: 300px !important }' })
  await press(page, 'Control+Home')
  const paragraphs = page.locator('.text-editor p')
  const inSight = () =>
    paragraphs.evaluateAll((all) => {
      const { top, bottom } = document.querySelector('.field')!.getBoundingClientRect()
      const isInSight = (each: Element) => {
        const place = each.getBoundingClientRect()
        return place.bottom > top && place.top < bottom
      }
      return [all.findIndex(isInSight), all.findLastIndex(isInSight)]
    })
  const [, last] = await inSight()
  await press(page, 'PageDown')
  const [first] = await inSight()
  assert.ok(0 < first && first <= last, `${first} follows ${last}`)
})

/** As slow as fingers: the editor hears a moment later where the caret is. */
async function press(page: Page, ...keys: string[]) {
  await page.waitForLoadState('networkidle') // what it loads has it draw the caret anew
  for (const key of keys) await page.keyboard.press(key, { delay: 30 })
}

for (const [what, text, stored] of [
  ['a line', 'a\nb\nc', 'b\na\nc'],
  [
    'a row of a table',
    '| a |\n| --- |\n| 1 |\n| 2 |\n| 3 |',
    '| a |\n| --- |\n| 2 |\n| 1 |\n| 3 |',
  ],
] as const) {
  test(`${what} that is moved by cutting and pasting stays one`, async (t) => {
    const page = await open(t, text)
    await press(page, 'ArrowUp', 'ArrowUp', 'Home', 'Shift+ArrowDown', 'Control+x')
    await press(page, 'ArrowDown', 'Home', 'Control+v')
    assert.equal(await storedText(page), stored)
  })
}

test('a word out of a page’s heading is pasted into a line as a word', async (t) => {
  const page = await open(t, 'Dear ')
  await paste(page, '<h1>Ann</h1>', 'Ann')
  assert.equal(await storedText(page), 'Dear Ann')
  const documentPage = await open(t, ' is here', 'document')
  const area = documentPage.getByRole('textbox', { name: 'Markdown' })
  await area.press('Control+Home')
  await paste(documentPage, '<h1>Ann</h1>', 'Ann')
  assert.equal(await area.inputValue(), 'Ann is here')
})

test('rows that are pasted into a table go on with it', async (t) => {
  const rows = '<table><tr><td>2</td><td><b>x</b></td></tr><tr><td>3</td><td>y</td></tr></table>'
  const table = '| n | m |\n| --- | --- |\n| 1 | w |\n| 4 | z |'
  const longer = table.replace('| 4', '| 2 | **x** |\n| 3 | y |\n| 4')
  for (const [where, ...keys] of [
    ['behind a row', 'ArrowUp', 'End'],
    ['before a row', 'Home'],
    ['in a new line', 'ArrowUp', 'End', 'Enter'],
  ]) {
    const page = await open(t, table)
    await press(page, ...keys)
    await paste(page, rows, '')
    assert.equal(await storedText(page), longer, where)
  }
  const page = await open(t, `Offer\n\n${table}`, 'document')
  const area = page.getByRole('textbox', { name: 'Markdown' })
  await area.focus()
  await area.evaluate((element: HTMLTextAreaElement) => {
    element.selectionStart = element.selectionEnd = element.value.indexOf('\n| 4')
  })
  await paste(page, rows, '')
  assert.equal(await area.inputValue(), `Offer\n\n${longer}`)
})

test('lists, tables and quotes run in the direction of their own words', async (t) => {
  const table = '| שם | ערך |\n| - | - |\n| א | ב |'
  const text = `Role: מתרגם\n\n1. ראשון\n2. API\n   - API\n\n- one\n\n${table}\n\n> ציטוט\n\nסוף`
  for (const [view, expected] of [
    ['block', { ol: 'rtl', ul: 'ltr ltr' }],
    ['preview', { ol: 'rtl', ul: 'ltr ltr', table: 'rtl', blockquote: 'rtl' }],
    ['document', { ol: 'rtl', ul: 'ltr ltr', table: 'rtl', blockquote: 'rtl' }],
  ] as const) {
    const page = await open(t, text, view)
    if (view === 'document') await page.getByRole('radio', { name: 'Preview' }).click()
    for (const [tag, directions] of Object.entries(expected)) {
      const found = page.locator(`main ${tag}`)
      await found.first().waitFor()
      const directionOf = (element: Element) => getComputedStyle(element).direction
      const all = await Promise.all((await found.all()).map((it) => it.evaluate(directionOf)))
      assert.equal(all.join(' '), directions, `${tag} in ${view}`)
    }
    const entry = page.locator('main ol > li').nth(1)
    assert.equal(await entry.evaluate((element) => getComputedStyle(element).textAlign), 'right')
  }
})

test('a list has an entry for each selected line', async (t) => {
  const page = await open(t, 'a {{! for\nme }}\nb\nc')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Shift+ArrowUp')
  await page.getByRole('button', { name: 'Bullet list' }).hover()
  await page.mouse.down()
  const inText = () => page.evaluate(() => document.activeElement?.matches('.text-editor'))
  assert.ok(await inText(), 'what is typed next can’t be lost')
  await page.mouse.up()
  assert.equal(await storedText(page), '- a {{! for\nme }}\n- b\n\nc')
})

test('a copy has a rich and a plain form, or the plain one alone', async (t) => {
  const text = '<rules>\n  **Short**\n\n\n\n- `a_b`\n</rules>'
  const plain = '<rules>\n  Short\n\n\n\n- `a_b`\n</rules>'
  const page = await open(t, text, 'preview')
  const card = page.getByRole('button', { name: 'Copy' })
  await showsBriefly(page, 'Copied', () => card.click())
  assert.deepEqual(await clipboard(page), {
    html: '<p>&lt;rules&gt;<br>&nbsp; <strong>Short</strong></p>\n<p>&nbsp;</p><p>&nbsp;</p><ul>\n<li><code>a_b</code></li>\n</ul>\n<p>&lt;/rules&gt;</p>\n',
    plain,
  })

  await page.evaluate(async () => {
    await navigator.clipboard.writeText('')
    navigator.clipboard.write = () => Promise.reject(new Error('no formatted texts'))
  })
  await card.waitFor()
  await showsBriefly(page, 'Copied', () => card.click())
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), plain)
})

test('in a copy, a table has lines, and lines with tabs keep their columns', async (t) => {
  const text =
    'For:\nDate\t5 May\nCity\t\n\nif a:\n\tb = 1\n\tc = 2\n\n| a | b |\n|---|---|\n| 1 | 2 |'
  const page = await open(t, text, 'preview')
  await showsBriefly(page, 'Copied', () => page.getByRole('button', { name: 'Copy' }).click())
  const { html, plain } = await clipboard(page)
  assert.equal(plain, text)
  assert.match(
    html,
    /^<p>For:<br><\/p><table cellpadding="4"><tbody><tr><td>Date<\/td><td>5 May<\/td><\/tr>/,
  )
  assert.match(html, /<p>if a:<br>&nbsp;&nbsp;&nbsp; b = 1<br>/)
  assert.match(html, /<table border="1" cellspacing="0" cellpadding="4">/)
})

for (const [what, text, html] of [
  [
    'texts',
    '**45** ס״מ.\n\n- א\n\n> א\n>\n> b.\n\nHello to א',
    '<p dir="rtl"><strong>45</strong> ס״מ.</p><ul dir="rtl"><li>א</li></ul><blockquote dir="rtl"><p dir="rtl">א</p><p dir="ltr">b.</p></blockquote><p>Hello to א</p>',
  ],
  [
    'cells of numbers',
    '| א | b |\n| - | - |\n| 1 – 2 | 3 |',
    '<table border="1" cellspacing="0" cellpadding="4" dir="rtl"><thead><tr><th dir="rtl">א</th><th dir="ltr">b</th></tr></thead><tbody><tr><td dir="ltr">1 – 2</td><td dir="ltr">3</td></tr></tbody></table>',
  ],
  [
    'lines that begin with a foreign word',
    '**API** היא ממשק (Web).\n{{a}} א,\n\n- API: א.\n- `b` א ב.\n\nOnly one א',
    '<p dir="rtl"><strong>API</strong> היא ממשק (Web).<br>{{a}} א,</p><ul dir="rtl"><li>API: א.</li><li><code>b</code> א ב.</li></ul><p>Only one א</p>',
  ],
  [
    'two languages',
    'Dear Ann,\nplease tell him this:\n\nAPI א ב ג ד.\n\nName: א ב',
    '<p>Dear Ann,<br>please tell him this:</p><p dir="rtl">API א ב ג ד.</p><p>Name: א ב</p>',
  ],
  [
    'entries and lines',
    'א\n1 – 2\n\n- א\n- 1 – 2\n  - b\n  - א.\n\na\t1\nא\t2',
    '<p dir="rtl">א<br><span dir="ltr">1 – 2</span></p><ul dir="rtl"><li>א</li><li><span dir="ltr">1 – 2</span><ul dir="ltr"><li>b</li><li><span dir="rtl">א.</span></li></ul></li></ul><table cellpadding="4"><tbody><tr><td>a</td><td>1</td></tr><tr><td>א</td><td>2</td></tr></tbody></table>',
  ],
]) {
  test(`what runs from right to left says so in a copy: ${what}`, async (t) => {
    const page = await open(t, text, 'preview')
    await showsBriefly(page, 'Copied', () => page.getByRole('button', { name: 'Copy' }).click())
    assert.equal((await clipboard(page)).html.replaceAll('\n', ''), html)
  })
}

for (const [what, text, leftToRight, views] of [
  ['a phone number below Arabic', 'مكتب\n0431 / 55 (Kiel)', ['0431', '55'], ['block', 'preview']],
  ['Hebrew behind a name', 'Anna גרה בקיל.', ['בקיל', 'גרה', 'Anna'], ['preview']],
  ['Hebrew names in English', 'Dear דוד כהן, how are you?', ['Dear', 'כהן', 'how'], ['preview']],
] as const) {
  test(`the words of a line keep their order: ${what}`, async (t) => {
    for (const view of views) {
      const page = await open(t, text, view)
      const line = page.locator('main p').getByText(leftToRight[0]).last()
      const places = await line.evaluate((element, words) => {
        const text = [...element.childNodes].find((it) => it.textContent!.includes(words[0]))!
        return words.map((word) => {
          const range = new Range()
          range.setStart(text, text.textContent!.indexOf(word))
          range.setEnd(text, text.textContent!.indexOf(word) + word.length)
          return range.getBoundingClientRect().left
        })
      }, leftToRight)
      assert.deepEqual(
        places,
        places.toSorted((one, other) => one - other),
        view,
      )
    }
  })
}

test('of a long text, what is in sight comes first, and then the rest', async (t) => {
  const paragraphs = Array.from(
    { length: 300 },
    (_, index) => `${index}: ${'some words '.repeat(9)}`,
  )
  const page = await open(t, paragraphs.join('\n\n'), 'preview')
  await page.getByText('0: some words').first().waitFor()
  await page.getByText('299: some words').waitFor()
  assert.equal(await page.locator('main p').count(), 300)
})

test('rendered text loads and runs nothing, and its links open outside', async (t) => {
  const hostile = [
    '[good](https://a.b) [bad](javascript:alert) <a href="file:///x" onclick="alert()">tag</a>',
    '<img src="/x.png" onerror="alert()"><script>alert()</script><iframe src="/"></iframe>',
    '<details class="fixed"><summary>More</summary>inside</details>',
    '![chart](/x.png)',
  ].join('\n\n')

  for (const view of ['preview', 'document']) {
    const page = await open(t, hostile, view)
    if (view === 'document') await page.getByRole('radio', { name: 'Preview' }).click()
    const link = page.getByRole('link', { name: 'good' })
    assert.equal(await link.getAttribute('target'), '_blank')
    assert.equal(await link.getAttribute('rel'), 'noopener noreferrer')
    assert.equal(await page.getByRole('link').count(), 1)
    assert.equal(await page.locator('main :is(img, script, iframe, [onclick], .fixed)').count(), 0)
    assert.equal(await page.locator('details').count(), view === 'document' ? 1 : 0)
    await page.getByText('chart', { exact: true }).waitFor()
  }
})

test('a format in a document is one step to undo', async (t) => {
  const page = await open(t, 'one two', 'document')
  const area = page.getByRole('textbox', { name: 'Markdown' })
  await area.focus()
  await area.evaluate((element: HTMLTextAreaElement) => element.setSelectionRange(4, 7))
  await page.getByRole('button', { name: 'Bold' }).click()
  assert.equal(await area.inputValue(), 'one **two**')
  await page.keyboard.type('2')
  await page.getByRole('button', { name: 'Heading' }).click()
  assert.equal(await area.inputValue(), '# one **2**')
  for (const view of ['Preview', 'Edit']) await page.getByRole('radio', { name: view }).click()
  await page.waitForFunction(() => document.activeElement?.matches('textarea'))
  for (const text of ['one **2**', 'one **two**', 'one two']) {
    await page.keyboard.press('Control+z')
    assert.equal(await area.inputValue(), text)
  }
})

test('typing keeps up with the keys in a text of 20,000 characters', async (t) => {
  const sentence = 'You **answer** for {{company}}: say `what_is` new, then _why_ (and how). '
  const typed = 'The quick brown fox jumps over the lazy dog.'
  for (const separator of ['', '\n- ']) {
    const page = await open(t, Array(280).fill(sentence).join(separator))
    const session = await page.context().newCDPSession(page)
    // The page's own work, however busy the computer is.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    const work = async () => {
      const { metrics } = await session.send('Performance.getMetrics')
      return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
    }
    const before = await work()
    await page.keyboard.type(typed)
    const perKey = ((await work()) - before) / typed.length
    assert.ok(perKey < 100, `${perKey} ms of work for each key: a fast typist is ahead of it`)
    assert.ok((await storedText(page))?.endsWith(typed))
  }
})
