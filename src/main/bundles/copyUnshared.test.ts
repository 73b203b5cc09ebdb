import assert from 'node:assert/strict'
import { renameSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { createBlock, getBlocks, updateBlock } from '../library/blocks/blocks.ts'
import { createNote } from '../library/notes.ts'
import { createPrompt, getPromptFilesWithText, getPrompts } from '../library/prompts/prompts.ts'
import { saveSkill } from '../library/prompts/skills.ts'
import { createVariable, getVariables } from '../library/variables/variables.ts'
import { getLibrary } from '../storage/libraries.ts'
import { deletedLibraryNotifications } from '../sync/answers/notifications.ts'
import { takeOffThisPc } from '../sync/flows/leave.ts'
import { SharedFolder } from '../sync/folder/sharedFolder.ts'
import { recordFileBytes, recordPath } from '../sync/format/records.ts'
import { installSyncHost, LocationError, syncHost } from '../sync/host.ts'
import { byPc, nextVersion } from '../sync/members/testTeam.ts'
import { unsharedItems } from '../sync/pages/lostRights/unshared.ts'
import { openTestFolder, TEAM } from '../sync/pages/testFolder.ts'
import { syncLibrary } from '../sync/pass.ts'
import { listIssues } from '../sync/store/issues.ts'
import { copyUnshared } from './copyUnshared.ts'

type Team = Awaited<ReturnType<typeof openTestFolder>>

test('who was removed takes along what is only here, with all that it needs', async (t) => {
  const { dan, danPc, lib, pc, put, sign, sync } = await openTestFolder(t)
  const block = { type: 'Task', tags: [], folderId: null }
  const used = createBlock({ ...block, name: 'Used', content: 'Hello {{who}}' }, TEAM)
  const known = createBlock({ ...block, name: 'Known', content: 'before' }, TEAM)
  createBlock({ ...block, name: 'Untouched', content: 'x' }, TEAM)
  createVariable({ name: 'who', value: 'Eva' }, TEAM)
  createVariable({ name: 'other', value: 'x' }, TEAM)
  createVariable({ name: 'team', value: 'Sales' }, TEAM)
  const prompt = { description: '', promptType: 'User Prompt', tags: [] }
  const document = { ...prompt, name: 'Rules', format: 'markdown', staticText: 'Be kind.' } as const
  const rules = createPrompt({ ...document, saveMode: 'static' }, TEAM)
  const { memberId } = dan
  const handOver = [
    { type: 'set-role', memberId, role: 'owner' } as const,
    { type: 'transfer', memberId } as const,
  ]
  await sync()
  const handedOver = sign(handOver)
  await sync()

  // Written, and even sent, before this computer hears that it is out.
  updateBlock(known.id, { content: 'after' }, TEAM)
  await sync()
  const blockRefs = [{ blockId: used.id, includeName: true, includeType: true }]
  const { id } = createPrompt({ ...prompt, name: 'New', saveMode: 'dynamic', blockRefs }, TEAM)
  createNote('prompt', id, { content: 'mine' }, TEAM)
  const skillMd = '---\nname: reply\ndescription: For {{team}}\n---\nSee rules.md'
  const files = [{ path: 'rules.md', documentId: rules.id }]
  saveSkill({ skillMd, files }, TEAM)
  const revoke = { type: 'revoke-device', deviceId: pc.deviceId } as const
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [revoke])
  put(recordPath(record), recordFileBytes(record))
  assert.ok((await sync()).includes('cut-off'))
  const told = listIssues(TEAM).find(({ code }) => code === 'cut-off')
  assert.match(told!.message, /is only here \(Known, New and reply\)\./)

  await Promise.all([copyUnshared(TEAM), copyUnshared(TEAM)])
  assert.deepEqual(
    getBlocks('local').map(({ name, content }) => [name, content]),
    [
      ['Used', 'Hello {{who}}'],
      ['Known', 'after'],
    ],
  )
  const copies = getPrompts('local')
  assert.deepEqual(
    copies.map(({ name }) => name),
    ['Rules', 'New', 'reply'],
  )
  const [file] = getPromptFilesWithText(copies[2].id, 'local') ?? []
  assert.equal(file.text, 'Be kind.')
  assert.deepEqual(
    getVariables('local').map(({ name }) => name),
    ['team', 'who'],
  )
  assert.ok(!(await sync()).includes('cut-off'))
})

test('a library that its new owner deletes leaves what nobody else had seen', async (t) => {
  const { dan, danPc, lib, put, sign, sync } = await openTestFolder(t)
  installSyncHost({ ...syncHost(), copyUnshared })
  const block = { type: 'Task', tags: [], folderId: null }
  const known = createBlock({ ...block, name: 'Known', content: 'before' }, TEAM)
  createBlock({ ...block, name: 'Untouched', content: 'x' }, TEAM)
  const { memberId } = dan
  await sync()
  const handedOver = sign([
    { type: 'set-role', memberId, role: 'owner' },
    { type: 'transfer', memberId },
  ])
  await sync()
  updateBlock(known.id, { content: 'after' }, TEAM)
  createBlock({ ...block, name: 'New', content: 'mine' }, TEAM)
  const { record } = nextVersion(lib, handedOver, byPc(danPc.keys), [{ type: 'close' }])
  put(recordPath(record), recordFileBytes(record))
  assert.equal(await syncLibrary(TEAM), null)
  assert.deepEqual(
    getBlocks('local').map(({ name, content }) => [name, content]),
    [
      ['Known', 'after'],
      ['New', 'mine'],
    ],
  )
  const [{ message }] = deletedLibraryNotifications()
  assert.match(message, /is in your personal library\.$/)
})

const waysNotToShare: Record<string, (team: Team, t: TestContext) => void> = {
  'may only read': ({ dan, ana, sign }) => {
    const { memberId } = dan
    sign([{ type: 'set-role', memberId, role: 'owner' }])
    sign([{ type: 'transfer', memberId }])
    sign([{ type: 'set-role', memberId: ana.memberId, role: 'reader' }])
  },
  'can’t reach the folder': ({ root }, t) => {
    renameSync(root, `${root}-away`)
    t.after(() => renameSync(`${root}-away`, root))
  },
  'has a folder without space': (_team, t) => {
    t.mock.method(SharedFolder.prototype, 'write', async () => {
      throw new LocationError('full', 'There is no space left.')
    })
  },
}

for (const [why, stopSharing] of Object.entries(waysNotToShare)) {
  test(`who ${why} keeps their changes when they take the library off`, async (t) => {
    let now = new Date('2031-01-09T12:00:00.000Z')
    const team = await openTestFolder(t, () => now)
    installSyncHost({ ...syncHost(), copyUnshared })
    const block = { type: 'Task', tags: [], folderId: null, content: 'before' }
    const [changed] = ['Changed', 'Known'].map((name) => createBlock({ ...block, name }, TEAM))
    await team.sync()
    now = new Date('2031-01-10T12:00:00.000Z')
    stopSharing(team, t)
    updateBlock(changed.id, { content: 'after' }, TEAM)
    await team.sync()
    assert.deepEqual(
      unsharedItems(TEAM).map(({ name }) => name),
      ['Changed'],
    )
    await takeOffThisPc(TEAM)
    assert.equal(getLibrary(TEAM), null)
    assert.deepEqual(
      getBlocks().map(({ name, content }) => [name, content]),
      [['Changed', 'after']],
    )
  })
}
