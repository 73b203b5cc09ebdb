import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createBlock, getBlockVersions, updateBlock } from '../../library/blocks/blocks.ts'
import { moveBlock, movePrompt } from '../../library/moves.ts'
import { createPrompt, updatePrompt } from '../../library/prompts/prompts.ts'
import { createPromptFromCode, updatePromptFromCode } from '../../library/prompts/saveFromCode.ts'
import { restoreDeletedItem } from '../../library/recentlyDeleted.ts'
import { createLibrary } from '../../storage/libraries.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { type Line, openTestPc, take, write } from '../../sync/changes/testPcs.ts'
import { exportText } from '../testBundles.ts'

/** Each step is a minute later than the one before. */
function clockOf(t: TestContext) {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  return <Result>(step: () => Result): Result => {
    t.mock.timers.tick(60_000)
    return step()
  }
}

/** Which of these words the library's file has. */
async function wordsOf(libraryId: string, words: readonly string[]): Promise<string[]> {
  const text = await exportText(libraryId)
  return words.filter((word) => text.includes(word))
}

const labels = { description: '', tags: [], saveMode: 'dynamic' as const }
const codeOf = (...blocks: object[]) => ({
  ...labels,
  name: 'Letter',
  code: JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks }),
})

for (const isTold of [true, false]) {
  test(`a team’s file has what was written there, also on another computer that has ${isTold ? '' : 'not '}heard what it was before`, async (t) => {
    const then = clockOf(t)
    await openTestPc(t)
    const lines: [string, Line[]][] = []
    const send = () => {
      for (const id of ['local', 'team']) lines.push([id, write(id, new Date().toISOString())])
    }

    const shared = createBlock({ type: 'Role', name: 'Tone', content: 'FIRST shared' })
    const own = { type: 'Role', name: 'Own', content: 'FIRST own' }
    const spare = { type: 'Role', name: 'Spare', content: 'FIRST spare' }
    const letter = createPromptFromCode(codeOf({ id: shared.id }, own, spare))
    const [, { blockId: ownId }] = letter.blockRefs!
    const files = [
      { path: 'a.md', text: 'FIRST a' },
      { path: 'b.md', text: 'FIRST b' },
    ]
    const skill = createPrompt({
      ...labels,
      saveMode: 'static',
      name: 'pdf',
      kind: 'skill',
      skill: { name: 'pdf' },
      files,
    })
    const elsewhere = createBlock({ type: 'Role', name: 'Home', content: 'FIRST home' })
    const blockRefs = [{ blockId: elsewhere.id, includeName: false, includeType: false }]
    const text = createPrompt({ ...labels, name: 'Text', blockRefs })
    send()
    then(() => {
      updateBlock(shared.id, { content: 'CAME shared' })
      updatePromptFromCode(
        letter.id,
        codeOf({ id: shared.id }, { ...own, id: ownId, content: 'CAME own' }),
      )
      updatePrompt(skill.id, { files: [{ path: 'a.md', text: 'CAME a' }] })
      updatePrompt(text.id, { saveMode: 'static', staticText: 'CAME text' })
    })
    if (isTold) send()
    then(() => {
      movePrompt(letter.id, 'team', null, { includeBlocks: true })
      movePrompt(skill.id, 'team')
      movePrompt(text.id, 'team')
    })
    send()
    then(() => {
      updateBlock(shared.id, { content: 'LATER shared' }, 'team')
      updatePrompt(skill.id, { files: [{ path: 'a.md', text: 'LATER a' }] }, 'team')
      updateBlock(elsewhere.id, { content: 'FIRST now' })
    })
    send()

    const words = [
      'FIRST',
      'CAME shared',
      'CAME own',
      'CAME a',
      'CAME text',
      'LATER shared',
      'LATER a',
    ]
    assert.deepEqual(await wordsOf('team', words), words.slice(1))
    await openTestPc(t)
    for (const [id, some] of lines) take(id, some)
    assert.deepEqual(await wordsOf('team', words), words.slice(1))
  })
}

test('there, back and there again: the file has what was written since', async (t) => {
  const then = clockOf(t)
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const { id } = createBlock({ type: 'Role', name: 'Tone', content: 'HOME 1' })
  const words = ['HOME 1', 'TEAM 1', 'HOME 2', 'CAME 2', 'TEAM 2']
  then(() => moveBlock(id, team))
  then(() => updateBlock(id, { content: 'TEAM 1' }, team))
  assert.deepEqual(await wordsOf(team, words), ['HOME 1', 'TEAM 1'])
  then(() => moveBlock(id, 'local'))
  then(() => updateBlock(id, { content: 'HOME 2' }))
  then(() => updateBlock(id, { content: 'CAME 2' }))
  then(() => moveBlock(id, team))
  then(() => updateBlock(id, { content: 'TEAM 2' }, team))
  assert.deepEqual(await wordsOf(team, words), ['CAME 2', 'TEAM 2'])
  assert.equal(getBlockVersions(id, team).length, 8, 'who moved it has all')
})

test('what was dated ahead before it came is left out as well', async (t) => {
  const then = clockOf(t)
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' }).id
  const rightTime = Date.now()
  t.mock.timers.setTime(rightTime + 3_600_000)
  const { id } = createBlock({ type: 'Role', name: 'Tone', content: 'HOME' })
  then(() => updateBlock(id, { content: 'CAME' }))
  t.mock.timers.setTime(rightTime)
  moveBlock(id, team)
  then(() => updateBlock(id, { content: 'LATER' }, team))
  assert.deepEqual(await wordsOf(team, ['HOME', 'CAME', 'LATER']), ['CAME', 'LATER'])
})

test('an item that goes on under another id takes no more of it along', async (t) => {
  const then = clockOf(t)
  const now = () => new Date().toISOString()
  const desk = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'Tone', content: 'HOME' })
  then(() => updateBlock(id, { content: 'CAME' }))
  then(() => moveBlock(id, 'team'))
  const moved = write('team', now())
  await openTestPc(t)
  take('team', moved)
  then(() => moveBlock(id, 'local'))
  const taken = write('team', now())
  desk()
  take('team', taken)
  const restored = then(() => restoreDeletedItem('block', id))
  assert.notEqual(restored?.id, id)
  assert.deepEqual(await wordsOf('team', ['HOME', 'CAME']), ['CAME'])
})
