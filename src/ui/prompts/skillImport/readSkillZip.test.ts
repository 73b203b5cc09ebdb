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

for (const [what, files, message] of [
  ['two Skills', { 'a/SKILL.md': 'A', 'b/SKILL.md': 'B' }, /more than one Skill/],
  ['a Skill too deep', { 'a/b/SKILL.md': 'A' }, /no SKILL\.md in it/],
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
