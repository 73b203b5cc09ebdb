import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Library } from '../../../shared/items.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import type { SyncStatus } from '../../../shared/schemas/sharing.ts'
import { createChangeWatch, describeLibraries } from './librariesOverview.ts'

function entry(library: Partial<Library>, sync?: Partial<SyncStatus>, changes = 0) {
  return { library, sync: sync ?? null, changes, primaryOwnerName: null } as LibraryOverviewEntry
}

const entries = [
  entry({ id: 'local', name: 'Mine', kind: 'personal', role: 'owner' }),
  entry({ id: 'bikes', name: 'Harbour Bikes', kind: 'team', role: 'editor' }, { member: true }),
  entry({ id: 'read', name: 'To read', kind: 'team', role: 'reader' }, { member: true }),
  entry({ id: 'asked', name: 'Not in yet', kind: 'team', role: 'editor' }, { member: false }),
]

test('items may only move where this computer may write', () => {
  const { moveTargets } = describeLibraries(entries)
  assert.deepEqual(
    moveTargets.map(({ id }) => id),
    ['local', 'bikes'],
  )
})

test('whoever can’t write in a library is told why', () => {
  const asked = entry({ id: 'asked', role: 'reader' }, { waitingForApproval: true })
  const gone = entry({ id: 'gone', role: 'reader' }, { member: false })
  const { readOnlyReason, whyAllReadOnly } = describeLibraries([
    ...entries.slice(0, 2),
    { ...entries[2]!, primaryOwnerName: 'Ann' },
    asked,
    gone,
  ])
  assert.equal(readOnlyReason('bikes'), '')
  assert.match(readOnlyReason('read'), /Ask Ann for edit access/)
  assert.match(readOnlyReason('asked'), /as soon as this computer is approved/)
  assert.match(readOnlyReason('gone'), /no longer in this library/)
  assert.equal(whyAllReadOnly([{ libraryId: 'read' }, { libraryId: 'local' }]), '')
  assert.equal(whyAllReadOnly([{ libraryId: 'read' }]), readOnlyReason('read'))
})

test('a question names the team whose items it is about', () => {
  const { teamLibraryNameFor } = describeLibraries(entries)
  assert.equal(teamLibraryNameFor(['local']), null)
  assert.equal(teamLibraryNameFor(['bikes', 'local', 'bikes']), 'Harbour Bikes')
  assert.equal(teamLibraryNameFor(['bikes', 'read']), 'their team libraries')
})

test('a question about items of several libraries says how many each loses', () => {
  const { ownersOf } = describeLibraries(entries)
  const items = (...ids: string[]) => ids.map((libraryId) => ({ libraryId }))
  assert.deepEqual(ownersOf(items('local', 'local')), { team: null, shares: '' })
  assert.deepEqual(ownersOf(items('bikes', 'bikes')), { team: 'Harbour Bikes', shares: '' })
  const shares = '2 in Mine and 1 in Harbour Bikes'
  assert.deepEqual(ownersOf(items('bikes', 'local', 'local')), { team: null, shares })
})

test('a library that isn’t listed has a name all the same', () => {
  const { libraryName } = describeLibraries([])
  assert.equal(libraryName('local'), 'Personal')
  assert.equal(libraryName('gone'), 'Library')
})

test('the lists follow a library’s number, and libraries that come or go', async () => {
  let reloads = 0
  let isFailing = false
  const look = createChangeWatch(async () => {
    reloads += 1
    if (isFailing) throw new Error('no answer')
  })
  const reloadsAfter = async (...numbered: [string, number][]) => {
    reloads = 0
    await look(numbered.map(([id, changes]) => entry({ id }, undefined, changes))).catch(() => {})
    return reloads
  }
  assert.equal(await reloadsAfter(['local', 41], ['bikes', 0]), 0)
  assert.equal(await reloadsAfter(['bikes', 0], ['local', 41]), 0)
  assert.equal(await reloadsAfter(['local', 41]), 1)
  assert.equal(await reloadsAfter(['new', 0]), 1)
  isFailing = true
  assert.equal(await reloadsAfter(['new', 1]), 1)
  isFailing = false
  assert.equal(await reloadsAfter(['new', 1]), 1, 'what failed is tried again')
  assert.equal(await reloadsAfter(['new', 1]), 0)
})
