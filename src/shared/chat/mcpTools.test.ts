import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fnv1a, mcpToolsFingerprint } from './mcpTools.ts'
import { LIBRARY_TOOLS } from './tools/table.ts'

// Agents' servers in use compute the same value: another hash, or another order, would call all of
// them outdated.
test('the fingerprint of the tools', () => {
  assert.equal(fnv1a('abc'), '1a47e90b')
  const names = [...LIBRARY_TOOLS.map(({ name }) => name), 'search_guides', 'get_skill_zip']
  assert.equal(mcpToolsFingerprint(), fnv1a(names.sort().join(',')))
})
