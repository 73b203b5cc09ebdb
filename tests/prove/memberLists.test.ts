/*
 * A short run of the member list proof: seeds 1 to 20.
 */
import { test } from 'node:test'
import { proveMemberLists } from './memberLists.ts'

test('computers that change a member list at once end with the same one', () =>
  proveMemberLists(20))
