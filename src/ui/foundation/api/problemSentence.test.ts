/*
 * Checks, from one table of pairs, which sentence a person reads for the message of an `ApiError`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { problemSentence } from './problemSentence.ts'
import { ApiError } from './request.ts'

// `files.0` reads “Files” because a part that is only digits is skipped. “The disk is full” stays
// whole: its capital and spaces fit no field path.
for (const [told, read] of [
  ['skill.license: Up to 200 characters', 'License: Up to 200 characters'],
  ['skill.allowedTools: Too long', 'Allowed tools: Too long'],
  ['files.0: Files can be up to 1 MB', 'Files: Files can be up to 1 MB'],
  ['Note not found', 'This comment was deleted meanwhile.'],
  ['Parent folder not found: 0b1c', 'This folder was deleted meanwhile.'],
  ['The disk is full: make room.', 'The disk is full: make room.'],
  ['Request failed: 502', 'That didn’t work. Try again.'],
]) {
  test(`“${told}” reads “${read}”`, () => assert.equal(problemSentence(new ApiError(told)), read))
}
