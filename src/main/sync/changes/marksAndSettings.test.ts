import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock, getBlock, updateBlock } from '../../library/blocks/blocks.ts'
import { withBlockLibraryFields } from '../../library/libraryFields.ts'
import { moveBlock } from '../../library/moves.ts'
import { getDb } from '../../storage/database.ts'
import { getSettings, updateSettings } from '../../storage/settings.ts'
import { resendEverything } from './items/outbox.ts'
import { seedMirror, seedPreferences } from './sending/seeds.ts'
import {
  byDan,
  inHours,
  type Line,
  openTestPc,
  take,
  takeLine,
  write,
  writeLines,
} from './testPcs.ts'

test('stars changed and changed back here are sent when others have other ones', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: '', rating: 3 }, 'team')
  write('team', inHours(-2))
  const [stars] = write('team', inHours(-2))
  for (const rating of [5, 3]) updateBlock(id, { rating }, 'team')
  const elsewhere = { ...byDan(stars, inHours(-1), { value: 1 }), memberId: 'ana' }
  assert.deepEqual(take('team', [elsewhere]), ['outranked'])
  assert.deepEqual(
    write('team').map(({ payload }) => JSON.parse(payload).row.value),
    [3],
  )
})

test('stars and hearts are everyone’s own', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: '', rating: 3 }, 'team')
  const [block] = write('team', inHours(-2))
  const [stars] = write('team', inHours(-2))
  const heart = { ...stars, payload: stars.payload.replace('"rating"', '"favorite"') }
  const present = () => {
    const others = getDb().prepare('SELECT rating FROM item_ratings').all()
    const { rating, favorite } = getBlock(id, 'team')!
    return [rating, favorite, others.map((row) => row.rating)]
  }
  updateBlock(id, { rating: 4 }, 'team')
  const dans = [byDan(stars, inHours(-1), { value: 1 }), byDan(heart, inHours(1), { value: true })]
  assert.deepEqual(take('team', dans), ['applied', 'skipped'])
  assert.deepEqual(present(), [4, false, [1]])
  const [mine] = write('team')

  // Dan takes his stars back before the block arrives.
  await openTestPc(t)
  take('team', [...dans, mine, byDan(stars, inHours(0), { value: null }), block])
  assert.deepEqual(present(), [4, false, []])
})

test('everybody sees the same stars on an item that goes to another team', async (t) => {
  const teams = ['blue', 'team']
  const people = new Map([['ana', await openTestPc(t, teams)]])
  const { id } = createBlock({ type: 'Role', name: 'b', content: '', rating: 5 }, 'blue')
  for (const name of ['dan', 'eva']) people.set(name, await openTestPc(t, teams))
  people.set('fred', await openTestPc(t, ['team']))
  /** Each has another id in each team. */
  const tell = (from: string, libraryId: string) => {
    people.get(from)!()
    const lines = writeLines(libraryId, `${from} in ${libraryId}`)
    for (const [name, turn] of people) {
      turn()
      if (name === from || (name === 'fred' && libraryId === 'blue')) continue
      for (const line of lines) takeLine(libraryId, line, `${name} in ${libraryId}`)
    }
  }
  const rate = (name: string, rating: number, libraryId: string) => {
    people.get(name)!()
    updateBlock(id, { rating }, libraryId)
    tell(name, libraryId)
  }
  const seen = () =>
    Array.from(people.values(), (turn) => {
      turn()
      return withBlockLibraryFields([getBlock(id, 'team')!])[0].teamRating
    })
  tell('ana', 'blue')
  tell('ana', 'blue')
  rate('dan', 1, 'blue')
  people.get('ana')!()
  moveBlock(id, 'team')
  for (const name of ['ana', 'ana', 'dan', 'eva']) for (const team of teams) tell(name, team)
  assert.deepEqual(seen(), Array(4).fill({ average: 3, count: 2 }))
  rate('dan', 2, 'team')
  assert.deepEqual(seen(), Array(4).fill({ average: 3.5, count: 2 }))
})

