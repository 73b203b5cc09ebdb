/*
 * Checks how the JSON form of a block list is read: what a good document yields, which message a
 * bad one gives, and which damage from copying is repaired. Most cases pass plain values through a
 * helper that wraps them in a valid document, so that only the entries vary; broken documents are
 * given as raw text. The messages are compared word for word, except where the wording comes from
 * the JSON parser.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import { parseBlocksCode } from './blocksCode.ts'

/**
 * The extra `other` member goes into each document built here, so these cases also show that an
 * unknown member is no error.
 */
function parse(...blocks: unknown[]) {
  return parseBlocksCode(JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks, other: 1 }))
}

test('a document gives references as written and new blocks in full', () => {
  const block = { name: ' N ', type: 'Role', content: '' }
  const reference = { id: ' a ', content: 'x', tags: ['t'], saveToBlocksLibrary: false }
  // Strict equality tells a missing member from an undefined one, so the bare reference must carry
  // nothing but its kind and id. A new block gets its defaults filled in instead. Spaces around
  // names and ids are kept.
  assert.deepEqual(
    parse({ id: 'b' }, { ...reference, variables: [] }, { ...block, includeName: true }),
    {
      ok: true,
      entries: [
        { kind: 'reference', id: 'b' },
        { kind: 'reference', id: ' a ', content: 'x', tags: ['t'], saveToLibrary: false },
        {
          kind: 'new',
          ...block,
          tags: [],
          saveToLibrary: false,
          includeName: true,
          includeType: false,
        },
      ],
    },
  )
  assert.deepEqual(parse(), { ok: true, entries: [] })
})

const block = { name: 'N', type: 'T', content: '' }
// Rows with two faults fix the order of the checks: `type` is told before `tags`, and the first
// entry's fault before the second's. A null `id` still makes the entry a reference, so the message
// is about the id and not about a new block.
for (const [entries, message] of [
  [[1], 'blocks[0] must be an object.'],
  [[block, { ...block, id: null }], 'blocks[1].id must be a non-empty string.'],
  [[{ id: ' ' }], 'blocks[0].id must be a non-empty string.'],
  [[{ id: 'a', tags: 1, type: null }], 'blocks[0].type must be a string.'],
  [[{ id: 'a', includeType: 0 }, 1], 'blocks[0].includeType must be a boolean.'],
  [
    [{ ...block, name: ' ', tags: 1 }],
    `blocks[0] is missing a non-empty "name" (required when there's no "id").`,
  ],
  [[{ name: 'N' }], `blocks[0] is missing a non-empty "type" (required when there's no "id").`],
  [[{ name: 'N', type: 'T' }], `blocks[0] is missing "content" (required when there's no "id").`],
  [[{ ...block, tags: ['a', 1] }], 'blocks[0].tags must be an array of strings.'],
  [[{ ...block, saveToBlocksLibrary: 'true' }], 'blocks[0].saveToBlocksLibrary must be a boolean.'],
] as const) {
  test(`parseBlocksCode: ${message}`, () => {
    assert.deepEqual(parse(...entries), { ok: false, message })
  })
}

for (const [text, message] of [
  ['{', /^Invalid JSON: ./],
  ['null', /^Expected a JSON object with "brindlewickFormat" and "blocks"\.$/],
  ['[]', /^Expected a JSON object with/],
  ['{"brindlewickFormat":"blocks/v2"}', /^Expected "brindlewickFormat": "blocks\/v1"\.$/],
  ['{"brindlewickFormat":"blocks/v1","blocks":{}}', /^"blocks" must be an array\.$/],
] as const) {
  test(`parseBlocksCode refuses ${text}`, () => {
    const result = parseBlocksCode(text)
    // Besides checking, this narrows the union, without which `message` could not be read on the
    // next line.
    assert.ok(!result.ok)
    assert.match(result.message, message)
  })
}

test('code that came by mail, or from an AI, is the same', () => {
  const blocks = [{ name: 'N', type: 'T', content: 'if a:\n    b()' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }, null, 2)
  // Turns each space that another space follows into a hard one, so four become three hard and one
  // plain. Hard spaces between JSON tokens make the first parse fail, which sets off the repair;
  // it also restores those inside `content`.
  const mailed = code.replace(/ (?= )/g, '\u00a0')
  for (const sent of [mailed, `\`\`\`json\n${code}\n\`\`\`\n`]) {
    assert.deepEqual(parseBlocksCode(sent), parse(...blocks))
  }
})
