import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DESCRIPTION_NEEDED, firstHeading, parseSkillMd, readSkillMd } from './readSkill.ts'

const skillMd = (frontMatter: string, instructions = 'Do it.\n') =>
  `---\n${frontMatter}\n---\n\n${instructions}`

test('known fields are taken, others kept as they are', () => {
  const parsed = parseSkillMd(
    skillMd(`name: 123
description: >
  Two
  lines
license: ~
compatibility:
allowed-tools: [Read, Grep]
metadata:
  version: 1.50
  list: [1, 2]
  none:
  __proto__: x
Name: kept
version: 1.50
0: [a, {b: null}]`),
  )
  assert.ok(parsed.ok)
  const metadata = JSON.parse('{"version":"1.50","list":"[1,2]","none":"","__proto__":"x"}')
  assert.deepEqual(parsed.fields, {
    name: '123',
    allowedTools: 'Read Grep',
    metadata,
    extra: { 0: ['a', { b: null }], Name: 'kept', version: '1.50' },
  })
  assert.equal(parsed.description, 'Two lines\n')
  assert.equal(parsed.instructions, 'Do it.')
  assert.deepEqual(parsed.fixes, [
    '‘name’ was not text, so it was kept as ‘123’.',
    'allowed-tools was a list, so it was joined with spaces.',
    'The metadata value for ‘version’ was not text, so it was kept as ‘1.50’.',
    'The metadata value for ‘list’ was not text, so it was kept as ‘[1,2]’.',
    '‘version’ was not text, so it was kept as ‘1.50’.',
  ])
})

test('numbers of other fields leave as they came', () => {
  const lines = ['sizes:', '  - 2.5', '  - 1000', '  - -0.1']
  const parsed = parseSkillMd(skillMd([...lines, 'id: 007', 'most: 1.0'].join('\n')))
  assert.ok(parsed.ok)
  assert.deepEqual(parsed.fields.extra, { sizes: [2.5, 1000, -0.1], id: '007', most: '1.0' })
})

for (const value of [
  'Writes reports. Use when: the user asks for one.',
  'Use when: *.md files are there',
  '[issue-number] [priority]',
  '[file]: its path',
  '[file',
  '`draft` texts: all of them',
  '| between columns',
  '"PDF" tools: reads, writes',
  '- a: b # 1',
]) {
  test(`a text that strict YAML can't read is taken as it is meant: ${value}`, () => {
    const frontMatter = `# mine: a: b
description: ${value}
steps: |
  One: two: three
metadata:
  # For people
  summary: ${value}
hooks:
  - run: ${value}
    at: end`
    const parsed = parseSkillMd(skillMd(frontMatter))
    assert.ok(parsed.ok, JSON.stringify(parsed))
    assert.equal(parsed.description, value)
    assert.deepEqual(parsed.fields.metadata, { summary: value })
    const extra = { steps: 'One: two: three\n', hooks: [{ run: value, at: 'end' }] }
    assert.deepEqual(parsed.fields.extra, extra)
    assert.deepEqual(
      parsed.fixes,
      ['description', 'summary', 'run'].map(
        (name) => `The text of ‘${name}’ needs quotation marks, so they were added.`,
      ),
    )
  })
}

const NO_TAGS = "tags (a word starting with !) can't be used"
const NO_REFERENCES = "aliases and anchors (& and *) can't be used"

