/*
 * Runs the proof and demands over 150 texts, so that a nearly empty sample can't pass.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { proveWrittenTexts } from './writtenTexts.ts'

test('what people and AIs write comes out as it was written', () =>
  assert.ok(proveWrittenTexts(200) > 150))
