/*
 * Tests how a Skill becomes the text of SKILL.md: its front matter, its name, its instructions or
 * blocks, and the problems and warnings that come with them. Several tables are turned into one
 * test for each row, so a failure names the row. Expected texts are compared to the character,
 * line feeds included, because the written form itself is what is promised. Most builds start from
 * the shared `SKILL` and change a few of its fields.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillBuildInput } from './skillBuild.ts'
import { checkSkillName, fixSkillName } from './skillName.ts'
import { emitFrontMatter } from './writeFrontMatter.ts'
import { buildSkillMd, skillBlockNotes } from './writeSkill.ts'

/**
 * The base that other tests spread and change. It must give no problem and no warning by itself,
 * or the tables of expected codes below would all shift; the row ‘a good Skill’ holds it to that.
 */
const SKILL: SkillBuildInput = {
  itemName: 'PDF Tools',
  fields: { name: 'pdf-tools' },
  description: 'Reads PDF files.',
  form: 'static',
  instructions: 'Open the file.',
}

const codes = (messages: { code: string }[]) => messages.map(({ code }) => code)

test('the front matter holds every field in its place, each value plain or quoted', () => {
  // `JSON.parse` makes `__proto__` a key like any other. Written in an object literal, it would
  // name the prototype and be lost before the test began.
  const metadata = JSON.parse('{"version":"1.0","__proto__":"x"}')
  const fields = {
    name: 'pdf-tools',
    license: 'yes',
    compatibility: 'C #1',
    metadata,
    allowedTools: 'Read Grep',
    extra: { tags: ['a', 'b'], none: [], deep: [['x', { k: 1, m: 'a:' }], {}], at: '2024-05-01' },
  }
  // Metadata values are quoted even where other fields would be plain, so "1.0" stays text. In
  // `deep`, the first line of an inner block moves up behind the dash of the outer one, which
  // gives `- - x`; the empty list and map stay on one line as `[]` and `{}`.
  assert.equal(
    emitFrontMatter(fields, 'Two\nlines'),
    `---
name: pdf-tools
description: "Two\\nlines"
license: "yes"
compatibility: "C #1"
metadata:
  version: "1.0"
  "__proto__": "x"
allowed-tools: Read Grep
tags:
  - a
  - b
none: []
deep:
  - - x
    - k: 1
      m: "a:"
  - {}
at: "2024-05-01"
---
`,
  )
})

// A text that starts with a digit is plain only if it has a space in it, so ‘3 steps’ is plain and
// ‘123’ is quoted. A date at the start forces quotes even with a space after it, and ‘No’ is a
// reserved word in any case of letters.
for (const [text, written] of [
  ['C#', 'C#'],
  ['draft 2.1', 'draft 2.1'],
  ['3 steps', '3 steps'],
  ['123', '"123"'],
  ['2024-05-01 review', '"2024-05-01 review"'],
  ['key: value', '"key: value"'],
  ['No', '"No"'],
  [' padded', '" padded"'],
  ['say "hi" \\ \r', '"say \\"hi\\" \\\\ \\u000d"'],
  ["it's", '"it\'s"'],
] as const) {
  test(`as a YAML value, ${JSON.stringify(text)} is ${written}`, () => {
    assert.equal(emitFrontMatter({ name: text }, ''), `---\nname: ${written}\n---\n`)
  })
}

test('an extra field never repeats one that is written already', () => {
  const extra = { name: 'b', license: 'MIT', metadata: 1 }
  // The extra `name` and `metadata` are dropped because a line starts with those keys already. The
  // extra `license` stays: the one inside `metadata` is indented, so it is no field of the same
  // level.
  const written = emitFrontMatter({ name: 'a', metadata: { license: 'x' }, extra }, '')
  assert.equal(written, '---\nname: a\nmetadata:\n  license: "x"\nlicense: MIT\n---\n')
})

test('extra fields of any depth are written', () => {
  // Far deeper than the 100 levels written as blocks; from there on the rest is JSON on the same
  // line. As `.` matches no line feed, the pattern also shows that the whole value takes one line.
  const extra = { deep: JSON.parse('['.repeat(5000) + ']'.repeat(5000)) }
  assert.match(emitFrontMatter({ name: '', extra }, ''), /^---\ndeep:\n {2}- - - .*\n---\n$/)
})

