import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import type { ImportSummary } from '../../shared/schemas/bundles.ts'
import { fillLibrary } from '../bundles/testBundles.ts'
import { createBlock, getBlocks } from '../library/blocks/blocks.ts'
import { getDb } from '../storage/database.ts'
import { attachmentsDir } from '../storage/files.ts'
import { createLibrary } from '../storage/libraries.ts'
import { openTestApi } from './testApi.ts'

const FILE = { 'Content-Type': 'application/octet-stream' }

test('an exported library comes back as a file and as JSON; a refusal says why', async (t) => {
  const { call } = await openTestApi(t)
  fillLibrary()
  const exported = await call<Record<string, unknown>>('renderer', 'GET /workspace/export')
  assert.match(String(exported.headers.get('content-disposition')), /"brindlewick-bundle\.json"/)
  const file = JSON.stringify(exported.body)
  const team = createLibrary({ name: 'Team' })

  const merged = await call<ImportSummary>(
    'renderer',
    'POST /workspace/import?mode=merge',
    file,
    FILE,
  )
  assert.deepEqual([merged.status, merged.body.blocks], [200, 3])
  const body = { bundle: exported.body, mode: 'replace', libraryId: team.id }
  assert.equal((await call('renderer', 'POST /workspace/import', body)).status, 200)
  assert.equal(getBlocks(team.id).length, 2)

  for (const [path, sent, message] of [
    ['?mode=both', file, 'Invalid import: choose replace or merge.'],
    ['?mode=merge', file.slice(0, -9), 'That file is not valid JSON.'],
    ['?mode=merge', '{}', 'That file is not a Brindlewick workspace bundle (v2).'],
    ['?mode=merge&libraryId=x', file, 'Library not found'],
  ] as const) {
    const refused = await call('renderer', `POST /workspace/import${path}`, sent, FILE)
    assert.equal(refused.message, message)
    assert.ok(refused.status < 500)
  }
  assert.equal(getBlocks().length, 4)
  assert.equal(readdirSync(attachmentsDir()).length, 3, 'no refused file leaves its attachments')
})

test('an export that fails halfway doesn’t look whole to its reader', async (t) => {
  const { call } = await openTestApi(t)
  const block = { type: 'Role', name: 'Long', content: 'a'.repeat(1_000_000) }
  createBlock(block, 'local')
  const { id } = createBlock({ ...block, content: '' }, 'local')
  getDb().prepare("UPDATE blocks SET content = 'enc:v1:broken' WHERE id = ?").run(id)
  // It ends as a broken connection, not as a text that is no JSON.
  await assert.rejects(call('renderer', 'GET /workspace/export'), { message: 'terminated' })
})
