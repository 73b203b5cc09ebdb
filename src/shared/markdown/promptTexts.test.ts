import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readPastedText } from './pastedText.ts'
import { plainText } from './plainText.ts'
import { readText } from './readText.ts'
import { asEdited } from './testing/asEdited.ts'
import { PLAIN_TEXTS } from './testing/plainTexts.ts'
import { PROMPT_TEXTS } from './testing/promptTexts.ts'
import { inlineNodes } from './textDocument.ts'
import { writeText } from './writeText.ts'

for (const { text, plain = text, stored = text } of PROMPT_TEXTS) {
  const name = JSON.stringify(text.slice(0, 40))
  test(`copied as plain text: ${name}`, () => assert.equal(plainText(text), plain))
  test(`read and written by the editor: ${name}`, () => {
    const document = readText(text)
    assert.equal(writeText(document), text)
    assert.equal(writeText(asEdited(document)), stored)
  })
}

for (const text of PLAIN_TEXTS) {
  test(`typed or pasted, it is copied as it was: ${JSON.stringify(text.slice(0, 40))}`, () => {
    const content = inlineNodes({ text, marks: new Uint8Array(text.length) })
    const typed = writeText({ content: [{ type: 'paragraph', content }] })
    assert.equal(plainText(typed), text)
    assert.equal(plainText(writeText({ content: readPastedText(text) })), text)
  })
}

for (const [pasted, stored] of [
  ['| **Anna**<br>*(chair)* |', '| **Anna**<br>*(chair)* |'],
  ['See https://a.example/?q=*:*&n=*a*&b', 'See https://a.example/?q=\\*:\\*&n=\\*a\\*&b'],
  ['Then:\n1. **Check** it\n2. *Send* it', 'Then:\n1. **Check** it\n2. *Send* it'],
  ['请用**中文**回答', '请用**中文**回答'],
  ...[
    '**尺寸：**30×40 厘米，采用**环保**LED灯泡',
    '*„Wie schön!“* – Anna K. *Jetzt nur 19,90 €* *Dein Team 💛*',
    '*Maße: [size]; inkl. MwSt./zzgl. Versand für {name}*',
    '*Still ist die Nacht,\nes ruhen die Gassen.*',
    '- a\n    - *b* and **c**\n\n    *d*',
    '*See `a*b` and {{name}}* in **src/**, ge**lau**fen',
  ].map((text) => [text, text]),
  ['*Rot* für 9 €*\n* groß\n\n* klein', '*Rot* für 9 €\\*\n* groß\n\n* klein'],
  ['Only 9 €*\n\n**Extras:**\n* Tea', 'Only 9 €\\*\n\n**Extras:**\n* Tea'],
  ['***Zutaten*** *neu*\n* Salz', '***Zutaten*** *neu*\n* Salz'],
  ['- old\n+ new', '\\- old\n\\+ new'],
  ['- [ ] eggs\n- tea\n+ 10 % for guests', '- [ ] eggs\n- tea\n\\+ 10 % for guests'],
  ['- 5 € rent\n- 3 € tea\n+ 9 € pay', '\\- 5 € rent\n\\- 3 € tea\n\\+ 9 € pay'],
  ['* {\n  margin: 0;\n}', '\\* {\n  margin: 0;\n}'],
  ['**To:** {{name}}\n**On:** {{date}}\n- a', '**To:** {{name}}\n**On:** {{date}}\n- a'],
  ['Dear {name}\n* I am {role}\n* from {city}', 'Dear {name}\n* I am {role}\n* from {city}'],
  [
    '**{role}**\n- On: {topic}\n- As: {tone}\n+49 30 1',
    '**{role}**\n- On: {topic}\n- As: {tone}\n+49 30 1',
  ],
  ['Name:\n- the **aims**;\n- the cost.', 'Name:\n- the **aims**;\n- the cost.'],
  ...[
    '1. aims;\n2. cost;\n3. end.',
    '**Bring:**\n\n1. passport (valid),\n2. photo, 35 x 45,\n3. "form B",\n\n**Note:** no cash!',
    '**Mean:**\n$$\nm = \\frac{a}{b}\n$$\n**Sum:**\n$$\ns = a + {b}\n$$\n- **High**: x',
    'Ann (chair),\nBen (notes),\n*Kind regards,\nTom*',
    '**Costs**\n- 37 €\nPay in cash.',
    '- a\n- b\n  - c\nd',
    '1. a\n2. b\n\nMore:\n\n1. c',
    'Education\n* 2015 BA, Leeds\n\nWine\n* 2019 Riesling',
    '* 5 mg daily†\n* 9 mg',
    'Jobs\n* 2019–2023 Acme\n  Sales\n* 2015–2019 Beta\n  Support',
    'Use `char*`.\n\n* Delete it',
    '- **Phone:** -\n- **Mail:** a@b.example',
    'Hi,\n1. When?\nI am free.\n\n2. Who?',
    '**Only today (until 5); then closed**',
  ].map((text) => [text, text]),
  ['5 Mill Road\n1. floor, left\nLeeds', '5 Mill Road\n1\\. floor, left\nLeeds'],
  ['- a = b;\nc = d;\ne = f;', '\\- a = b;\nc = d;\ne = f;'],
  ['3. third\n4. fourth', '3. third\n4. fourth'],
  ['1. a\n2. b\nQ2\n1. c', '1\\. a\n2\\. b\nQ2\n1\\. c'],
  ['* 12. 3. 1885 in Brno\n† 1950', '\\* 12. 3. 1885 in Brno\n† 1950'],
  ['12. 3. AGM\n13. 3. Talk', '12\\. 3. AGM\n13\\. 3. Talk'],
  ['- 12. 3. 2026 AGM\n- 4. 11. Talk', '- 12\\. 3. 2026 AGM\n- 4\\. 11. Talk'],
  ['1. 12. 3. 2026 AGM\n2. 4. 11. Talk', '1. 12\\. 3. 2026 AGM\n2. 4\\. 11. Talk'],
  ['3. third\n5. fifth', '3\\. third\n5\\. fifth'],
]) {
  test(`pasted as plain text: ${JSON.stringify(pasted)}`, () =>
    assert.equal(writeText({ content: readPastedText(pasted) }), stored))
}
