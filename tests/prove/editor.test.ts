import assert from 'node:assert/strict'
import { test } from 'node:test'
import { proveDocuments } from './documents.ts'
import { proveEditor } from './editor.ts'

test('the block editor writes random prompts as it has read them', () => proveEditor(300))

test('real documents are edited, copied and drawn without losing a letter', () =>
  assert.equal(proveDocuments(30), 30))
