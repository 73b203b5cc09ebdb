/*
 * Pins what a person is told when a body for a prompt, block, Skill, variable or expected output
 * is refused. Most cases are rows of two tables, each row becoming one test, and `firstProblem`
 * reduces the outcome to a single text. Since only the first issue is compared, the tests fix the
 * order in which rules are checked as well as the wording and the field.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { z } from 'zod'
import { BlockPatchSchema, CopyInputSchema } from './blocks.ts'
import { ExpectedOutputInputSchema } from './expectedOutputs.ts'
import {
  KIND_ONLY_ON_PROMPT_MESSAGE,
  MARKDOWN_FILES_MESSAGE,
  PROMPT_IDS_ONLY_ON_SET_MESSAGE,
  PROMPT_SET_SHAPE_MESSAGE,
  PROMPT_STEPS_ONE_WAY_MESSAGE,
  PromptInputSchema,
  PromptPatchSchema,
} from './prompts.ts'
import { SkillFieldsSchema, SkillFilesSchema } from './skills.ts'
import { VariableInputSchema } from './variables.ts'

/** The first problem as the person is told it, or "ok". */
function firstProblem(schema: z.ZodType, value: unknown): string {
  // `safeParse` returns its error instead of throwing, and there is none when the value passes.
  const issue = schema.safeParse(value).error?.issues[0]
  // List positions are part of the path, as in "0.path". A problem of the whole value has an empty
  // path, so its text starts with ": ".
  return issue ? `${issue.path.join('.')}: ${issue.message}` : 'ok'
}

/**
 * Holds just the required fields. Without a `format` it is treated as a standard prompt; the two
 * below differ from it by their format.
 */
const PROMPT = { name: 'P', description: '', tags: [], saveMode: 'dynamic' }
const set = { ...PROMPT, format: 'set', promptIds: ['a'] }
const document = { ...PROMPT, format: 'markdown' }

// The kind on a set breaks two rules, as its empty file list is refused as well. The expected text
// is the one about the kind because that rule is checked first.
for (const [what, body, expected] of [
  ['a Skill', { ...PROMPT, kind: 'skill' }, 'ok'],
  ['a kind on a set', { ...set, kind: 'skill', files: [] }, `kind: ${KIND_ONLY_ON_PROMPT_MESSAGE}`],
  ['a document without a Skill', { ...document, skill: null }, 'ok'],
  [
    'an empty file list on a document',
    { ...document, files: [] },
    `files: ${MARKDOWN_FILES_MESSAGE}`,
  ],
  [
    'steps on a prompt',
    { ...PROMPT, promptSteps: [] },
    `promptIds: ${PROMPT_IDS_ONLY_ON_SET_MESSAGE}`,
  ],
  [
    'steps given twice',
    { ...set, promptSteps: [] },
    `promptSteps: ${PROMPT_STEPS_ONE_WAY_MESSAGE}`,
  ],
  ['a set without blocks', { ...set, blockRefs: [] }, 'ok'],
  ['an empty file list on a set', { ...set, files: [] }, `format: ${PROMPT_SET_SHAPE_MESSAGE}`],
  ['a static set', { ...set, saveMode: 'static' }, `format: ${PROMPT_SET_SHAPE_MESSAGE}`],
  [
    '51 steps',
    { ...set, promptIds: Array(51).fill('a') },
    'promptIds: A prompt set holds up to 50 steps.',
  ],
] as const) {
  test(`a new prompt with ${what}`, () => {
    assert.equal(firstProblem(PromptInputSchema, body), expected)
  })
}

/**
 * Makes entries with distinct names: `metadata(2)` is `{ m0: '', m1: '' }`. Equal names would
 * collapse into one and never reach the limit.
 */
const metadata = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`m${index}`, '']))
/**
 * Written out instead of imported, so a change of the wording or the limits has to be made here
 * too.
 */
const FILE_LIMITS = 'Files can be up to 1 MB each, 50 files and 10 MB in all.'

