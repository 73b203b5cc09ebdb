/*
 * Two tests of how ids and keys come into use. The first asks for an identity in a transaction
 * that is undone and then in one that commits, and follows what comes of it: the person's keys,
 * the recovery kit and the signed member list in the database. The second fills a library while
 * the computer still has its first id, then makes device keys and searches the tables for that id.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createBlock, deleteBlock } from '../../library/blocks/blocks.ts'
import { createExpectedOutput } from '../../library/expectedOutputs.ts'
import { createFolder } from '../../library/folders.ts'
import { createNote } from '../../library/notes.ts'
import { createPrompt, deletePrompt } from '../../library/prompts/prompts.ts'
import { createVariable } from '../../library/variables/variables.ts'
import { getDb } from '../../storage/database.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { ensureIdentity, getIdentityStatus, updateProfile } from '../../storage/identity.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { identityPublic } from '../format/ids.ts'
import { newPersonKeys, personKeysText } from '../format/keys.ts'
import { makeRecoveryKit, openKit, RecoveryKitError } from '../format/kits.ts'
import { libraryContext, verifyLibraryFile } from '../format/libraryFile.ts'
import { decryptPrivate } from '../members/privatePart.ts'
import { wellFormed } from '../members/wellFormed.ts'
import { openTestSync } from '../testHost.ts'
import { ensureDeviceKeys } from './deviceKeys.ts'
import { assertKitIsThisPersons, installSyncIdentitySetup } from './identity.ts'
import { hasPendingKit, takePendingKit } from './pendingKit.ts'
import { loadPersonKeys, writePersonPublic } from './personKeys.ts'
import { loadChain, loadEpochKeys } from './records.ts'
import { getSyncRow } from './syncRow.ts'

test('the first need makes the person’s keys, their kit and the personal member list', async (t) => {
  await openTestSync(t)
  installSyncIdentitySetup()
  updateProfile({ displayName: 'Ana \ud83d' })

  const refused = () =>
    withTransaction(getDb(), () => {
      ensureIdentity('app-lock')
      throw new Error('undone')
    })
  assert.throws(refused, /undone/)
  // The kit is handed over by onCommit, so a transaction that is undone leaves none waiting.
  assert.deepEqual([hasPendingKit(), getIdentityStatus().exists], [false, false])
  // A rollback covers the database but not the key files. The next attempt has to take up these
  // same keys, which the comparison with the kit below proves.
  const made = personKeysText(loadPersonKeys()!)

  withTransaction(getDb(), () => ensureIdentity('backups'))
  const kit = takePendingKit()!
  assert.equal(takePendingKit(), null)
  assert.equal(kit.fileName, 'Brindlewick-recovery-kit-Ana.json')
  assert.deepEqual([openKit(kit), loadPersonKeys()!].map(personKeysText), [made, made])
  assert.doesNotThrow(() => assertKitIsThisPersons(kit))
  // The keys are written first: the program may end before the public file beside them follows.
  const former = newPersonKeys()
  writePersonPublic(identityPublic(former), 'Ana')
  // The public file now names the former person, but the stored keys are still those of the first
  // kit. The check has to follow the keys, so the former person's kit is refused and the first one
  // passes.
  assert.throws(() => assertKitIsThisPersons(makeRecoveryKit(former, 'Ana')), RecoveryKitError)
  assert.doesNotThrow(() => assertKitIsThisPersons(kit))
  const others = makeRecoveryKit(newPersonKeys(), 'Ben')
  assert.throws(
    () => assertKitIsThisPersons(others),
    new RecoveryKitError(
      'That kit isn’t for the keys on this computer. Choose the file you saved from this computer, or make a new kit.',
    ),
  )

  const row = getSyncRow('local')!
  // The library file bears the sync id, not the local id that the row is found by.
  const file = verifyLibraryFile(row.library_json!, row.sync_id)!
  const chain = loadChain('local')
  assert.equal(file.personal, true)
  assert.equal(chain.length, 1)
  // Null stands for the previous version, as the first of a chain has none.
  assert.deepEqual(wellFormed(null, chain[0], libraryContext(file)), { ok: true })
  // The device keys are bound before the list is built, so the approving device and the database
  // agree on the id.
  assert.equal(chain[0].approvingDevice, thisDeviceId(getDb()))
  assert.deepEqual(decryptPrivate(chain[0], loadEpochKeys('local').get(1)!), {
    libraryName: 'Personal',
    displayNames: { [row.member_id!]: 'Ana \ufffd' },
    settings: {
      aiAppAccess: 'full',
      attachmentMaxBytes: 25 * 1024 * 1024,
      aiRunsPerPersonPerHour: null,
      roleDefaults: { invite: 'editor' },
      aiAppChangesPerHour: null,
    },
  })
})

test('what was made before this computer had keys carries their id', async (t) => {
  await openTestSync(t)
  const db = getDb()
  const before = thisDeviceId(db)
  const skill = { name: 'a', saveMode: 'static', kind: 'skill' } as const
  const files = [{ path: 'a.md', text: '' }]
  const { id } = createPrompt({ ...skill, description: '', tags: [], files })
  createNote('prompt', id, { content: '' })
  createExpectedOutput('prompt', id, { content: '', aiTool: '', aiModel: '' })
  createFolder({ name: 'a', parentId: null })
  createVariable({ name: 'a', value: '' })
  // Deleting comes last so that deleted_by holds the old id too, beside updated_by.
  deletePrompt(id)
  deleteBlock(createBlock({ type: 'Role', name: 'a', content: '' }).id)

  ensureDeviceKeys(db)
  // The tables come from the schema and not from STAMP_COLUMNS: a stamp that is missing in that
  // list shows up here, provided that the rows made above carry it.
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const stamped = tables.filter(({ name }) =>
    JSON.stringify(db.prepare(`SELECT * FROM ${name}`).all()).includes(before),
  )
  assert.notEqual(thisDeviceId(db), before)
  assert.deepEqual(stamped, [])
})
