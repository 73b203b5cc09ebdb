import assert from 'node:assert/strict'
import { test } from 'node:test'
import { proveDocuments } from './documents.ts'
import { proveEditor } from './editor.ts'

test('the block editor writes random prompts as it has read them', () => proveEditor(300))

test('a letter typed into a real document and taken back changes nothing', () =>
  assert.equal(proveDocuments(30), 30))
