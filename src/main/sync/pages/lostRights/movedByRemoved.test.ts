import assert from 'node:assert/strict'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createBlock, getBlocks, updateBlock } from '../../../library/blocks/blocks.ts'
import { createExpectedOutput, getExpectedOutputs } from '../../../library/expectedOutputs.ts'
import { movePrompt } from '../../../library/moves.ts'
import { createNote, getNotes } from '../../../library/notes.ts'
import { getPrompt, getPromptFilesWithText, getPrompts } from '../../../library/prompts/prompts.ts'
import { resolvePromptText } from '../../../library/prompts/resolve.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { saveSkill } from '../../../library/prompts/skills.ts'
import { getDb } from '../../../storage/database.ts'
import { getSyncStatus } from '../../answers/syncStatus.ts'
import { inHours, openTestPc, take, write } from '../../changes/testPcs.ts'
import { connectLibrary } from '../../flows/connect.ts'
import { handApprovingRole, revokeDevices } from '../../flows/memberActions.ts'
import { restoreFromRecoveryKit } from '../../flows/restore.ts'
import { takeLeftOut } from '../../flows/takeLeftOut.ts'
import { openTestFolders } from '../../flows/testLibraries.ts'
import { syncLibrary } from '../../pass.ts'
import { loadDeviceKeys } from '../../store/deviceKeys.ts'
import { takePendingKit } from '../../store/pendingKit.ts'
import { giveMovedOtherId } from './movedHome.ts'

/** All prompts of a library, with what belongs to them. */
function promptsIn(library: string) {
  return getPrompts(library)
    .map(({ id, name }) => ({
      name,
      text: resolvePromptText(id, library)?.text,
      notes: getNotes('prompt', id, library).map(({ content }) => content),
      outputs: getExpectedOutputs('prompt', id, library).map(({ content }) => content),
      files: getPromptFilesWithText(id, library)?.map(({ path, text }) => [path, text]),
    }))
    .sort((a, b) => (a.name < b.name ? -1 : 1))
}

type Case = {
  isTeams?: boolean
  hasRead?: boolean
  isOutOfBoth?: boolean
  arrives?: 'before' | 'after' | 'too late'
}

for (const [what, { isTeams = true, hasRead = true, isOutOfBoth = false, arrives = 'before' }] of [
  ['home, and the desk has read it before', {}],
  ['home, and the desk hasn’t', { hasRead: false, isOutOfBoth: true }],
  ['home, and the desk hears of the removal first', { arrives: 'after' }],
  ['home, and that comes too late', { isOutOfBoth: true, arrives: 'too late' }],
  ['to the team', { isTeams: false }],
] as [string, Case][]) {
  test(`both libraries have what a laptop moved just before it was removed: ${what}`, async (t) => {
    const office = await openTestFolders(t)
    const home = office.newFolder('own')
    await connectLibrary('local', home)
    const { id: team, root } = await office.share('Team')
    const { file, code } = takePendingKit()!
    const [from, to] = isTeams ? [team, 'local'] : ['local', team]
    const syncBoth = async () => {
      for (const id of ['local', team, 'local', team]) await syncLibrary(id)
    }
    const comeIn = async () => {
      const pc = await openTestFolders(t)
      for (const location of [home, root]) {
        await restoreFromRecoveryKit({ location, kit: { file, code } })
      }
      await syncBoth()
      return pc
    }
    const laptop = await comeIn()
    const laptopId = loadDeviceKeys()!.deviceId
    const desk = await comeIn()
    // Who approves there removes what was lost elsewhere.
    if (!isOutOfBoth) await handApprovingRole(to, laptopId)

    const maker = hasRead ? laptop : office
    maker.turnBack()
    const [built, later] = ['Built', 'Later'].map((name) => {
      const blocks = [{ type: 'Role', name: 'Own', content: name }]
      const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
      const labels = { name, description: '', tags: [] }
      return createPromptFromCode({ ...labels, saveMode: 'dynamic', code }, from)
    })
    const skill = saveSkill(
      {
        skillMd: '---\nname: pdf\ndescription: d\n---\n\nSee a.md\n',
        files: [{ path: 'a.md', text: 'A' }],
      },
      from,
    )
    for (const { id } of [built, skill]) {
      createNote('prompt', id, { content: 'comment' }, from)
      createExpectedOutput('prompt', id, { content: 'result', aiTool: '', aiModel: '' }, from)
    }
    await syncBoth()
    const before = promptsIn(from)
    if (hasRead) {
      desk.turnBack()
      await syncBoth()
    }

    laptop.turnBack()
    await syncBoth()
    for (const { id } of [built, skill]) movePrompt(id, to, null, { includeBlocks: true })
    updateBlock(getBlocks(to)[0].id, { content: 'there' }, to)
    const taken = promptsIn(to)
    assert.notDeepEqual(taken, before)
    if (arrives !== 'after') await syncLibrary(to)
    office.turnBack()
    await syncLibrary(to)

    desk.turnBack()
    const pages = join(isTeams ? home : root, 'pages', laptopId)
    const away = join(office.newFolder('away'), 'pages')
    if (arrives === 'too late') renameSync(pages, away)
    if (arrives === 'before') await syncLibrary(to)
    await revokeDevices(from, [laptopId])
    if (arrives === 'too late') {
      renameSync(away, pages)
      await syncBoth()
      office.turnBack()
      await syncBoth()
      desk.turnBack()
      const { key, detail } = getSyncStatus(to).issues.find(({ code }) => code === 'left-out')!
      await takeLeftOut(to, key, detail!)
    }
    laptop.turnBack()
    await syncBoth()
    const pcs = isOutOfBoth ? [desk, office] : [desk, office, laptop]
    for (const pc of [...pcs, ...pcs]) {
      pc.turnBack()
      await syncBoth()
    }
    for (const pc of pcs) {
      pc.turnBack()
      assert.deepEqual(promptsIn(to), taken)
      if (pc !== laptop) assert.deepEqual(promptsIn(from), before)
      const issues = ['local', team].flatMap((id) => getSyncStatus(id).issues)
      assert.ok(issues.every(({ code }) => code !== 'id-collision' && code !== 'left-out'))
    }
    if (isOutOfBoth) return

    // The laptop still has the one library as it was, and gets all that comes to the other.
    desk.turnBack()
    movePrompt(later.id, to)
    await syncBoth()
    laptop.turnBack()
    await syncBoth()
    assert.ok(getPrompt(later.id, to))
  })
}

test('what somebody writes in an item with a new id stays when another computer gives it that id later', async (t) => {
  const desk = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' })
  const made = write('local')
  const office = await openTestPc(t)
  take('local', made)
  desk()
  giveMovedOtherId(getDb(), 'team', id)
  updateBlock(getBlocks()[0].id, { content: 'new' })
  const written = write('local', inHours(1))
  office()
  giveMovedOtherId(getDb(), 'team', id)
  const later = write('local', inHours(2))
  take('local', written)
  desk()
  take('local', later)
  for (const turn of [desk, office]) {
    turn()
    assert.deepEqual(
      getBlocks().map(({ content }) => content),
      ['new'],
    )
  }
})