// Each row brings its own schema. Steps sent both ways pass in a patch, since the rules between
// fields belong to `PromptInputSchema` alone. The 20,000 emoji are 40,000 code units and still
// pass, because characters are counted; 20,001 letters don't. The text of 1,048,577 letters is one
// byte over 1 MB.
for (const [what, schema, value, expected] of [
  ['steps both ways', PromptPatchSchema, { promptIds: [], promptSteps: [] }, 'ok'],
  ['a format', PromptPatchSchema, { format: 'set' }, ': Unrecognized key: "format"'],
  [
    'a rating of 2.5',
    BlockPatchSchema,
    { rating: 2.5 },
    'rating: Invalid input: expected int, received number',
  ],
  ['no rating', BlockPatchSchema, { rating: null }, 'ok'],
  [
    'a copy without a folder',
    CopyInputSchema,
    {},
    'folderId: Invalid input: expected string, received undefined',
  ],
  ['a long name in emoji', SkillFieldsSchema, { name: '😀'.repeat(20_000) }, 'ok'],
  [
    'a longer name',
    SkillFieldsSchema,
    { name: 'a'.repeat(20_001) },
    'name: Up to 20000 characters',
  ],
  [
    '21 metadata',
    SkillFieldsSchema,
    { name: '', metadata: metadata(21) },
    'metadata: Up to 20 metadata entries',
  ],
  [
    'a long metadata value',
    SkillFieldsSchema,
    { name: '', metadata: { a: 'x'.repeat(1025) } },
    'metadata.a: Up to 1024 characters',
  ],
  [
    'extra fields without an end',
    SkillFieldsSchema,
    { name: '', extra: { a: 'x'.repeat(20_000) } },
    'extra: The other fields are too long, or not plain values',
  ],
  [
    'a path of 801',
    SkillFilesSchema,
    [{ path: 'a'.repeat(801), text: '' }],
    '0.path: A file path can be up to 200 characters.',
  ],
  [
    'a text over 1 MB',
    SkillFilesSchema,
    [{ path: 'a', text: 'x'.repeat(1_048_577) }],
    `0.text: ${FILE_LIMITS}`,
  ],
  [
    'a file that is both',
    SkillFilesSchema,
    [{ path: 'a', text: '', documentId: 'b' }],
    '0: Invalid input',
  ],
  ['51 files', SkillFilesSchema, Array(51).fill({ path: 'a', text: '' }), `: ${FILE_LIMITS}`],
  [
    'a brace in its name',
    VariableInputSchema,
    { name: 'a}', value: '' },
    'name: name must not be empty or contain { or }',
  ],
] as [string, z.ZodType, unknown, string][]) {
  test(`an item with ${what}`, () => assert.equal(firstProblem(schema, value), expected))
}

test('an expected output has a text or an attachment', () => {
  // The content is a single blank, which counts as no text. The same blank passes below once there
  // is an attachment.
  const output = { content: ' ', aiTool: 'x', aiModel: 'y', attachment: null }
  const problem = 'content: content or an attachment is required'
  assert.equal(firstProblem(ExpectedOutputInputSchema, output), problem)
  const attachment = { filename: 'a', mimeType: 'b', dataBase64: 'c' }
  assert.equal(firstProblem(ExpectedOutputInputSchema, { ...output, attachment }), 'ok')
})

test('metadata may have any name, also those that objects have themselves', () => {
  // Parsed from JSON because that makes "__proto__" a member of its own. In an object literal the
  // same key would set the prototype.
  const fields = JSON.parse('{"name":"a","metadata":{"z":"1","__proto__":"2","constructor":"3"}}')
  // Comparing the JSON texts shows that no name is lost and that their order is kept.
  assert.equal(JSON.stringify(SkillFieldsSchema.parse(fields)), JSON.stringify(fields))
  // One character over the limit, to show that the value under this name is checked like the
  // others and that the problem names it.
  fields.metadata = JSON.parse(`{"__proto__":"${'x'.repeat(1025)}"}`)
  assert.equal(firstProblem(SkillFieldsSchema, fields), 'metadata.__proto__: Up to 1024 characters')
})
