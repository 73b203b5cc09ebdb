import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  deleteSelectedQuestion,
  emptyArchiveQuestion,
  purgeNotice,
  purgeQuestion,
} from './archiveTexts.ts'

const GOES = 'to Recently deleted, where'
const MINE = { team: null, shares: '' }
const UNDONE = 'This can’t be undone.'
const TEAM =
  'Items from a team library are removed from this computer only. Your teammates keep their own copies in Recently deleted until the 30 days are up. Only another owner, or you on another computer, can restore them.'

for (const [what, question, expected] of [
  ['one item', deleteSelectedQuestion(1, MINE), `It moves ${GOES} it can be restored for 30 days.`],
  [
    'some items',
    deleteSelectedQuestion(2, MINE),
    `They move ${GOES} they can be restored for 30 days.`,
  ],
  [
    'the archive with one item',
    emptyArchiveQuestion(1, 1, MINE),
    `The only item in the archive moves ${GOES} it can be restored for 30 days.`,
  ],
  [
    'the archive, of which five are out of sight',
    emptyArchiveQuestion(7, 5, MINE),
    `All 7 items in the archive move ${GOES} they can be restored for 30 days. That includes 5 that your search and filters are hiding.`,
  ],
  [
    'the archive of a team',
    emptyArchiveQuestion(2, 0, { team: 'Sales', shares: '' }),
    'All 2 items in the archive of Sales move to Recently deleted for everyone in Sales, where a library owner can restore them for 30 days.',
  ],
  [
    'items of several libraries',
    deleteSelectedQuestion(3, { team: null, shares: '2 in Personal and 1 in Sales' }),
    `They move ${GOES} they can be restored for 30 days. These are 2 in Personal and 1 in Sales: a team’s items go for everyone there, and only a library owner can restore them.`,
  ],
  [
    'forever: items of the personal library',
    purgeQuestion({ count: 2, hasTeamItems: false, hasSyncedItems: true }),
    `They will be deleted forever. ${UNDONE} Items from your personal library are deleted on your other computers, too.`,
  ],
  [
    'forever: all that the person may delete',
    purgeQuestion({
      count: 3,
      hasTeamItems: true,
      hasSyncedItems: false,
      everything: { hidden: 2, kept: 1 },
    }),
    `All 3 items in Recently deleted will be deleted forever. That includes 2 that your search is hiding. ${UNDONE} ${TEAM} 1 item that only a library owner can delete will stay.`,
  ],
] as const) {
  test(`the question before deleting ${what}`, () => assert.equal(question.text, expected))
}

test('after deleting forever, the person hears what stayed and why', () => {
  const skip = (reason: 'owner-only' | 'still-sharing') =>
    ({ entityType: 'block', id: reason, reason }) as const
  assert.deepEqual(purgeNotice({ purged: 1, skipped: [] }), {
    tone: 'ok',
    text: 'Deleted 1 item forever.',
  })
  assert.deepEqual(purgeNotice({ purged: 2, skipped: [skip('still-sharing')] }), {
    tone: 'error',
    text: 'Deleted 2 items forever. 1 item is still being shared with your team, so it wasn’t removed. Try again in a moment.',
  })
  assert.match(
    purgeNotice({ purged: 0, skipped: [skip('owner-only'), skip('owner-only')] }).text,
    /^Deleted 0 items forever\. Only a library owner can delete 2 items of these forever\.$/,
  )
})
