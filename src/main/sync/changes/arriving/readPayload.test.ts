import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { initSodium } from '../../format/crypto.ts'
import { attachmentBytes, readPayload } from './readPayload.ts'

before(initSodium)

const TS = '2031-01-09T10:11:12.000Z'
const times = { created_at: TS, updated_at: TS }
const block = {
  ...{
    type: 'Role',
    name: 'a',
    content: 'b',
    author: null,
    icon: null,
    icon_image: null,
    ...times,
  },
  ...{ folder_id: null, include_name: 0, include_type: 0, tags: '[]', archived_at: null },
  ...{ scoped_to_prompt_id: null, deleted_at: null },
}
const prompt = {
  ...{ name: 'a', description: '', prompt_type: 'Note', tags: '[]', save_mode: 'static', ...times },
  ...{ static_text: '', block_ids: null, folder_id: null, archived_at: null },
  ...{ max_char_count: null, deleted_at: null },
}
const file = {
  ...{ prompt_id: 's', path: 'a.md', kind: 'text', content: 'é', linked_prompt_id: null, bytes: 2 },
  ...times,
}
const change = (kind: string, row: object, more = {}) => ({
  kind,
  op: 'upsert',
  id: 'x',
  row,
  ...more,
})

test('what a line holds is taken whole or refused', () => {
  const cases: [what: string, isTaken: boolean, payload: unknown][] = [
    ['a block', true, change('block', block)],
    ['an id that means something in objects', true, change('block', block, { id: '__proto__' })],
    ['a path for an id', false, change('block', block, { id: 'a/b' })],
    ['half a character', false, change('block', { ...block, name: '\ud83d' })],
    ['who made it, said by itself', false, change('block', { ...block, author_id: 'me' })],
    [
      'who made it, deep in a value',
      false,
      change('preference', { value: [{ a: [{ deviceId: 'me' }] }] }),
    ],
    ['a live item with a time of deletion', false, change('block', { ...block, deleted_at: TS })],
    [
      'a number that the database can’t give back',
      false,
      change('block', { ...block, include_name: 2 ** 60 }),
    ],
    [
      'a deletion at no time',
      false,
      change('block', { ...block, deleted_at: 'x' }, { op: 'delete' }),
    ],
    ['a deletion without its row', true, change('block', {}, { op: 'delete' })],
    ['a note brought back', false, change('note', {}, { op: 'restore' })],
    ['a prompt of before there were formats', true, change('prompt', prompt)],
    ['bare ids of blocks', true, change('prompt', { ...prompt, block_ids: '["a"]' })],
    ['a reference that is no id', false, change('prompt', { ...prompt, block_ids: '["a/b"]' })],
    ['a set that is static', false, change('prompt', { ...prompt, format: 'set' })],
    ['a file of a Skill', true, change('skillFile', file)],
    ['a file outside its Skill', false, change('skillFile', { ...file, path: '../a.md' })],
    ['a file of another size', false, change('skillFile', { ...file, bytes: 1 })],
    ['no stars', true, change('rating', { value: null })],
    ['two and a half stars', false, change('rating', { value: 2.5 })],
    ['a kind that nobody knows', false, change('constructor', {})],
  ]
  for (const [what, isTaken, payload] of cases) {
    assert.equal(readPayload(JSON.parse(JSON.stringify(payload)), TS) !== null, isTaken, what)
  }
  for (const ts of ['2031-01-09', '9999-12-31T23:59:59.999Z', '+275760-09-13T00:00:00.000Z']) {
    assert.equal(readPayload(change('block', block), ts), null, ts)
  }
})

test('a file as large as a library allows isn’t counted as larger', () => {
  for (const size of [1, 2, 3]) {
    const dataBase64 = Buffer.alloc(size).toString('base64')
    const attachments = [{ ref: 'attachment', filename: 'a', mimeType: 'b', dataBase64 }]
    const output = { kind: 'expectedOutput', op: 'upsert', id: 'x', row: {}, attachments } as const
    assert.equal(attachmentBytes({ ...output, via: 'app', aiAssist: null }), size)
  }
})
