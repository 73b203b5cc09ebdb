import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { LibraryOverviewEntry } from '../../../../shared/schemas/libraries.ts'
import { libraryDetail } from './libraryDetail.ts'

const entry = (library: object, sync: object | null, primaryOwnerName: string | null = null) =>
  ({ library, sync, primaryOwnerName }) as unknown as LibraryOverviewEntry

test('a library’s line says how it syncs and who runs it', () => {
  const team = { kind: 'team', role: 'editor', location: '/x' }
  const personal = { kind: 'personal', role: 'owner', location: '/x' }
  const synced = { state: 'synced', primary: false }
  const waiting = { ...synced, waitingForApproval: true, pc: 'A1 - Desk', approvalCode: 'A1 B2' }
  for (const [given, text] of [
    [entry({ ...personal, location: null }, null), 'Only on this computer'],
    [entry(personal, synced), 'Syncs to your other computers · Up to date'],
    [
      entry({ ...team, role: 'owner', location: null }, null),
      'Only on this computer · you’re the primary owner',
    ],
    [entry(team, { ...synced, primary: true }), 'Up to date · you’re the primary owner'],
    [entry(team, synced, 'Mara'), 'Up to date · primary owner: Mara'],
    [entry(team, synced), 'Up to date · you’re an editor'],
    [entry(team, { ...synced, member: false }), 'Not syncing · this computer isn’t in it'],
    [entry(team, waiting), 'Waiting for approval · this computer is A1 - Desk, approval code'],
  ] as const) {
    assert.equal(libraryDetail(given).text, text)
  }
  // Also the person's own second computer shows the code that is compared.
  assert.equal(libraryDetail(entry(personal, waiting)).code, 'A1 B2')
})
