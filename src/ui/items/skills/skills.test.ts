import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillFileSummary } from '../../../shared/schemas/skills.ts'
import { FilledTextTooLongError } from '../../../shared/text/variables.ts'
import { buildFilledSkill, skillBuildBlocks } from './buildCanvasSkill.ts'
import {
  newSkillDraft,
  type SkillDraft,
  skillDraftOf,
  skillSaveParts,
  skillSaveTitle,
  skillValuesDirty,
  withSavedFiles,
} from './draft.ts'
import { checkDraftFiles, fileRows, pathProblemMessage } from './fileRows.ts'
import {
  draftsFromSummaries,
  filesDiffer,
  filesToInput,
  formatBytes,
  newLinkedFile,
  newTextFile,
  type SkillFileDraft,
  withText,
} from './files.ts'
import {
  duplicateMetadataKeys,
  fieldsToState,
  newMetadataRow,
  sameSkillFields,
  stateToFields,
} from './frontMatter.ts'
import { groupSkillMessages, moreFieldsUse } from './messages.ts'

const fields = {
  name: 'bike-fitting',
  license: 'Internal',
  metadata: { team: 'shop', version: '2' },
  extra: { model: 'any' },
}
const saved: SkillFileSummary[] = [
  { ...summary('text-id', 'scripts/saddle.py'), kind: 'text', bytes: 1536 },
  { ...summary('link-id', 'references/sizes.md'), linkedPromptId: 'doc', linkedName: 'Sizes' },
]
function summary(id: string, path: string): SkillFileSummary {
  const link = { kind: 'link' as const, bytes: 0, linkedPromptId: null, linkedName: null }
  return { id, path, ...link, updatedAt: '' }
}

test('the fields of a Skill come back from the card as they were', () => {
  assert.deepEqual(stateToFields(fieldsToState(fields)), fields)
  assert.ok(sameSkillFields(stateToFields(fieldsToState(undefined)), undefined))
})

test('metadata in another order is a change, a row without a name is none', () => {
  const { version, team } = fields.metadata
  assert.ok(!sameSkillFields(fields, { ...fields, metadata: { version, team } }))

  const stored = { skill: fields }
  const draft = skillDraftOf(stored)
  const withRow = (key: string): SkillDraft => ({
    ...draft,
    frontMatter: {
      ...draft.frontMatter,
      metadata: [...draft.frontMatter.metadata, newMetadataRow(key, 'x')],
    },
  })
  assert.ok(!skillValuesDirty(withRow(' '), fields))
  assert.ok(skillValuesDirty(withRow('owner'), fields))
})

test('of two rows with one name the later is saved, in the place of the first', () => {
  const metadata = [
    newMetadataRow('team', 'a'),
    newMetadataRow('__proto__', 'b'),
    newMetadataRow(' team', 'c'),
    newMetadataRow('team', 'd'),
  ]
  const state = { ...fieldsToState(undefined), metadata }
  assert.deepEqual(Object.entries(stateToFields(state).metadata ?? {}), [
    ['team', 'd'],
    ['__proto__', 'b'],
  ])
  assert.deepEqual(duplicateMetadataKeys(metadata), ['team'])
})

test('"More fields" has something to show for a message alone, and to mend for a problem', () => {
  const state = fieldsToState(undefined)
  const license = { code: 'license-too-long', field: 'license' as const, message: '' }
  assert.deepEqual(moreFieldsUse(state, groupSkillMessages([], [])), {
    hasValue: false,
    hasProblem: false,
  })
  assert.deepEqual(moreFieldsUse(state, groupSkillMessages([license], [])), {
    hasValue: true,
    hasProblem: true,
  })
})

for (const [what, change, differs] of [
  ['nothing', (drafts) => drafts, false],
  ['their order', (drafts) => drafts.toReversed(), false],
  ['a path', ([first, ...rest]) => [{ ...first!, path: 'a.py' }, ...rest], true],
  ['a text', ([first, ...rest]) => [{ ...first!, replacedText: '' }, ...rest], true],
  ['the linked document', ([text, link]) => [text!, { ...link!, documentId: 'other' }], true],
  ['one for another', ([text]) => [text!, newTextFile('references/sizes.md', '')], true],
] satisfies [string, (drafts: SkillFileDraft[]) => SkillFileDraft[], boolean][]) {
  test(`changing ${what} of the files ${differs ? 'counts' : 'counts for nothing'}`, () => {
    assert.equal(filesDiffer(saved, change(draftsFromSummaries(saved))), differs)
  })
}

test('files that aren’t known are never sent', () => {
  const draft = { ...skillDraftOf({ skill: fields }), files: [newTextFile('a.md', 'a')] }
  assert.deepEqual(skillSaveParts(draft, fields), { sendFiles: false })
  assert.equal(skillSaveParts(withSavedFiles(draft, []), fields).sendFiles, false)
  const files = [newTextFile('a.md', 'a')]
  assert.equal(skillSaveParts({ ...newSkillDraft, files }, undefined).sendFiles, true)
})

