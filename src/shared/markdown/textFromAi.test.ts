import assert from 'node:assert/strict'
import { test } from 'node:test'
import { codeFromAi } from './codeFromAi.ts'
import { plainText } from './plainText.ts'
import { PLAIN_TEXTS } from './testing/plainTexts.ts'
import { PROMPT_TEXTS } from './testing/promptTexts.ts'
import { copiedFrom, plainTextFromAi, textFromAi } from './textFromAi.ts'
import { writtenText } from './writtenText.ts'

test('what is new in an AI’s text says what it wrote', () => {
  for (const text of PLAIN_TEXTS) {
    const stored = textFromAi(text, [])
    assert.deepEqual([writtenText(stored), plainText(stored)], [text, text])
  }
  const formatted = 'Then:\n1. **Check** it\n2. *Send* it\n- `a_b`'
  assert.equal(textFromAi(formatted, []), formatted)
})

test('read, changed by a word and handed back ten times, nothing grows or goes', () => {
  for (const text of [...PLAIN_TEXTS, ...PROMPT_TEXTS.map(({ text }) => text)]) {
    let stored = textFromAi(text, [])
    const first = stored
    for (let round = 0; round < 10; round += 1) {
      const changed = `${stored}\n\nRound ${round}`
      assert.equal(textFromAi(changed, [stored]), changed)
      const back = stored.replace(/(?<![\p{L}{])\p{L}{3,}(?![\p{L}}])/u, (word) =>
        round % 2 === 0 ? `${word}X` : word.slice(0, -1),
      )
      stored = textFromAi(back, [stored])
      assert.equal(writtenText(stored), writtenText(back))
    }
    assert.equal(writtenText(stored), writtenText(first))
  }
})

const GIVEN = 'Keep 2\\*3\\*4 in src/\\*.ts and **Bold** \\_x\\_ R&amp;D'

for (const [what, handedBack, written] of [
  ['a word that is like a given one', 'Keep 2\\*3\\*5 in lib/\\*.tsx', 'Keep 2*3*5 in lib/*.tsx'],
  ['more signs in a given word', '2\\*3\\*4\\*5', '2*3*4*5'],
  [
    'new signs beside given ones',
    `${GIVEN} C:\\temp\\new *.a *.b`,
    `${writtenText(GIVEN)} C:\\temp\\new *.a *.b`,
  ],
  ['given signs that it reads right', '2*3*4 in src/*.ts, lib/*.ts', '2*3*4 in src/*.ts, lib/*.ts'],
  [
    'a format around given words',
    '**Keep 2\\*3\\*4** in __Bolder__',
    '**Keep 2*3*4** in __Bolder__',
  ],
  [
    'code in a sentence',
    'Give {"said": "\\"Hi\\""}, as above\\*',
    'Give {"said": "\\"Hi\\""}, as above*',
  ],
]) {
  test(`an AI hands back ${what}`, () =>
    assert.equal(writtenText(textFromAi(handedBack, [GIVEN])), written))
}

for (const written of [
  'pH &= 2 \\\\\n&= 4 \\\\ \\hline',
  "Write \\* for a star, and count(*) … LIKE 'T02\\_%' ESCAPE '\\'",
]) {
  test(`an AI hands back as it is stored or as it is written: ${written}`, () => {
    const stored = textFromAi(written, [])
    for (const handedBack of [written, stored]) {
      assert.equal(textFromAi(`${handedBack}\nThat is it.`, [stored]), `${stored}\nThat is it.`)
    }
    // What stands in code elsewhere says nothing about the signs of a text.
    const code = copiedFrom(() => [`\`\`\`\n${written}\n\`\`\``])
    assert.equal(textFromAi(written, [], code), stored)
  })
}

const READ = copiedFrom(() => ['Ask for: name\\*, mail\\*.'])

for (const [what, text, given, written] of [
  [
    'words like those of another text',
    'Ask for: e-mail\\*, phone\\*.',
    [],
    'Ask for: e-mail*, phone*.',
  ],
  ['code beside copied words', "name\\*, or grep 'a\\*b'", [], "name*, or grep 'a\\*b'"],
  ['each sign of several', 'lab\\_\\*, \\*.sql', ['user\\_\\*'], 'lab_*, *.sql'],
  ['a typed backslash', 'C:\\Eva\\_drafts', ['C:\\Anna\\\\\\_drafts'], 'C:\\Eva\\_drafts'],
] as const) {
  test(`an AI goes on as in what it has read: ${what}`, () =>
    assert.equal(writtenText(textFromAi(text, given, READ)), written))
}

test('words copied from a library stay as they are, whatever is around them, and it is read once', () => {
  let reads = 0
  const content = `${GIVEN}, such as "src/\\*.ts", **2\\*3\\*4**`
  const blocks = [{ content }, { content }]
  const code = codeFromAi(JSON.stringify({ blocks }), {
    storedBlock: () => undefined,
    blockTypes: [],
    readOthers() {
      reads += 1
      return [GIVEN]
    },
  })
  assert.deepEqual([JSON.parse(code).blocks, reads], [blocks, 1])
})

test('copied words lose what stood for a sign, and nothing else', () => {
  const copied = 'Say "&lt;", A&amp;B; (x\\*y)\n2026\\. Good'
  const plain = plainTextFromAi(
    copied,
    [],
    copiedFrom(() => ['&lt; A&amp;B x\\*y\n\n2026\\. Good']),
  )
  assert.equal(plain, 'Say "<", A&B; (x*y)\n2026. Good')
})

test('a large table of empty cells is read at once', () => {
  const table = `2\\*3${'"",'.repeat(500_000)}x`
  assert.equal(
    plainTextFromAi(
      table,
      [],
      copiedFrom(() => []),
    ),
    table,
  )
})
