/*
 * Checks the sentences and notices of sync as a reader would see them. The messages are called
 * directly with made-up facts, and only the part that changes with a count or a kind of library is
 * compared where the rest doesn't matter. Notices are looked up by their code, and a request to
 * join also by its detail and the personal flag.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Library } from '../../../shared/items.ts'
import { issueNotice, needsAttention } from './issues.ts'
import { SYNC_MESSAGES } from './messages.ts'

test('only the copy of a team library is told to be read-only', () => {
  // Cuts off everything up to the library's name and its full stop, so that only the sentence
  // about the copy is compared.
  const copy = (kind: Library['kind']) =>
    SYNC_MESSAGES.revoked({ name: 'L', kind }).replace(/^.*L\. /, '')
  assert.equal(copy('team'), 'Your copy stays on this computer, read-only.')
  assert.equal(copy('personal'), 'Your copy stays on this computer.')
})

test('messages count what they tell of', () => {
  const { tooLarge, olderPcs, gapOverdue } = SYNC_MESSAGES
  assert.match(tooLarge({ n: 1, library: 'L' }), /^1 change you made in L is too large/)
  assert.match(tooLarge({ n: 2, library: 'L' }), /^2 changes you made in L are too large/)
  assert.match(olderPcs({ pcs: 'A and B', several: true }), /^A and B are on .* Until they update/)
  assert.equal(
    gapOverdue({ pc: 'A', since: '2031-01-09T10:11:12.000Z' }),
    'Changes from A since 2031-01-09 10:11 UTC haven’t arrived.',
  )
})

test('a notice knows what it is about, and one of a newer version still shows', () => {
  const title = (code: string, detail: string | null, personal = false) =>
    issueNotice(code, { detail, personal, libraryName: 'Team' })?.title
  assert.equal(title('join-request', 'waiting-for-voucher', true), 'Is this your computer?')
  assert.equal(
    title('join-request', 'waiting-for-voucher'),
    'A computer is waiting to be confirmed',
  )
  assert.equal(title('join-request', 'invalid'), 'A request to join didn’t check out')
  assert.equal(title('newer-app', null), 'A newer Brindlewick is in use in Team')
  // A gap without a detail gives no notice at all, unlike an unknown code, which still gets a
  // general one.
  assert.equal(title('gap', null), undefined)
  // Every plain object inherits "constructor", so a bare lookup by code would find something there
  // instead of falling back.
  for (const code of ['something-new', 'constructor']) {
    assert.deepEqual([title(code, null), needsAttention(code)], ['Library notice', false])
  }
})
