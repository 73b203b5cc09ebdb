import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildZip } from '../../../shared/skills/zip.ts'
import { readSkillZip, SkillImportError } from './readSkillZip.ts'

type Content = string | Uint8Array

const MEGABYTE = 2 ** 20
const UTF_16 = new Uint8Array(Buffer.from('\uFEFF# Résumé', 'utf16le'))

/** A zip with these files, in their order. */
function zipOf(files: Record<string, Content>) {
  const entries = Object.entries(files).map(([path, content]) => ({
    path,
    data: typeof content === 'string' ? new TextEncoder().encode(content) : content,
  }))
  return buildZip(entries)
}

test('a Skill in a folder comes without what its packer has put beside it', async () => {
  const zip = zipOf({
    '__MACOSX/fitting/._SKILL.md': 'junk',
    'notes.md': 'loose',
    'fitting/.DS_Store': 'junk',
    'fitting/SKILL.md': '\uFEFF# Fitting',
    'fitting/docs/sizes.md': 'M',
    'fitting/docs/SKILL.md': 'an example',
    'fitting/résumé.txt': UTF_16,
    'fitting/photo.png': new Uint8Array([0x89, 0x50, 0x4e, 0x47]),
    'fitting/__proto__': 'a name like any other',
    'fitting/all.csv': new Uint8Array(MEGABYTE + 1),
  })
  assert.deepEqual(await readSkillZip(zip), {
    skillMd: '# Fitting',
    files: [
      { path: 'docs/sizes.md', text: 'M' },
      { path: 'docs/SKILL.md', text: 'an example' },
      { path: '__proto__', text: 'a name like any other' },
    ],
    notImported: [
      "‘notes.md’ is outside the Skill's folder",
      "‘résumé.txt’ isn't a text file",
      "‘photo.png’ isn't a text file",
      '‘all.csv’ is over 1 MB',
    ],
  })
})

/** Puts names in another encoding, of the same length, in the place of those in UTF-8. */
function renamed(zip: Uint8Array<ArrayBuffer>, names: Record<string, string>) {
  let text = Buffer.from(zip).toString('latin1')
  for (const [from, to] of Object.entries(names)) text = text.replaceAll(from, to)
  return new Uint8Array(Buffer.from(text, 'latin1'))
}

for (const [what, names, skillMd, expected] of [
  [
    'Japanese Windows',
    { 'aaaa.md': '\x8e\x91\x97\xbf.md', 'bbbb.md': '\x8e\xe8\x8f\x87.md' },
    'まず [資料](資料.md) を読む。手順も。',
    ['資料.md', '手順.md'],
  ],
  ['German Windows', { 'aaaa.md': '\x9aber.md' }, 'Siehe [hier](%C3%9Cber.md).', ['Über.md']],
  ['a German script', { 'aaaa.md': '\xdcber.md' }, 'Siehe Über.md', ['Über.md']],
  ['an unknown place', { 'aaaa.md': '\xdcber.md' }, 'Nothing to go by', ['\ufffdber.md']],
] as const) {
  test(`file names packed by ${what}`, async () => {
    const files = Object.keys(names).map((name) => [name, 'text'])
    const zip = renamed(zipOf({ 'SKILL.md': skillMd, ...Object.fromEntries(files) }), names)
    const read = await readSkillZip(zip)
    assert.deepEqual(
      read.files.map(({ path }) => path),
      expected,
    )
    assert.equal(read.notImported.length, expected[0].startsWith('\ufffd') ? 1 : 0)
  })
}

test('a file name from a Mac is found under its link', async () => {
  const { files } = await readSkillZip(
    zipOf({ 'SKILL.md': '자료.md', ['자료.md'.normalize('NFD')]: '' }),
  )
  assert.deepEqual(files, [{ path: '자료.md', text: '' }])
})

test('a SKILL.md at the top makes the whole zip one Skill', async () => {
  const zip = zipOf({ 'a/SKILL.md': 'inner', 'SKILL.md': 'outer', 'b/SKILL.md': 'other' })
  assert.deepEqual(await readSkillZip(zip), {
    skillMd: 'outer',
    files: [
      { path: 'a/SKILL.md', text: 'inner' },
      { path: 'b/SKILL.md', text: 'other' },
    ],
    notImported: [],
  })
})

test('a repository with one Skill in it gives that one, whatever lies around it', async () => {
  const zip = zipOf({
    'skills-main/README.md': 'About',
    'skills-main/LICENSE': 'MIT',
    'skills-main/skills/pdf/SKILL.md': '# PDF',
    'skills-main/skills/pdf/examples/one/SKILL.md': 'an example',
  })
  assert.deepEqual(await readSkillZip(zip), {
    skillMd: '# PDF',
    files: [{ path: 'examples/one/SKILL.md', text: 'an example' }],
    notImported: ["2 files are outside the Skill's folder"],
  })
})

for (const [what, files, message] of [
  ['several Skills deeper down', { 'a/b/SKILL.md': 'A', 'a/c/d/SKILL.md': 'B' }, /more than one/],
  ['two Skills', { 'a/SKILL.md': 'A', 'b/SKILL.md': 'B' }, /more than one Skill/],
  ['no Skill', { 'a/b/README.md': 'A' }, /no SKILL\.md in it/],
  ['a name in small letters', { 'a/skill.md': 'A' }, /called ‘skill\.md’.*in capital letters/],
  ['another encoding', { 'SKILL.md': UTF_16 }, /The SKILL\.md in this \.zip isn't a text file/],
  ['a zero byte', { 'SKILL.md': 'a\0b' }, /isn't a text file/],
  // It still marks the Skill's folder.
  ['a huge SKILL.md', { 'a/SKILL.md': new Uint8Array(2 * MEGABYTE) }, /SKILL\.md.*is over 1 MB/],
] satisfies [string, Record<string, Content>, RegExp][]) {
  test(`a zip with ${what} is refused`, async () => {
    await assert.rejects(readSkillZip(zipOf(files)), (error) => {
      assert(error instanceof SkillImportError)
      assert.match(error.message, message)
      return true
    })
  })
}

test('what is no zip is told as such', async () => {
  await assert.rejects(readSkillZip(new Uint8Array(30)), SkillImportError)
})
