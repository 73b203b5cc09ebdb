import assert from 'node:assert/strict'
import { test } from 'node:test'
import { plainText } from '../../shared/markdown/plainText.ts'
import { resolveMarkdown } from '../../shared/markdown/resolveMarkdown.ts'
import { sealedSlot } from '../../shared/markdown/sealedText.ts'
import { blockHtml, blockParts } from './blockMarkdown.ts'
import { documentHtml } from './documentMarkdown.ts'

const SLOT = sealedSlot('[a *b* c]')
const SLOT_HTML = '<span class="runtime-slot">[a *b* c]</span>'

for (const [what, markdown, html] of [
  ['a line break is one', 'a\n  b', '<p>a<br>  b</p>'],
  [
    'an indented line right above words is one of theirs, other than code',
    '    f(*a*)\n\n    [Am]     F\nWhen night falls\n\n    f(*a*)\nruns',
    '<pre>f(*a*)\n</pre>\n<p>    [Am]     F<br>When night falls</p>\n<pre>f(*a*)\n</pre>\n<p>runs</p>',
  ],
  [
    'each line keeps its own spaces below a list',
    '  - name: a\n    run: b\nteam:\n  id: x',
    '<ul>\n<li>name: a<br>run: b<br>team:<br>  id: x</li>\n</ul>',
  ],
  ['what looks like a link definition is text', '[Tone]: friendly', '<p>[Tone]: friendly</p>'],
  [
    'tags are text and keep the lines around them',
    '<instructions>\n*Do* it\n<div class="*a*">',
    '<p>&lt;instructions&gt;<br><em>Do</em> it<br>&lt;div class="*a*"&gt;</p>',
  ],
  [
    'a closing tag is not part of the list above it',
    '- a\n</rules>',
    '<ul>\n<li>a</li>\n</ul>\n<p>&lt;/rules&gt;</p>',
  ],
  [
    'a closing tag is not part of the quote above it',
    '> a\n</rules>',
    '<blockquote>\n<p>a</p>\n</blockquote>\n<p>&lt;/rules&gt;</p>',
  ],
  [
    'text is not part of the quote or table above it',
    '> a\n*b*\na|b\n-|-\nc\n1|2',
    '<blockquote>\n<p>a</p>\n</blockquote>\n<p><em>b</em></p>\n<table>\n<thead>\n<tr>\n<th>a</th>\n<th>b</th>\n</tr>\n</thead>\n</table>\n<p>c<br>1|2</p>',
  ],
  [
    'the line over a block, unlike other headings',
    '### ROLE: Agent ###\n### Rules',
    '<h3 class="block-header">ROLE: Agent</h3>\n<h3>Rules</h3>',
  ],
  [
    'addresses are links, beside any sign, up to where code begins',
    '*www.a.b* (x_y@a.b) **www.c.d/`e`',
    '<p><em><a href="http://www.a.b">www.a.b</a></em> (<a href="mailto:x_y@a.b">x_y@a.b</a>) **<a href="http://www.c.d/">www.c.d/</a><code>e</code></p>',
  ],
  [
    'italic words right beside others in bold text',
    '**这是*重点*内容**，**注意：**内容',
    '<p><strong>这是<em>重点</em>内容</strong>，<strong>注意：</strong>内容</p>',
  ],
  [
    'bold and italic words that end with a sign right before a tag',
    '**Rules:**<rules>*(new)*</rules>',
    '<p><strong>Rules:</strong>&lt;rules&gt;<em>(new)</em>&lt;/rules&gt;</p>',
  ],
  ['a slot of the preview', `*Dear ${SLOT}*`, `<p><em>Dear ${SLOT_HTML}</em></p>`],
  ['a slot in code', `\`${SLOT}\``, `<p><code>${SLOT_HTML}</code></p>`],
  ['the same as a tag', '<span class="runtime-slot">', '<p>&lt;span class="runtime-slot"&gt;</p>'],
  [
    'lines to sign on, unlike a rule',
    'Signed:\n____  ____\nOn ____.____.________\n<a>_<b>_<c>.deb\n\n___',
    '<p>Signed:<br>____  ____<br>On ____.____.________<br>&lt;a&gt;_&lt;b&gt;_&lt;c&gt;.deb</p>\n<hr>',
  ],
  [
    'an entry may begin with a list',
    '- 1. a\n  2. b',
    '<ul>\n<li><ol>\n<li>a</li>\n<li>b</li>\n</ol>\n</li>\n</ul>',
  ],
  ['an image is its description', '![a *chart*](x.png)', '<p>a chart</p>'],
  [
    'a link that cannot be opened is words: an AI may need its address',
    '[![a](b.png)](c), cite as [Title](URL), see [rules](docs/rules.md)',
    '<p>[a](c), cite as [Title](URL), see [rules](docs/rules.md)</p>',
  ],
  [
    'each entry has the number that is written',
    'Q1\n1. yes\n2. no\n\n1. one\n5. five',
    '<p>Q1</p>\n<ol>\n<li><p>yes</p>\n</li>\n<li><p>no</p>\n</li>\n<li value="1"><p>one</p>\n</li>\n<li value="5"><p>five</p>\n</li>\n</ol>',
  ],
  [
    'a fence in the first line of a list’s entry',
    '- ```\n  a\n  ```',
    '<ul>\n<li><pre><code>a\n</code></pre>\n</li>\n</ul>',
  ],
  [
    'code from a computer that ends lines otherwise',
    '```\r\n*a*\r\n\r\nb\r\n```',
    '<pre><code>*a*\n\nb\n</code></pre>',
  ],
  ['a script is text', '<script>alert(1)</script>', '<p>&lt;script&gt;alert(1)&lt;/script&gt;</p>'],
]) {
  test(`rendered: ${what}`, () =>
    assert.equal(blockHtml(markdown).trim().replaceAll('&quot;', '"'), html))
}

