import assert from 'node:assert/strict'
import { test } from 'node:test'
import { writtenText } from '../../shared/markdown/writtenText.ts'
import { blockTextOf, documentHtml, documentParts, replyHtml } from './documentMarkdown.ts'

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

test('a reply shows the sources that no link leads to', () => {
  const sources = '[1]: https://a.b\n[2]: https://c.d'
  const shown = (reply: string) => documentParts(reply, true).map(replyHtml).join('')
  assert.match(shown(`Sources:\n\n${sources}`), /\[1\]: .*\[2\]: /)
  assert.doesNotMatch(shown(`It grew [1], and fell [2].\n\n${sources}`), /\]: /)
})

test('a definition that no link needs, or with other capitals, ends none of those below it', () => {
  const links = '[top]: README.md#top\n[custom loader]: module.md#load\n[docs]: https://a.b'
  assert.equal(
    documentHtml(`A [Custom Loader][] in the [docs].\n\n${links}`),
    '<p>A <a href="module.md#load">Custom Loader</a> in the <a href="https://a.b">docs</a>.</p>\n',
  )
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

test('a command over several lines keeps their indents in a reply', () => {
  assert.equal(replyHtml('run \\\n  -p 80'), '<p>run<br>  -p 80</p>\n')
})

test('chords stay above their words in a reply, and what goes on in an entry stands below it', () => {
  const song = 'Refrain:\n   C      G\nWhen night falls'
  assert.equal(replyHtml(song), `<p>${song.replaceAll('\n', '<br>')}</p>\n`)
  assert.match(replyHtml('- One\n\n    It goes on'), /<p>It goes on/)
})

test('what stands in an element stays one part', () => {
  const parts = documentParts(`<details>\n\n${text}\n\n</details>\n\n${text}`)
  assert.ok(parts[0]!.endsWith('</details>\n\n'))
  assert.ok(parts.length > 10)
})

test('what a reply hides stays hidden while it is being written', () => {
  assert.match(replyHtml('<details>\n<summary>Solution</summary>\n\n42'), /^<details>\n<summary>/)
  assert.match(replyHtml('A <details> tag, and a <summary>'), /A &lt;details&gt;/)
})

test('code that is still being written is left as it is', () => {
  const code = 'a|b\n-|-\nx<br>y|z\n\n[1]: https://a.b'
  assert.equal(
    replyHtml(`See [1].\n\n\`\`\`\n${code}`),
    replyHtml(`See [1].\n\n\`\`\`\n${code}\n\`\`\``),
  )
})

test('copied into a block, a reply loses the backslashes that kept signs from being formats', () => {
  const reply =
    '28\\. Mai: T4 \\<0.5, K+ **5.8\\***, \\$40\n\n\\* measured \\_twice\\_, `n\\*`\\*\n\n{"said": "\\"Hi\\""}\n\n| a\\|b\\* |\n|---|'
  assert.equal(
    writtenText(blockTextOf(reply)),
    '28. Mai: T4 <0.5, K+ **5.8***, $40\n\n* measured _twice_, `n\\*`*\n\n{"said": "\\"Hi\\""}\n\n| a\\|b* |\n|---|',
  )
})
