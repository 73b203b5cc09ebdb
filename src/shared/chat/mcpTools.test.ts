import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fnv1a, mcpToolsFingerprint } from './mcpTools.ts'

// Agents' servers in use compute the same value: a change of the hash, or a tool that
// went missing from the list, would call all of them outdated.
test('the fingerprint of the tools', () => {
  assert.equal(fnv1a('abc'), '1a47e90b')
  assert.equal(mcpToolsFingerprint(), '8fad0f3c')
})