test('a value of several lines stays in the quote or code where it is filled in', () => {
  const text = '- a\n\n  ```\n  {{lines}}\n  ```\n\n> {{lines}}'
  const { preview } = resolveMarkdown(text, new Map([['lines', '1\r\n2']]))
  assert.equal(
    blockHtml(preview!.text).replaceAll('\n', ''),
    '<ul><li><p>a</p><pre><code>1<br>2</code></pre></li></ul><blockquote><p>1<br>2</p></blockquote>',
  )
})

test('an address with underscores in a value is one link', () => {
  const { preview } = resolveMarkdown('_{{a}}_', new Map([['a', 'Ana, a_b__c@d.example']]))
  const link = '<a href="mailto:a_b__c@d.example">a_b__c@d.example</a>'
  assert.equal(blockHtml(preview!.text), `<p><em>Ana, ${link}</em></p>\n`)
})

test('a row of a table loses nothing, whatever bars stand in it', () => {
  const rows = ['x\\\\|y', 'x\\|y|{{c|d}}', 'Say yes|no|maybe, in a word']
  assert.deepEqual(
    Array.from(
      blockHtml(`a|b\n-|-\n${rows.join('\n')}`).matchAll(/<td>(.*)<\/td>/g),
      ([, cell]) => cell,
    ),
    ['x|y', '', 'x|y', '{{c|d}}', 'Say yes', 'no|maybe, in a word'],
  )
})

test('bold and italic words stay so beside a line break in a table’s cell', () => {
  const html = blockHtml('a|b\n-|-\n**Monday:**<br>*(gym)*<br/>_“Run”_<br>x|**a<br>b**')
  assert.deepEqual(
    Array.from(html.matchAll(/<td>(.*)<\/td>/g), ([, cell]) => cell.replaceAll('&quot;', '"')),
    [
      '<strong>Monday:</strong><br><em>(gym)</em><br><em>“Run”</em><br>x',
      '<strong>a<br>b</strong>',
    ],
  )
})

test('a table right below another is one of its own', () => {
  const html = blockHtml('a|b\n-|-\n1|2\nc|d|e\n-|-|-\n3|4|5')
  assert.deepEqual(
    Array.from(html.matchAll(/<t[hd]>(.*)<\/t[hd]>/g), ([cell]) => cell.slice(1, 4) + cell[4]),
    ['th>a', 'th>b', 'td>1', 'td>2', 'th>c', 'th>d', 'th>e', 'td>3', 'td>4', 'td>5'],
  )
})

test('a text in thousands of levels is shown as it is', () => {
  const markdown = `${'> '.repeat(5000)}x`
  assert.equal(blockHtml(markdown), `<p>${'&gt; '.repeat(5000)}x</p>`)
  assert.equal(plainText(markdown), markdown)
})

test('a part of a text looks as it does in the whole, also with braces in braces', () => {
  assert.deepEqual(blockParts('{{a|{{b}}}}').map(blockHtml), ['<p>{{a|{{b}}}}</p>\n'])
})

test('a task list shows its boxes as text, in blocks and documents', () => {
  for (const html of [blockHtml, documentHtml]) {
    assert.match(html('- [x] Read it\n- [ ] Answer'), /<li>☑ Read it<\/li>\n<li>☐ Answer<\/li>/)
  }
})
