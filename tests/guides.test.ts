import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { helpBundle } from '../scripts/guides/helpBundle.ts'
import { readGuides } from '../scripts/guides/readGuides.ts'
import { searchEntries } from '../scripts/guides/searchEntries.ts'
import { WIDGET_TYPE_LABELS } from '../src/shared/home/widgets.ts'
import { FEATURES } from '../src/shared/settings/features.ts'
import { SHORTCUT_DEFS } from '../src/shared/settings/shortcuts.ts'
import { DEFAULT_BLOCK_TYPES, DEFAULT_PROMPT_CATEGORIES } from '../src/shared/text/categories.ts'

const HEAD = '---\ntitle: Backups\ndescription: How they work.\nask: Help me.\n---\n'

function read(t: TestContext, files: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-guides-'))
  t.after(() => rmSync(folder, { recursive: true }))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  return readGuides(folder)
}

test('the guides are whole: each link leads somewhere', () => {
  const guides = readGuides('content/guides')
  assert.equal(helpBundle(guides, '1.0.0').guides.length, guides.length)
})

for (const [guide, names] of Object.entries({
  features: Object.values(FEATURES).map(({ label }) => label),
  home: Object.values(WIDGET_TYPE_LABELS),
  'keyboard-shortcuts': SHORTCUT_DEFS.map(({ defaultCombo }) => defaultCombo),
  'types-and-defaults': [...DEFAULT_BLOCK_TYPES, ...DEFAULT_PROMPT_CATEGORIES],
})) {
  test(`the guide "${guide}" names all that there is`, () => {
    const text = readFileSync(`content/guides/${guide}.md`, 'utf8')
    const missing = names.filter((name) => !text.includes(name.replace('Escape', 'Esc')))
    assert.deepEqual(missing, [])
  })
}

test('a guide becomes entries to search, and a page', (t) => {
  const [guide] = read(t, {
    'backups.md': `${HEAD}Intro with [a kit](recovery-kit).

## Where they are

### 1. On *this* PC

| Place | Size |
|---|---|
| Disk | Small |

See [above](#where-they-are).`,
  })
  assert.deepEqual(
    searchEntries(guide).map(({ heading, anchor, parent, text }) => [
      heading,
      anchor,
      parent,
      text,
    ]),
    [
      ['Backups', '', undefined, 'Intro with [a kit](/docs/recovery-kit).'],
      ['Where they are', 'where-they-are', undefined, ''],
      [
        '1. On this PC',
        '1-on-this-pc',
        'Where they are',
        '- Disk; Size: Small\n\nSee [above](#where-they-are).',
      ],
    ],
  )
  const [page] = helpBundle([guide], '1.0.0').guides
  assert.match(page.html, /^<p>Intro with a kit\.<\/p>\n<h2 id="where-they-are">/)
  assert.match(page.html, /data-help-slug="backups" data-help-anchor="where-they-are">above</)
  assert.match(page.helpPrompt?.full ?? '', /^Help me\.\n\n.*\n---\nIntro with a kit\./s)
})

for (const [body, problem] of [
  ['[x](nowhere)', /links to nothing at "nowhere"/],
  ['[x](#missing)', /links to nothing at "#missing"/],
  ['![x](shot:missing)', /shows the picture "missing"/],
  ['![](shot:build)', /needs words for who can't see "build"/],
  ['Choose **Import…** in the same place.', /says "in the same place"/],
  ['## Links', /heading that is only "links"/],
  ['## A\n\n## A', /heading "a" twice/],
  ['# Title', /level 1/],
] as const) {
  test(`a guide with ${JSON.stringify(body)} is refused`, (t) => {
    assert.throws(() => read(t, { 'backups.md': HEAD + body }), problem)
  })
}
