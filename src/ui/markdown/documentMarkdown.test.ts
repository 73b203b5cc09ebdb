import assert from 'node:assert/strict'
import { test } from 'node:test'
import { documentHtml, documentParts, replyHtml } from './documentMarkdown.ts'

const WORDS = 'One sentence of a long answer, with [a link][docs]. '.repeat(20)
const SECTIONS = Array.from({ length: 20 }, (_, index) => `## ${index}\n\n${WORDS}`)
const text = SECTIONS.join('\n\n')

test('of a growing text, only the last part changes', () => {
  const parts = documentParts(text)
  assert.ok(parts.length > 10)
  const grown = documentParts(`${text}And more.`)
  assert.deepEqual(grown.slice(0, -1), parts.slice(0, -1))
  assert.notEqual(grown.at(-1), parts.at(-1))
})

test('each part knows the links that are defined elsewhere', () => {
  const parts = documentParts(`${text}\n\n[docs]: https://a.b/(c) "Its \\"title\\""`)
  for (const html of parts.map(documentHtml)) {
    assert.match(html, /<a href="https:\/\/a.b\/\(c\)" title="Its &quot;title&quot;">a link<\/a>/)
  }
})

test('no sign vanishes but the markup that somebody meant', () => {
  const letters = (text: string) => text.replace(/\s/g, '')
  for (const [line, shown = line] of [
    ['Dear <Name>, the invoice <No> is open'],
    ['<?xml version="1.0"?> <title>, <style>warm</style> and <template> go on'],
    ['<summary>short</summary> <!-- not closed, <script> neither'],
    ['a<!-- a note -->b<script>alert()</script>', 'ab'],
    ['H<sub>2</sub>O <a@b.example>', 'H2O a@b.example'],
    ['60*40*30 cm, 2*3 and 4*5 packs, 2**3 and 4**5'],
    [
      '**5**. *3*. _.env_ __/etc/hosts__ **(note)** "**all**" \\*',
      '5. 3. .env /etc/hosts (note) "all" *',
    ],
    ['Files: src/*.ts and src/*.js, @_anna_ and @_tom_, <foo>_<bar>_<baz>.deb'],
    ['If a<b and b>c, take c. <b class=x>Or</b> <u>a</u>', 'If a<b and b>c, take c. Or a'],
    ['Rent 900,00\nPower 80,00\n------\nTotal 980,00', 'Rent 900,00 Power 80,00 Total 980,00'],
    ['Write to [CUSTOMER](company), [MIT](LICENSE)', 'Write to [CUSTOMER](company), MIT'],
    ['[//]: # (a note)\n\nText', 'Text'],
    ['<form>Your name</form> <source> and <output>'],
    ['(*) easy (**) medium 你（___）学生吗？他（___）老师。'],
    [
      'In 2020[1] it was [so][2].\n\n[1]: https://lake.example',
      'In 2020[1] it was [so][2]. [1]: https://lake.example',
    ],
    ['\\\\server\\files\\_new \\*a\\* b\\_c', '\\\\server\\files\\_new *a* b_c'],
    ['|a|b|\n|-|-|\n|M|L|12|', 'a b M L|12'],
    [
      '+ 19,00 € fee\n- 50,00 € credit\n\n- 5 € for children',
      '+ 19,00 € fee - 50,00 € credit 5 € for children',
    ],
    ['Write <b> before it, and a<i>b.'],
    ['> 50 €: free\n\n> 50 people', '> 50 €: free 50 people'],
    ['about ~5~ or ~~7~~', 'about ~5~ or 7'],
    ['Born __/__/____ at __:__, phone (____) ____-______'],
    ['Elle (___) partie, il (___) resté: "___", "___"'],
    ['__Note:__ __(all)__ __Hello!__, you', 'Note: (all) Hello!, you'],
    ['Kind regards,\nTom\n--\nTom Reed'],
    ['Kind regards,\nTom\n---\nTom Reed', 'Kind regards, Tom Tom Reed'],
    ['[Hotel]: https://lake.example\n[Guide]: <Name>'],
    ['[a](<b c.md>) [b]\n\n[b]: <c.md>', 'a b'],
    ['- >250 mg: ring\n- >=5 ml', '>250 mg: ring >=5 ml'],
    ['1. ____\n2. ___', '____ ___'],
  ] as const) {
    for (const html of [documentHtml(line), replyHtml(line)]) {
      const text = html
        .replace(/<!--.*?-->|<script>.*?<\/script>|<[^<>]*>/g, '')
        .replace(/&(?:lt|gt|quot);/g, (sign) => ({ '&lt;': '<', '&gt;': '>' })[sign] ?? '"')
      assert.equal(letters(text), letters(shown))
    }
  }
})

test('each entry has the number that is written, but where all have the same', () => {
  const numbers = (text: string) =>
    Array.from(documentHtml(text).matchAll(/<li(?: value="(\d+)")?>/g), ([, number]) => number)
  assert.deepEqual(numbers('1. Dezember\n15. Dezember'), [undefined, '15'])
  assert.deepEqual(numbers('1. a\n1. b'), [undefined, undefined])
})

test('an address keeps its lines in a reply, and a wrapped paragraph flows in a document', () => {
  const address = 'Paul Hesse\nLindenweg 4'
  for (const written of [address, address.replace('\n', '<br>\n')]) {
    assert.equal(replyHtml(written), '<p>Paul Hesse<br>Lindenweg 4</p>\n')
  }
  assert.equal(documentHtml(address), `<p>${address}</p>\n`)
})

test('what stands in an element stays one part', () => {
  const parts = documentParts(`<details>\n\n${text}\n\n</details>\n\n${text}`)
  assert.ok(parts[0]!.endsWith('</details>\n\n'))
  assert.ok(parts.length > 10)
})
