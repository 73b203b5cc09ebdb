import assert from 'node:assert/strict'
import { test } from 'node:test'
import { checkSkillFilePath, checkSkillFiles, type SkillFileEntry } from './skillFiles.ts'

for (const [path, reason] of [
  ['references/pricing.md', null],
  ['refs/SKILL.md', null],
  ['a/b/c/d/e.md', null],
  ['😀'.repeat(200), null],
  ['', 'it is empty'],
  ['a\\b', 'use / between folders, not \\'],
  ['/a', 'it must not start with /'],
  ['C:notes.md', 'it must not start with a drive letter'],
  ['a\tb', 'it has a control character'],
  [`${'a'.repeat(300)}?`, 'it must not use any of < > : " | ? *'],
  ['a'.repeat(201), 'it is longer than 200 characters'],
  ['a/', 'it must not end with /'],
  ['a//b.md', 'it has an empty folder name'],
  ['./a.md', "‘.’ and ‘..’ can't be used"],
  ['a/b/c/d/e/f.md', 'it has more than 5 folders and names'],
  ['skill.md', 'SKILL.md is made from the Skill itself'],
] as const) {
  test(`the path ${JSON.stringify(path.slice(0, 24))}: ${reason ?? 'fine'}`, () => {
    const message = reason && `‘${path}’ can't be used as a file path: ${reason}.`
    assert.equal(checkSkillFilePath(path)?.message ?? null, message)
  })
}

const many = (count: number, file: Omit<SkillFileEntry, 'path'>) =>
  Array.from({ length: count }, (_, index) => ({ path: `${index}.md`, ...file }))
const LIMITS = 'Files can be up to 1 MB each, 50 files and 10 MB in all.'

for (const [what, files, messages] of [
  [
    'two of one path',
    [{ path: 'refs/a.md' }, { path: 'Refs/A.md' }],
    ['‘Refs/A.md’ is used more than once.'],
  ],
  [
    'a file and a folder of one name',
    [{ path: 'docs/a.md' }, { path: 'docs/b.md' }, { path: 'Docs' }],
    ['‘docs’ is used as both a file and a folder.'],
  ],
  ['a file that is no text', [{ path: 'a', text: 'x\0' }], ["‘a’ isn't a text file."]],
  ['50 links', many(50, { bytes: 0 }), []],
  ['51 files', many(51, { text: '' }), [LIMITS]],
  ['one file over 1 MB in UTF-8', many(1, { text: 'é'.repeat(524_289) }), [LIMITS]],
  ['eleven files of 1,000,000 bytes', many(11, { bytes: 1_000_000 }), [LIMITS]],
] as [string, SkillFileEntry[], string[]][]) {
  test(`a list with ${what}`, () => {
    assert.deepEqual(
      checkSkillFiles(files).map(({ message }) => message),
      messages,
    )
  })
}

test('a file with an unusable path adds nothing to the total size', () => {
  const files = [...many(10, { bytes: 1_000_000 }), { path: '/x', bytes: 1_000_000 }]
  assert.deepEqual(
    checkSkillFiles(files).map(({ code }) => code),
    ['file-path'],
  )
})
