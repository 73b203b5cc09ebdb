import assert from 'node:assert/strict'
import { test } from 'node:test'
import { getRecentlyDeleted, purgeExpiredDeletions } from '../../library/recentlyDeleted.ts'
import { openTestFolder, TEAM } from './testFolder.ts'

const LONG_AGO = '2000-01-01T00:00:00.000Z'
const DAY_MS = 24 * 60 * 60 * 1000

function blockChange(deletedAt: string | null) {
  const texts = { type: 'Role', name: 'Reader', content: 'Precious', tags: '[]' }
  const places = { folder_id: null, archived_at: null, scoped_to_prompt_id: null }
  const looks = { author: null, icon: null, icon_image: null, include_name: 0, include_type: 0 }
  const times = { created_at: LONG_AGO, updated_at: LONG_AGO, deleted_at: deletedAt }
  const op = deletedAt === null ? 'upsert' : 'delete'
  const row = { ...texts, ...places, ...looks, ...times }
  return { kind: 'block', op, id: 'reader', row, via: 'app', aiAssist: null }
}

for (const [what, daysBefore, lastDay] of [
  // Half a day: a start in the very millisecond in which the library was joined wouldn't count.
  ['a deletion that arrives late can be taken back for 30 days from then', [0.5], 30],
  ['what was deleted long before this computer joined goes soon', [], 0],
] as const) {
  test(what, async (t) => {
    const { danPc, sync } = await openTestFolder(t)
    const startOn = (day: number) => purgeExpiredDeletions(new Date(Date.now() + day * DAY_MS))
    for (const day of daysBefore) startOn(day)
    for (const deletedAt of [null, LONG_AGO]) {
      danPc.add(blockChange(deletedAt))
      danPc.send()
      assert.deepEqual(await sync(), [])
    }
    startOn(lastDay)
    assert.equal(getRecentlyDeleted(TEAM).length, 1)
    // The second start after that removes it.
    startOn(lastDay + 1)
    startOn(lastDay + 1)
    assert.equal(getRecentlyDeleted(TEAM).length, 0)
  })
}