// In the third row, 63 letters, a hyphen and ‘b’ make 65 characters. The cut to 64 leaves the
// hyphen at the end, and it is then removed, so 63 letters remain.
for (const [text, name] of [
  ['Crème Brûlée', 'creme-brulee'],
  ['Quarterly Report (final)', 'quarterly-report-final'],
  [`${'a'.repeat(63)} b`, 'a'.repeat(63)],
  ['!!!', null],
] as const) {
  test(`fixSkillName: ${text}`, () => assert.equal(fixSkillName(text), name))
}

test('a Skill name is checked, and a usable one suggested', () => {
  const check = (name: string, itemName?: string) => {
    const { problems, warnings } = checkSkillName(name, itemName)
    // Problems come before warnings, each as its code and suggestion; a missing suggestion shows
    // as undefined.
    return [...problems, ...warnings].map(({ code, suggestion }) => [code, suggestion])
  }
  assert.deepEqual(check('  ', 'My Skill'), [['name-empty', 'my-skill']])
  assert.deepEqual(check('{{x}}'), [['name-variable', undefined]])
  assert.deepEqual(check('Claude Notes'), [
    ['name-invalid', 'claude-notes'],
    ['name-reserved-word', undefined],
  ])
  assert.deepEqual(check('---'), [['name-invalid', undefined]])
  // A valid name, so both entries are warnings, one for each reserved word in it.
  assert.deepEqual(check('anthropic-claude').length, 2)
  assert.deepEqual(check('a'.repeat(64)), [])
})

test('finished text is filled and without comments; stored text is as saved', () => {
  const instructions = 'Hi {{who}}.{{!note}}\r\n\n'
  // Reports the same name in two cases of letters at each call, to show that the build lists it
  // once, in the spelling met first.
  const fill = (text: string) => ({ text: text.replace('{{who}}', 'Ann'), unresolved: ['X', 'x'] })
  const finished = buildSkillMd({ ...SKILL, instructions, fill })
  const head = '---\nname: pdf-tools\ndescription: Reads PDF files.\n---\n'
  assert.equal(finished.text, `${head}\nHi Ann.\n`)
  assert.deepEqual(finished.unresolved, ['X'])
  assert.deepEqual(codes(finished.warnings), ['variable-unresolved'])

  const stored = buildSkillMd({ ...SKILL, instructions, fill, mode: 'stored' })
  // Two line feeds are the text's own, the first of them saved as `\r\n`, and the third is the one
  // that ends the file. `fill` is passed in but not used for stored text.
  assert.equal(stored.text, `${head}\nHi {{who}}.{{!note}}\n\n\n`)
})

test('blocks without a heading run on as one section', () => {
  const block = (content: string, name = '') => ({ content, name, includeName: name !== '' })
  // Without a name and description the front matter is just its two `---` lines, which keeps the
  // expected texts short.
  const build = (blocks: SkillBuildInput['blocks']) =>
    buildSkillMd({ ...SKILL, form: 'dynamic', blocks, fields: { name: '' }, description: '' })
  const text = build([
    block('One', 'First \n part'),
    block('{{!gone}}', 'Empty'),
    block('Two'),
    block('### Three'),
  ]).text
  // The block ‘Empty’ holds a comment alone, so its heading goes too. ‘One’ and ‘Two’ meet with
  // one line feed, while a heading gets a blank line before it.
  assert.equal(text, '---\n---\n\n# PDF Tools\n\n## First part\n\nOne\nTwo\n\n### Three\n')

  // The title is still written, yet the instructions count as empty because no block was added.
  const empty = build([block(' ')])
  assert.equal(empty.text, '---\n---\n\n# PDF Tools\n')
  assert.ok(codes(empty.warnings).includes('instructions-empty'))
})

