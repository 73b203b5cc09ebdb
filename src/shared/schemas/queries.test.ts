/*
 * Checks request schemas for search, AI help, chats, recovery kits, libraries and computers
 * against one table. The last column has three meanings: "ok" says that the result equals the
 * input, an object says what the input becomes, and other text is the first problem with its path.
 * One loop at the end tells these apart, so a new case needs only a row.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { z } from 'zod'
import { AiActivityQuerySchema, AiAssistBodySchema } from './ai.ts'
import { ChatPatchSchema, ChatSendSchema } from './chats.ts'
import { KitSchema } from './kits.ts'
import { LibraryInputSchema, LibraryPatchSchema } from './libraries.ts'
import { SearchQuerySchema } from './search.ts'
import { RevokeDevicesSchema } from './sharing.ts'

/**
 * In capitals on purpose for the cases here: the grading below accepts it and returns it
 * unchanged, while the ids of computers are refused in capitals.
 */
const ID = 'A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11'

// The full search shows how texts are converted: one type becomes a list, "false" becomes the
// boolean, and an empty offset becomes 0, as `Number('')` does. February 30 has the right form but
// is no real day. Blanks are treated differently by field: a message must have more than blanks
// but keeps those around it, whereas a library name loses them. A document may have 100,000
// characters where a static prompt stops at 20,000.
for (const [what, schema, value, expected] of [
  ['a search for nothing', SearchQuerySchema, {}, {}],
  [
    'a search',
    SearchQuerySchema,
    { entityType: 'block', tags: ['a', 'b'], favorite: 'false', limit: '200', offset: '' },
    { entityType: ['block'], tags: ['a', 'b'], favorite: false, limit: 200, offset: 0 },
  ],
  [
    'a search with a digit for yes',
    SearchQuerySchema,
    { favorite: '1' },
    'favorite: Invalid input',
  ],
  [
    'a search for too many',
    SearchQuerySchema,
    { limit: '201' },
    'limit: Too big: expected number to be <=200',
  ],
  [
    'a search for an unknown type',
    SearchQuerySchema,
    { entityType: ['block', 'x'] },
    'entityType.1: Invalid option: expected one of "block"|"prompt"|"variable"',
  ],
  ['a time without seconds', AiActivityQuerySchema, { since: '2025-01-02T10:00+02:00' }, 'ok'],
  ['a time with a fraction', AiActivityQuerySchema, { since: '2025-01-02T10:00:01.5Z' }, 'ok'],
  [
    'a day that never was',
    AiActivityQuerySchema,
    { since: '2025-02-30T10:00Z' },
    'since: Invalid ISO datetime',
  ],
  ['a grading', AiAssistBodySchema, { target: 'grade', itemId: ID }, 'ok'],
  [
    'a grading of nothing',
    AiAssistBodySchema,
    { target: 'grade', itemId: null },
    'itemId: Required',
  ],
  ['a rewrite of nothing', AiAssistBodySchema, { target: 'block' }, 'text: Required'],
  [
    'a rewrite that names a kind',
    AiAssistBodySchema,
    { target: 'block', text: '', itemKind: 'block' },
    'itemKind: Only an evaluation names the kind of item',
  ],
  [
    'a long prompt',
    AiAssistBodySchema,
    { target: 'staticPrompt', text: 'x'.repeat(20_001) },
    'text: Too big: expected string to have <=20000 characters',
  ],
  [
    'a long document',
    AiAssistBodySchema,
    { target: 'markdownDoc', text: 'x'.repeat(100_000) },
    'ok',
  ],
  [
    'an instruction with a line break at its end',
    AiAssistBodySchema,
    { target: 'block', text: ' ', instruction: 'Shorten\n' },
    { target: 'block', text: ' ', instruction: 'Shorten' },
  ],
  [
    'an instruction of two lines',
    AiAssistBodySchema,
    { target: 'block', text: '', instruction: 'a\nb' },
    'instruction: must be a single line',
  ],
  ['an empty change of a chat', ChatPatchSchema, {}, '(body): Nothing to change'],
  ['a chat without its Skill', ChatPatchSchema, { skillId: null }, 'ok'],
  ['a blank message', ChatSendSchema, { content: ' \n' }, 'content: Required'],
  ['a message with blanks around it', ChatSendSchema, { content: ' x ' }, { content: ' x ' }],
  ['a library name', LibraryInputSchema, { name: ' Team ' }, { name: 'Team' }],
  ['no limit on changes', LibraryPatchSchema, { settings: { aiAppChangesPerHour: null } }, 'ok'],
  ['a recovery kit as an object', KitSchema, { file: { version: 1 }, code: 'x' }, 'ok'],
  [
    'a recovery kit without a text',
    KitSchema,
    { file: '', code: 'x' },
    'file: Too small: expected string to have >=1 characters',
  ],
  [
    'a computer id in capitals',
    RevokeDevicesSchema,
    { deviceIds: ['A'.repeat(32)] },
    'deviceIds.0: Invalid string: must match pattern /^[0-9a-f]{32}$/',
  ],
] as [string, z.ZodType, unknown, unknown][]) {
  test(`a request with ${what}`, () => {
    // On failure `data` is undefined and `error` is set; on success it is the other way round.
    const { data, error } = schema.safeParse(value)
    const issue = error?.issues[0]
    // An empty path is shown as "(body)". If a schema refuses what should pass, its message is
    // compared with "ok" or the expected object, so the failed test shows the reason.
    if (issue) assert.equal(`${issue.path.join('.') || '(body)'}: ${issue.message}`, expected)
    else assert.deepEqual(data, expected === 'ok' ? value : expected)
  })
}