test('what others save of the files meanwhile joins what is edited here', () => {
  const before = [
    ...['kept', 'renamed', 'removed', 'gone'].map((id) => summary(id, `${id}.md`)),
    { ...summary('lost', 'lost.md'), kind: 'text' as const },
  ]
  const opened = withSavedFiles(skillDraftOf({ skill: fields }), before)
  const [kept, renamed, , gone, lost] = opened.files
  const files = [
    kept!,
    { ...renamed!, path: 'mine.md' },
    gone!,
    { ...lost!, path: 'found.md' },
    newTextFile('new.md', 'mine'),
  ]
  const now = [
    summary('kept', 'moved.md'),
    summary('renamed', 'renamed.md'),
    summary('removed', 'removed.md'),
    summary('added', 'added.md'),
    summary('same', 'New.md'),
  ]
  const joined = withSavedFiles({ ...opened, files }, now).files
  assert.deepEqual(
    joined.map(({ id, path }) => [id, path]),
    [
      ['kept', 'moved.md'],
      ['added', 'added.md'],
      ['renamed', 'mine.md'],
      [null, 'new.md'],
    ],
  )
  assert.equal(joined[0]!.key, kept!.key) // its dialog may be open
})

test('a save sends every file, and none without its text', () => {
  const files = [...draftsFromSummaries(saved), newTextFile('new.md', 'new')]
  assert.deepEqual(filesToInput(files, new Map([['text-id', 'print(1)']])), [
    { id: 'text-id', path: 'scripts/saddle.py', text: 'print(1)' },
    { id: 'link-id', path: 'references/sizes.md', documentId: 'doc' },
    { path: 'new.md', text: 'new' },
  ])
  assert.throws(() => filesToInput(files, new Map()), /The text of ‘scripts\/saddle.py’ was not/)
})

test('a text that was changed is sent, also when its editor is opened again', () => {
  const [stored] = draftsFromSummaries(saved)
  const opened = withText(stored!, 'scripts/saddle.py', 'print(1)', 'print(1)')
  assert.equal(opened.replacedText, null)
  const written = withText(opened, 'scripts/saddle.py', 'print(2)', 'print(1)')
  assert.equal(
    withText(written, 'scripts/saddle.py', 'print(2)', 'print(2)').replacedText,
    'print(1)',
  )
})

test('a problem with two files stands at both, one with all stands below the list', () => {
  const files = [newTextFile('Refs/A.md', ''), newTextFile('refs/a.md', '')]
  const { byKey, general } = checkDraftFiles(files)
  const problem = ['‘refs/a.md’ is used more than once.']
  assert.deepEqual([...byKey.values()], [problem, problem])
  assert.deepEqual(general, [])

  const tooMany = Array.from({ length: 51 }, (_, index) => newTextFile(`${index}.md`, ''))
  assert.equal(checkDraftFiles(tooMany).byKey.size, 0)
  assert.equal(checkDraftFiles(tooMany).general.length, 1)
})

test('a row tells what a file is and what is amiss', () => {
  const link = newLinkedFile('references/returns.md', { id: 'doc', name: 'Returns' })
  const [gone, archived] = fileRows(
    [
      { ...link, linkedName: null, missing: true },
      { ...link, path: 'data.md', archived: true },
    ],
    'Read metadata.md first.',
  )
  assert.equal(gone?.detail, 'A document that is no longer in your library')
  assert.deepEqual(gone?.problems, [
    '‘references/returns.md’ points to a document that is no longer in your library.',
  ])
  assert.equal(gone?.linked, false)
  assert.deepEqual(archived?.notes, ['This document is archived. Its text is still used.'])
  assert.equal(archived?.linked, true)
})

test('a path is refused when another file has it, not when its own file does', () => {
  const files = [newTextFile('refs/a.md', '')]
  assert.equal(pathProblemMessage('Refs/A.md', files, null), '‘Refs/A.md’ is used more than once.')
  assert.equal(pathProblemMessage('Refs/A.md', files, files[0]!.key), null)
  assert.match(pathProblemMessage('skill.MD', files, null)!, /is made from the Skill itself/)
  assert.equal(pathProblemMessage('', files, null), null)
})

for (const [bytes, words] of [
  [1, '1 byte'],
  [1023, '1023 bytes'],
  [1024, '1.0 KB'],
  [1536, '1.5 KB'],
  [1_572_864, '1.5 MB'],
] as const) {
  test(`${bytes} bytes read ${words}`, () => assert.equal(formatBytes(bytes), words))
}

test('a removed block leaves a placeholder at each of its places, and one note', () => {
  const removed = { kind: 'missing' as const, id: 'a', name: 'House style' }
  const archived = { kind: 'block' as const, name: 'Tone', content: 'Calm', includeName: true }
  const { blocks, notes } = skillBuildBlocks([
    removed,
    { ...archived, archivedName: 'Tone' },
    { ...removed, id: 'b', name: '' },
    removed,
    { ...removed, id: 'c', name: null },
    { ...archived, archivedName: 'Tone' },
  ])
  assert.deepEqual(
    blocks.map(({ content }) => content),
    [
      '[Block removed: House style]',
      'Calm',
      '[Block removed]',
      '[Block removed: House style]',
      '[Block unavailable]',
      'Calm',
    ],
  )
  assert.equal(notes.length, 5)
})

test('a Skill whose variables can’t be filled is shown with their names', () => {
  const fill = () => {
    throw new FilledTextTooLongError()
  }
  const input = { itemName: '', fields, description: 'd', form: 'static' as const, fill }
  const build = buildFilledSkill({ ...input, instructions: 'Ask {{who}}.' })
  assert.match(build.text, /Ask \{\{who\}\}\./)
  assert.equal(build.problems.at(-1)?.code, 'text-too-long')
})

test('a Skill without a title is saved under its name', () => {
  const { frontMatter } = skillDraftOf({ skill: fields })
  assert.equal(skillSaveTitle(' Bike fitting ', frontMatter), 'Bike fitting')
  assert.equal(skillSaveTitle('  ', frontMatter), 'bike-fitting')
})