for (const [frontMatter, code, message] of [
  ['- a', 'front-matter-not-fields', /must be a list of fields/],
  ['a: 1\n[b]: 2', 'front-matter-not-fields', /^Line 2 .*: a field name must be plain text\.$/],
  [`a:\n  ${'? '.repeat(300)}`, 'front-matter-not-fields', /: a field name must be plain text\.$/],
  [`a: ${'['.repeat(9000)}`, 'front-matter-unreadable', /: its values are nested too deeply\.$/],
  ['a:\n  1: b\n  "1": c', 'front-matter-unreadable', /^Line 3 .*: a field name is used twice\.$/],
  ['name: a\nname: b', 'front-matter-unreadable', /^Line 2 .*: a field name is used twice\.$/],
  ['a: "b', 'front-matter-unreadable', /^Line 1 .*: a character is missing or in the wrong/],
  ['a: 1\n...\nb: 2', 'front-matter-unreadable', /: a line of three dots or dashes ends it/],
  ['a:\n\tb: 1', 'front-matter-unreadable', /^Line 2 .*: a tab was used/],
  [
    'a: `b\n  c',
    'front-matter-unreadable',
    /: plain value cannot start with reserved character `\.$/,
  ],
  [
    'a: b: c\n  d',
    'front-matter-unreadable',
    /: a text with a colon in it must stand in quotation/,
  ],
  ["a: 'it's fine'", 'front-matter-unreadable', /: a character is missing or in the wrong/],
  ['a: b: c\nd: *x', 'front-matter-unreadable', /^Line 2 .*: aliases and anchors/],
  ['a: b: c\na: d', 'front-matter-unreadable', /^Line 2 .*: a field name is used twice\.$/],
  [
    'a: 1\nb: &x 1',
    'front-matter-unreadable',
    `Line 2 of the front matter can't be read: ${NO_REFERENCES}.`,
  ],
  [
    'a: *x',
    'front-matter-unreadable',
    `Line 1 of the front matter can't be read: ${NO_REFERENCES}.`,
  ],
  [
    'a: !!str 5',
    'front-matter-unreadable',
    `Line 1 of the front matter can't be read: ${NO_TAGS}.`,
  ],
  ['a: !odd 5', 'front-matter-unreadable', `Line 1 of the front matter can't be read: ${NO_TAGS}.`],
  ['metadata: [a, b]', 'metadata-not-fields', /^metadata must be a list of name: value pairs\.$/],
  ['allowed-tools: [{a: b}]', 'allowed-tools-not-text', /^allowed-tools must be text\.$/],
  ['license: [a]', 'license-not-text', /^license must be text\.$/],
  [`a: ${'x'.repeat(20_000)}`, 'front-matter-too-long', /over 20,000 characters/],
] as const) {
  test(`refuses the front matter ${JSON.stringify(frontMatter.slice(0, 30))}`, () => {
    const parsed = parseSkillMd(skillMd(frontMatter))
    assert.ok(!parsed.ok)
    assert.equal(parsed.problem.code, code)
    if (typeof message === 'string') assert.equal(parsed.problem.message, message)
    else assert.match(parsed.problem.message, message)
  })
}

test('front matter has to stand between two lines of exactly three hyphens', () => {
  const codeOf = (text: string) => {
    const parsed = parseSkillMd(text)
    return parsed.ok ? 'ok' : parsed.problem.code
  }
  assert.equal(codeOf('--- \nname: a\n---\n'), 'front-matter-missing')
  assert.equal(codeOf('---\nname: a\n--- \n'), 'front-matter-unclosed')
  assert.equal(codeOf('\ufeff---\r\n# nothing\r\n---'), 'ok')
})

for (const [instructions, expected] of [
  ['# Title #\n# Next', 'Title'],
  ['#Title\n##  Two\n#\n# ##\n  #  A\t B  \r', 'A B'],
  ['```\n# code\n~~~\n```js\n# C#', 'C#'],
  ['~~~\n# code', null],
] as const) {
  test(`firstHeading: ${JSON.stringify(instructions)}`, () => {
    assert.equal(firstHeading(instructions), expected)
  })
}

test('a Skill to store keeps the line ends it was sent with', () => {
  const text = '\ufeff---\r\ndescription: Reads.\r\n---\r\n\r\n# PDF Tools\r\nOpen.\r\n'
  assert.deepEqual(readSkillMd(text), {
    itemName: 'PDF Tools',
    fields: { name: 'pdf-tools' },
    description: 'Reads.',
    instructions: '# PDF Tools\r\nOpen.',
    fixes: ['The front matter had no name, so ‘pdf-tools’ was taken from the first heading.'],
    warnings: [],
  })
})

test('a name is supplied or made usable', () => {
  const read = (name: string) => {
    const { itemName, fields, fixes } = readSkillMd(skillMd(`description: d\nname: ${name}`))
    return [itemName, fields.name, fixes.length]
  }
  assert.deepEqual(read(''), ['new-skill', 'new-skill', 1])
  assert.deepEqual(read('PDF Processing'), ['pdf-processing', 'pdf-processing', 1])
  assert.deepEqual(read('fine'), ['fine', 'fine', 0])
  assert.throws(() => read('日本語'), /needs letters or numbers/)
  const heading = `# Cafe${'\u0301\u0316'.repeat(200_000)}`
  assert.equal(readSkillMd(skillMd('description: d', heading)).fields.name, 'cafe')
})

for (const [what, frontMatter, message] of [
  ['without a description', '# nothing', DESCRIPTION_NEEDED],
  [
    'with a description over the limit',
    `description: ${'x'.repeat(1025)}`,
    'The description is 1025 characters. Skills can use up to 1024. Shorten it and save again.',
  ],
] as const) {
  test(`a Skill ${what} is refused`, () => {
    assert.throws(() => readSkillMd(skillMd(frontMatter)), { status: 400, message })
  })
}

test('instructions with a front matter of their own are saved, with a warning', () => {
  const { instructions, warnings } = readSkillMd(skillMd('description: d', '---\na: 1\n---\nx'))
  assert.equal(instructions, '---\na: 1\n---\nx')
  assert.match(warnings.join(), /^The instructions start with their own front matter/)
})
