import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { Library, LibraryRole, LibrarySettings } from '../../shared/items.ts'
import { getDb } from './database.ts'
import {
  adoptTeamLibrary,
  applyLibraryRecord,
  createLibrary,
  getLibrary,
  isLibraryVisible,
  LibraryRuleError,
  listLibraries,
  setLibraryLocation,
  updateLibrary,
  visibleScope,
} from './libraries.ts'
import { runAsClient } from './requestContext.ts'
import { setIdentitySetup } from './syncHooks.ts'
import { openTestLibrary } from './testLibrary.ts'

const settings: LibrarySettings = {
  aiAppAccess: 'full',
  attachmentMaxBytes: 1000,
  aiAppChangesPerHour: null,
}

test('a new team library belongs to this computer, by the id that its keys gave it', (t) => {
  openTestLibrary(t)
  // The id changes while the keys are being made, so a creator that was read before that step
  // would be the old one and fail the check below.
  installIdentitySetup(t, () => getDb().exec("UPDATE this_device SET device_id = 'of the keys'"))
  const library = createLibrary({ name: `  ${'x'.repeat(130)}` })
  // The two leading spaces go first, then the 130 letters are cut to 120.
  assert.equal(library.name.length, 120)
  assert.deepEqual(
    [library.kind, library.role, library.createdBy, library.location, library.connected],
    ['team', 'owner', 'of the keys', null, true],
  )
  assert.deepEqual(
    listLibraries().map(({ name }) => name),
    ['Personal', library.name],
  )
})

test('without the keys that it needs, no library is made and no folder shared', (t) => {
  openTestLibrary(t)
  installIdentitySetup(t, () => {
    throw new Error('no keys')
  })
  assert.throws(() => createLibrary({ name: 'Team' }), /no keys/)
  // Still asks for keys, because the failed attempt before it recorded no identity.
  assert.throws(() => setLibraryLocation('local', '/shared'), /no keys/)
  // A single null covers both calls: no second library was added, and the personal one has no
  // folder.
  assert.deepEqual(
    listLibraries().map(({ location }) => location),
    [null],
  )
})

test('sharing the personal library keeps the creator id that its new keys gave it', (t) => {
  openTestLibrary(t)
  // Stands for keys that rewrite the creator during the call. Writing back a row that was read
  // earlier would undo it.
  installIdentitySetup(t, () => getDb().exec("UPDATE libraries SET created_by = 'of the keys'"))
  const { location, createdBy } = setLibraryLocation('local', '/shared')
  assert.deepEqual([location, createdBy], ['/shared', 'of the keys'])
})

/**
 * Each row holds the test's title, the role, the patch, and the expected status and message. The
 * first patch breaks two rules, and its message shows that the name is refused first.
 */
const refusals: [string, LibraryRole | 'personal', object, number, string][] = [
  [
    'the personal library’s name',
    'personal',
    { name: 'Mine', settings: { attachmentMaxBytes: 0 } },
    409,
    'Your personal library can’t be renamed.',
  ],
  [
    'a name by an editor',
    'editor',
    { name: 'Ours' },
    403,
    'Only a library owner can rename this library.',
  ],
  [
    'settings by an editor',
    'editor',
    { settings },
    403,
    'Only a library owner can change library settings.',
  ],
  ['a blank name', 'owner', { name: ' ' }, 409, 'Give the library a name.'],
  [
    'no room for attachments',
    'owner',
    { settings: { attachmentMaxBytes: 0.5 } },
    409,
    'The attachment limit must be at least 1 byte.',
  ],
  [
    'half a change an hour',
    'owner',
    { settings: { aiAppChangesPerHour: 0.5 } },
    409,
    'The AI app limit must be at least 1 change an hour.',
  ],
]
for (const [what, role, patch, status, message] of refusals) {
  test(`updateLibrary refuses ${what} and changes nothing`, (t) => {
    openTestLibrary(t)
    // Read before the attempt, so the comparison at the end covers the whole library and not only
    // the patched field.
    const library = role === 'personal' ? getLibrary('local')! : joinedLibrary(role)
    assert.throws(
      () => updateLibrary(library.id, patch),
      (error) =>
        error instanceof LibraryRuleError && error.status === status && error.message === message,
    )
    assert.deepEqual(getLibrary(library.id), library)
  })
}

test('updateLibrary keeps what the patch leaves out, and caps attachments at 25 MiB', (t) => {
  openTestLibrary(t)
  const library = joinedLibrary('owner')
  // 25 MiB is 25 × 1024 × 1024 = 26,214,400 bytes, so 30,000,000 is lowered to that, and 2.9
  // changes become 2. The access isn't in the patch and stays 'full'.
  const patch = { attachmentMaxBytes: 30_000_000, aiAppChangesPerHour: 2.9 }
  const changed = updateLibrary(library.id, { settings: patch })
  assert.deepEqual(
    [changed.name, changed.settings],
    ['Team', { aiAppAccess: 'full', attachmentMaxBytes: 26_214_400, aiAppChangesPerHour: 2 }],
  )
  const editors = joinedLibrary('editor', 'other')
  // An editor may send settings that change nothing; only a patch with content is refused.
  assert.equal(updateLibrary(editors.id, { settings: {} }).name, 'Team')
})

test('joining again changes the folder only; the signed record changes the rest', (t) => {
  openTestLibrary(t)
  joinedLibrary('editor')
  // The name from the invitation counts only until a record has arrived, so 'Team' and the role
  // outlast the second joining.
  const again = adoptTeamLibrary('team', 'Invitation', '/moved')
  assert.deepEqual([again.name, again.role, again.location], ['Team', 'editor', '/moved'])

  // For the personal library the record brings in settings alone: its name and role are left out.
  applyLibraryRecord('local', { name: 'Ours', role: 'reader', settings })
  const personal = getLibrary('local')!
  assert.deepEqual(
    [personal.name, personal.role, personal.settings],
    ['Personal', 'owner', settings],
  )
})

test('a library that is off for AI apps exists only for the person', async (t) => {
  openTestLibrary(t)
  joinedLibrary('owner')
  updateLibrary('team', { settings: { aiAppAccess: 'off' } })
  const look = async () => {
    // Without this pause each look would finish before the next client is set, and a client kept
    // in one shared variable would pass unnoticed.
    await new Promise(setImmediate) // both requests are under way at once
    return [visibleScope(), isLibraryVisible('team')]
  }
  const seen = await Promise.all([runAsClient('mcp', look), runAsClient('renderer', look)])
  assert.deepEqual(seen, [
    [['local'], false],
    [['local', 'team'], true],
  ])
})

/**
 * The library must be joined before the record is applied, which then replaces the invitation's
 * name and sets the role. The result is read back, so tests compare stored values.
 */
function joinedLibrary(role: LibraryRole, id = 'team'): Library {
  adoptTeamLibrary(id, 'Invitation', '/folder')
  applyLibraryRecord(id, { name: 'Team', role, settings, createdBy: 'someone' })
  return getLibrary(id)!
}

function installIdentitySetup(t: TestContext, create: () => void) {
  // With hasPerson true, create runs only as long as no identity is recorded.
  setIdentitySetup({ create, hasPerson: () => true })
  t.after(() => setIdentitySetup(null))
}
