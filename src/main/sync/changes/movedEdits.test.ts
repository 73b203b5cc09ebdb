/*
 * Plays several computers against each other to check what becomes of an item that is moved
 * between two libraries while another computer still has it in the old place. Lines gathered with
 * `writeLines` on one computer are handed to `take` on the next, so a test decides what each has
 * heard, and in which order. `openTestPc` makes a new computer the current one, and calling what
 * it returned switches back, so every library call acts on whichever was chosen last.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlocks,
  setBlockArchived,
  updateBlock,
} from '../../library/blocks/blocks.ts'
import { moveBlock, movePrompt } from '../../library/moves.ts'
import { createNote, getNotes } from '../../library/notes.ts'
import { getPrompts, updatePrompt } from '../../library/prompts/prompts.ts'
import { createPromptFromCode } from '../../library/prompts/saveFromCode.ts'
import { getRecentlyDeleted, restoreDeletedItem } from '../../library/recentlyDeleted.ts'
import { getDb } from '../../storage/database.ts'
import { partMovedEdits } from './movedEdits.ts'
import { openTestPc, take, writeLines } from './testPcs.ts'

const LIBRARIES = ['local', 'team'] as const
/**
 * The result follows the order of `LIBRARIES`: the first entry holds the lines of 'local', the
 * second those of 'team'.
 */
const writeAll = () => LIBRARIES.map((library) => writeLines(library, 'ana'))
const contents = (library: string) => getBlocks(library).map(({ name, content }) => [name, content])

test('what moved away stays away, in whatever order the libraries arrive', async (t) => {
  for (const [from, to] of [LIBRARIES, LIBRARIES.toReversed()]) {
    await openTestPc(t)
    const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' }, from)
    const made = writeLines(from, 'ana')
    moveBlock(id, to)
    updateBlock(id, { content: 'new' }, to)
    const moved = writeLines(to, 'ana').filter(({ payload }) => payload.includes('"block"'))
    const left = writeLines(from, 'ana').filter(({ payload }) => !payload.includes('"version"'))
    deleteBlock(id, to)
    const deleted = writeLines(to, 'ana')

    // The second computer reads the new place first. The block's id is in use there when its first
    // line from the old library arrives, hence 'collision'; the line about its leaving still
    // applies.
    await openTestPc(t)
    take(to, moved)
    assert.deepEqual(take(from, [...made.slice(0, 1), ...left]), ['collision', 'applied'])
    take(to, deleted)
    // What had waited for the item to go is read again then.
    assert.deepEqual(take(from, made.slice(0, 1)), ['outranked'])
    // Both libraries are asked, so an entry left by the move itself would show up as a second
    // place.
    const places = getRecentlyDeleted(LIBRARIES).map(({ libraryId }) => libraryId)
    assert.deepEqual(places, [to])
  }
})

test('what was taken home and deleted there is left alone by the team', async (t) => {
  const desk = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'theirs' }, 'team')
  const made = writeLines('team', 'ana')
  moveBlock(id, 'local')
  updateBlock(id, { content: 'private' })
  writeAll()
  deleteBlock(id)
  // This computer gets only the first lines of 'team', so it edits the block without knowing that
  // it has moved.
  await openTestPc(t)
  take('team', made)
  updateBlock(id, { content: 'edited by somebody who hadn’t heard' }, 'team')
  const edit = writeLines('team', 'ana')
  desk()
  take('team', edit)
  // The late edit must neither take the id nor replace the content: what is restored is still the
  // private version.
  assert.equal(restoreDeletedItem('block', id)?.id, id)
  assert.deepEqual(contents('local'), [['b', 'private']])
})

test('an edit of what was moved meanwhile stays where it was, as a copy', async (t) => {
  const desk = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' })
  const filed = createBlock({ type: 'Role', name: 'filed', content: 'old' })
  const remarked = createBlock({ type: 'Role', name: 'remarked', content: 'old' })
  const code = {
    brindlewickFormat: 'blocks/v1',
    blocks: [{ type: 'Role', name: 'own', content: 'part' }],
  }
  const parts = { saveMode: 'dynamic', code: JSON.stringify(code) } as const
  const prompt = createPromptFromCode({ description: '', tags: [], ...parts, name: 'p' })
  const [made] = writeAll()
  const laptop = await openTestPc(t)
  take('local', made)
  desk()
  moveBlock(id, 'team')
  moveBlock(filed.id, 'team')
  moveBlock(remarked.id, 'team')
  movePrompt(prompt.id, 'team')
  const [left, moved] = writeAll()
  laptop()
  // Four kinds of edit: new words, archiving, a remark and a new prompt name. Archiving alone
  // earns no copy, so 'filed' ends up only in 'team'.
  updateBlock(id, { content: 'edited' })
  setBlockArchived(filed.id, true)
  createNote('block', remarked.id, { content: 'remark' })
  updatePrompt(prompt.id, { name: 'edited' })
  const [edits] = writeAll()
  take('local', left)
  // The copies are made before the laptop has read the lines of 'team', and have to be written
  // afterwards for the desk to get them.
  partMovedEdits(getDb(), 'local')
  const [parted] = writeAll()
  take('team', moved)
  desk()
  take('local', [...edits, ...parted])

  for (const turn of [desk, laptop]) {
    turn()
    const own = ['own', 'part']
    assert.deepEqual(contents('local').sort(), [
      ['b (edited while it was moved)', 'edited'],
      own,
      ['remarked (edited while it was moved)', 'old'],
    ])
    const moved = [['b', 'old'], ['filed', 'old'], own, ['remarked', 'old']]
    assert.deepEqual(contents('team').sort(), moved)
    const copy = getBlocks().find(({ name }) => name.startsWith('remarked'))!
    assert.deepEqual(
      getNotes('block', copy.id).map(({ content }) => content),
      ['remark'],
    )
    // The suffix is added to the name as edited: 'p' became 'edited', so the copy is 'edited
    // (edited while it was moved)', while 'team' keeps 'p'.
    const names = LIBRARIES.map((library) => getPrompts(library).map(({ name }) => name))
    assert.deepEqual(names, [['edited (edited while it was moved)'], ['p']])
  }
})