test('a setting that nobody has chosen lately overrides no choice, nor one that is older here', async (t) => {
  await openTestPc(t)
  updateSettings({ theme: 'dark' })
  const [chosen] = write('local')
  const setting = (value: string, hours: number, approvedIn: number, seed: object): Line => {
    const payload = JSON.stringify({ ...JSON.parse(chosen.payload), row: { value, ...seed } })
    return { ...chosen, approvedIn, ts: inHours(hours), payload }
  }
  const isSeed = { seed: true }
  const cases: [what: string, winner: Line, loser: Line][] = [
    ['a choice', setting('dark', -2, 9, {}), setting('light', 0, 1, isSeed)],
    ['the later choice', setting('dark', 0, 9, {}), setting('light', -1, 1, {})],
    [
      'the computer that approves',
      setting('dark', -2, 9, { ...isSeed, approving: true }),
      setting('light', 0, 1, isSeed),
    ],
    [
      'the computer that came first',
      setting('dark', -2, 2, isSeed),
      setting('light', 0, 3, isSeed),
    ],
    ['the later of two alike', setting('dark', 0, 1, isSeed), setting('light', -1, 1, isSeed)],
  ]
  for (const [what, winner, loser] of cases) {
    for (const order of [
      [winner, loser],
      [loser, winner],
    ]) {
      await openTestPc(t)
      take('local', order)
      assert.equal(getSettings().theme, 'dark', what)
    }
  }
})

test('what a computer had before it synced is sent once, and ranks below any choice', async (t) => {
  await openTestPc(t)
  getDb().exec("UPDATE libraries SET location = NULL WHERE id = 'local'")
  const { id } = createBlock({ type: 'Role', name: 'b', content: '', favorite: true })
  const others = 'o'.repeat(32)
  getDb().prepare('UPDATE block_versions SET author_id = ?').run(others)
  updateBlock(id, { content: 'mine' })
  const seed = (joining: boolean, syncId = 'S') => {
    const isNew = seedPreferences(getDb(), syncId, joining)
    const changes = write('local').map(({ payload }) => JSON.parse(payload))
    return [isNew, changes.length, changes.every(({ row }) => row.seed)]
  }
  assert.deepEqual(seed(false), [true, 25, true])
  assert.deepEqual(seed(false), [false, 0, true])
  assert.deepEqual(seed(true, 'T'), [false, 0, true], 'who joins others takes theirs')

  seedMirror(getDb(), 'local', [others])
  const sent = write('local').map(({ payload }) => JSON.parse(payload))
  assert.deepEqual(
    sent.map(({ kind, row }) => [kind, row.seed ?? row.content]),
    [
      ['favorite', true],
      ['version', 'mine'],
    ],
  )
})

test('a folder that may have lost them gets the settings again', async (t) => {
  await openTestPc(t)
  updateSettings({ theme: 'dark' })
  write('local', inHours(-1))
  resendEverything(getDb(), 'local')
  assert.deepEqual(
    write('local').map(({ payload }) => JSON.parse(payload).row),
    [{ value: 'dark' }],
  )
})

test('a setting is taken as a save here would take it', async (t) => {
  await openTestPc(t)
  const extraModels = { ...getSettings().ai.extraModels, openai: ['mine'] }
  const noticeAcknowledged = { chosen: ['openai' as const], insteadOfLocal: [] }
  updateSettings({ ai: { ...getSettings().ai, extraModels, noticeAcknowledged } })
  const [ai] = write('local')
  const { row } = JSON.parse(ai.payload)
  assert.ok(!('noticeAcknowledged' in row.value))
  assert.deepEqual(row.value.models, {}, 'another version has its own defaults')
  delete row.value.extraModels // as an older version sends it
  const theme = { ...ai, payload: ai.payload.replace('"id":"ai"', '"id":"theme"') }
  const later = [byDan(ai, inHours(1), row), byDan(theme, inHours(1), { value: 'no theme' })]
  const before = getSettings()
  const results = take(
    'local',
    later.map((line) => ({ ...line, memberId: 'ana' })),
  )
  assert.deepEqual(results, ['applied', 'skipped'])
  assert.deepEqual(getSettings(), before)
})
