import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getDb } from '../../storage/database.ts'
import { readText } from '../../storage/encryption.ts'
import { exampleRows, openTestPc, orders, take } from './testPcs.ts'

type Kind = keyof typeof VALUES
/**
 * Made at that second. Last comes the folder in which the item lies, or the text of a Skill's file;
 * without it, the item is deleted. The Skill is "s".
 */
type Change = [kind: Kind, id: string, second: number, name?: string | null]

/** What several people did, and what there is in the end. */
const STORIES: [what: string, changes: Change[], end: Record<string, string | null>][] = [
  [
    'folders put into each other, of which one is deleted',
    [
      ['folder', 'a', 4, 'b'],
      ['folder', 'b', 2, 'c'],
      ['folder', 'c', 3, 'a'],
      ['folder', 'c', 5],
    ],
    { a: 'b', b: null },
  ],
  [
    'a folder that is deleted and, later, renamed by somebody else',
    [
      ['folder', 'a', 1, null],
      ['block', 'b', 1, 'a'],
      ['folder', 'a', 2],
      ['folder', 'a', 3, null],
    ],
    { a: null, b: 'a' },
  ],
  [
    'a block that is taken out of its folder',
    [
      ['folder', 'a', 2, null],
      ['block', 'b', 1, 'a'],
      ['block', 'b', 3, null],
    ],
    { a: null, b: null },
  ],
  [
    'a file that is deleted and, later, changed by somebody else',
    [
      ['prompt', 's', 1, null],
      ['skillFile', 'f', 1, 'first'],
      ['skillFile', 'f', 2],
      ['skillFile', 'f', 3, 'last'],
    ],
    { s: null, f: 'last' },
  ],
  [
    'a file that is changed and, later, deleted by somebody else',
    [
      ['prompt', 's', 1, null],
      ['skillFile', 'f', 1, 'first'],
      ['skillFile', 'f', 2, 'second'],
      ['skillFile', 'f', 3],
    ],
    { s: null },
  ],
]

const VALUES = {
  folder: 'parent_id',
  block: 'folder_id',
  prompt: 'folder_id',
  skillFile: 'content',
}

test('all comes to the same, in whatever order the changes arrive', async (t) => {
  await openTestPc(t)
  const rows = exampleRows()
  for (const [story, [what, changes, end]] of STORIES.entries()) {
    for (const [number, order] of orders(changes).entries()) {
      // Each order happens to things of its own.
      const own = (name: string | null) => name && `${story}-${number}-${name}`
      for (const [kind, id, second, name] of order) {
        const op = name === undefined ? 'delete' : 'upsert'
        const value = own(name ?? null)
        const ofSkill = kind === 'skillFile' && { prompt_id: own('s'), bytes: value?.length }
        const row = { ...rows.get(kind), [VALUES[kind]]: value, ...ofSkill }
        const payload = JSON.stringify({ kind, id: own(id), op, row })
        const ts = `2020-01-01T00:00:0${second}.000Z`
        take('team', [{ deviceId: 'd'.repeat(32), memberId: 'dan', ts, payload }])
      }
      const expected = Object.entries(end).map(([id, name]) => [own(id), own(name)] as const)
      const ids = new Set(changes.map(([, id]) => own(id)))
      const present = valuesHere().filter(([id]) => ids.has(id))
      assert.deepEqual(new Map(present), new Map(expected), `${what}: ${order.join('; ')}`)
    }
  }
})

function valuesHere(): [id: string, value: string | null][] {
  return getDb()
    .prepare(`
      SELECT id, parent_id AS value FROM folders UNION ALL SELECT id, folder_id FROM blocks
      UNION ALL SELECT id, folder_id FROM prompts UNION ALL SELECT id, content FROM prompt_files`)
    .all()
    .map(({ id, value }) => [String(id), value === null ? null : String(readText(String(value)))])
}