// The third value says whether a blank line must come between the two blocks. Only the paragraphs
// that meet matter, and they are judged after filling: ‘Follow: {{rules}}’ stands apart because
// its value ends in a list.
for (const [above, below, isApart] of [
  ['Be kind.', 'Say *goodbye*.', false],
  ['Be kind.\n\nAlways.', '**Never** shout at 5 people.', false],
  ['1. Ask\n2. Answer', 'Be kind.', true],
  ['- Ask\n\n  and wait', 'Be kind.', true],
  ['- Ask\nand wait', 'Be kind.', true],
  ['Be kind.', '2. Answer', true],
  ['Be kind.', '---\nEnd', true],
  ['Be kind.', 'Title\n=====', true],
  ['Item | Price\n--- | ---\nBike | 100', 'Be kind.', true],
  ['> As they say', 'Be kind.', true],
  ['```\ncode\n\ncode\n```', 'Be kind.', true],
  ['Be kind.', '<details>More</details>', true],
  ['Follow: {{rules}}', 'Be kind.', true],
  ['Be kind.', '1\\. is what a list may begin with', true],
] as const) {
  test(`in a file, ${JSON.stringify(below)} stands ${isApart ? 'apart from' : 'right below'} ${JSON.stringify(above)}`, () => {
    const blocks = [above, below].map((content) => ({ content, name: '', includeName: false }))
    const fill = (text: string) => ({ text: text.replace('{{rules}}', 'a\n- b'), unresolved: [] })
    const { text } = buildSkillMd({ ...SKILL, form: 'dynamic', blocks, fill })
    // The expected text is joined first and filled afterwards, and the backslash is taken out
    // because the finished text has none there.
    const expected = [above, below].join(isApart ? '\n\n' : '\n')
    assert.ok(text.endsWith(`\n\n${fill(expected).text.replace('\\', '')}\n`), text)
  })
}

/**
 * Each of these signs takes two UTF-16 units, so the rows with 1024 and 1025 show that limits
 * count characters and not `length`.
 */
const long = (length: number) => '😀'.repeat(length)

// For the rows on lines: the front matter takes 4 lines and a blank one follows, so 495 lines of
// text make 500 and 496 make 501. A limit of the Skill's own can be stricter than the general one
// but can't raise it.
for (const [what, change, expected] of [
  ['a good Skill', {}, []],
  ['a description of variables only', { description: '{{topic}}' }, ['description-empty']],
  ['the same as stored', { description: '{{topic}}', mode: 'stored' }, []],
  ['1024 characters', { description: long(1024) }, []],
  ['1025 characters', { description: long(1025) }, ['description-too-long']],
  ['its own limit', { description: long(300), maxDescription: 200 }, ['description-over-limit']],
  ['no higher limit', { description: long(1100), maxDescription: 2000 }, ['description-too-long']],
  ['a tag', { description: 'Use <b>' }, ['description-tag']],
  ['own front matter', { instructions: '--- \nx' }, ['instructions-front-matter']],
  ['own front matter, dynamic', { form: 'dynamic', blocks: [] }, ['instructions-empty']],
  ['500 lines', { instructions: 'x\n'.repeat(495) }, []],
  ['501 lines', { instructions: 'x\n'.repeat(496) }, ['too-many-lines']],
  [
    'long fields, in order',
    {
      fields: {
        name: 'a',
        license: long(201),
        compatibility: long(501),
        allowedTools: long(1001),
        metadata: { [long(65)]: long(1025) },
        extra: { notes: long(20_000) },
      },
    },
    [
      'compatibility-too-long',
      'license-too-long',
      'allowed-tools-too-long',
      'metadata-key-too-long',
      'metadata-value-too-long',
      'front-matter-too-long',
    ],
  ],
] as [string, Partial<SkillBuildInput>, string[]][]) {
  test(`checks: ${what}`, () => {
    const { problems, warnings } = buildSkillMd({ ...SKILL, ...change })
    // The full list is compared, so a row also shows that nothing else is reported, and in which
    // order the codes come.
    assert.deepEqual(codes([...problems, ...warnings]), expected)
  })
}

test('block notes tell what happened to each block', () => {
  const removed = [{ name: 'B' }, { name: null }]
  // Two unavailable blocks share one note with their number, while each archived or removed block
  // gets its own.
  const notes = skillBlockNotes({ archivedNames: ['A'], removed, unavailable: [1, 2] })
  assert.deepEqual(notes, [
    'The block ‘A’ is archived. Its text is used.',
    'The block ‘B’ was deleted, so a note saying so is in its place.',
    'A block is no longer in your library, so a note saying so is in its place.',
    "2 blocks are in a library that can't be read right now, so a note saying so is in their place.",
  ])
})
