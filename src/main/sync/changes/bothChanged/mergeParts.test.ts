/*
 * Runs two or more test computers against one another and checks that changes made apart end up
 * the same on each of them. `openTestPc` makes a new computer the current one and returns a
 * function that switches back to it, so the library calls, `getDb`, `write` and `take` act on
 * whichever was opened or switched to last. A test makes an item, hands its lines to a second
 * computer, lets both work without hearing of each other, then exchanges the lines and compares
 * what is seen. The times matter: lines given a day of 2020 rank by that day, so the order of the
 * calls and the order of the changes can differ.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SkillFileInput } from '../../../../shared/schemas/skills.ts'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlockVersions,
  setBlockArchived,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { createFolder, getFolders, updateFolder } from '../../../library/folders.ts'
import { createNote, updateNote } from '../../../library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPrompt,
  setPromptArchived,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import { getPromptVersions, restorePromptVersion } from '../../../library/prompts/promptVersions.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { readFilesWithText } from '../../../library/prompts/skillFileStore.ts'
import { restoreDeletedItem } from '../../../library/recentlyDeleted.ts'
import {
  getRuntimeValueHistory,
  rememberRuntimeValues,
} from '../../../library/variables/runtimeValues.ts'
import {
  createVariable,
  getVariables,
  updateVariable,
} from '../../../library/variables/variables.ts'
import { getDb } from '../../../storage/database.ts'
import { insertRow } from '../../../storage/rows.ts'
import { listIssues } from '../../store/issues.ts'
import { heldTimes, saveTimes } from '../items/partTimes.ts'
import { byDan, type Line, openTestPc, orders, take, write, writeLines } from '../testPcs.ts'

const LIBRARY = 'team'
/**
 * Spread first into the inputs, so that a test with tags of its own can put them after it.
 */
const labels = { description: 'd', tags: [] }

/** What two computers do while neither hears of the other. */
type Story = {
  /**
   * Runs on the desk before the laptop exists, and returns the id by which both find the item.
   */
  make: () => string
  /**
   * Runs after `laptop`, whichever stands first in a story, so where both touch the same part the
   * desk's change is the newer.
   */
  desk: (id: string) => unknown
  laptop: (id: string) => unknown
  /**
   * Reads from the current computer. It is called once on each, so it may change what is there, as
   * the story of the deletion does.
   */
  seen: (id: string) => unknown
  expected: unknown
}

const newBlock = () => createBlock({ type: 'Role', name: 'b', content: 'old' }, LIBRARY).id
const newVariable = () => createVariable({ name: 'v', value: 'old' }, LIBRARY).id
const newPrompt = () =>
  createPrompt({ ...labels, name: 'p', saveMode: 'static', staticText: 'old' }, LIBRARY).id
const variable = (id: string) => getVariables(LIBRARY).find((one) => one.id === id)

/**
 * The id stays with each file, so that a new path is a change of that file and not another file
 * beside it.
 */
const filesOf = (id: string) =>
  readFilesWithText(getDb(), id).map(({ id: fileId, path, text }) => ({ id: fileId, path, text }))
/**
 * Saves the whole list as this computer has it, including the files that `change` leaves alone.
 * Those must not count as changed, or the later save would undo the other computer's.
 */
const saveFiles = (id: string, change: (files: SkillFileInput[]) => SkillFileInput[]) =>
  updatePrompt(id, { files: change(filesOf(id)) }, LIBRARY)

const STORIES: Record<string, Story> = {
  'a text and the archive': {
    make: newBlock,
    desk: (id) => setBlockArchived(id, true, LIBRARY),
    laptop: (id) => updateBlock(id, { content: 'new' }, LIBRARY),
    seen: (id) => [getBlock(id, LIBRARY)!.content, getBlock(id, LIBRARY)!.archivedAt !== null],
    expected: ['new', true],
  },
  'the name and the text of a Skill’s file': {
    make: () => {
      const files = ['a.md', 'b.md'].map((path) => ({ path, text: 'old' }))
      const skill = { ...labels, name: 's', kind: 'skill', saveMode: 'static', files } as const
      return createPrompt(skill, LIBRARY).id
    },
    // Only the path changes here and only the text on the laptop, of the same file. As c.md it
    // comes after b.md in what is read, hence the order of the expected list.
    desk: (id) => saveFiles(id, ([a, b]) => [{ ...a, path: 'c.md' }, b]),
    laptop: (id) => saveFiles(id, ([a, b]) => [{ ...a, text: 'new' }, b]),
    seen: (id) => filesOf(id).map(({ path, text }) => [path, text]),
    expected: [
      ['b.md', 'old'],
      ['c.md', 'new'],
    ],
  },
  'tags and a name': {
    make: newBlock,
    desk: (id) => updateBlock(id, { tags: ['a'] }, LIBRARY),
    laptop: (id) => updateBlock(id, { name: 'new' }, LIBRARY),
    seen: (id) => [getBlock(id, LIBRARY)!.tags, getBlock(id, LIBRARY)!.name],
    expected: [['a'], 'new'],
  },
  'two texts of a prompt': {
    make: newPrompt,
    desk: (id) => updatePrompt(id, { description: 'new' }, LIBRARY),
    laptop: (id) => updatePrompt(id, { staticText: 'new' }, LIBRARY),
    seen: (id) => [getPrompt(id, LIBRARY)!.description, getPrompt(id, LIBRARY)!.staticText],
    expected: ['new', 'new'],
  },
  'the text of a prompt that becomes a Skill': {
    make: () => {
      const text = { saveMode: 'static', staticText: 'no \\*.ts' } as const
      return createPrompt({ ...labels, name: 'p', ...text }, LIBRARY).id
    },
    desk: (id) => updatePrompt(id, { kind: 'skill' }, LIBRARY),
    // The desk turned only the old text into that of a Skill. This one is written for a prompt,
    // with a backslash before the star, and has to lose it as well when the two changes meet.
    laptop: (id) => updatePrompt(id, { staticText: 'all \\*.ts' }, LIBRARY),
    seen: (id) => [getPrompt(id, LIBRARY)!.promptType, getPrompt(id, LIBRARY)!.staticText],
    expected: ['Skill', 'all *.ts'],
  },
  'a variable, which is encrypted anew at each save': {
    make: newVariable,
    // The encrypted value in the row differs after this save though nobody changed it. If that
    // counted as a change of the value, the desk, being later, would bring back 'old'.
    desk: (id) => updateVariable(id, { description: 'new' }, LIBRARY),
    laptop: (id) => updateVariable(id, { value: 'new' }, LIBRARY),
    seen: (id) => [variable(id)!.description, variable(id)!.value],
    expected: ['new', 'new'],
  },
  'the name of a folder and its place': {
    make: () => createFolder({ name: 'old', parentId: null }, LIBRARY).id,
    // The new parent is made in the same step, so its line travels with the move. Its id isn't
    // known outside, which is why `seen` asks only whether there is a parent.
    desk: (id) =>
      updateFolder(
        id,
        { parentId: createFolder({ name: 'up', parentId: null }, LIBRARY).id },
        LIBRARY,
      ),
    laptop: (id) => updateFolder(id, { name: 'new' }, LIBRARY),
    seen: (id) =>
      getFolders(LIBRARY).flatMap((one) =>
        one.id === id ? [one.name, one.parentId !== null] : [],
      ),
    expected: ['new', true],
  },
  'a deletion, which takes the newest text along': {
    make: newBlock,
    laptop: (id) => updateBlock(id, { content: 'new' }, LIBRARY),
    // The desk deletes the block while it still reads 'old' there. The text from the laptop has to
    // reach the deleted block too, so that restoring it gives 'new'.
    desk: (id) => deleteBlock(id, LIBRARY),
    // Checks the deletion first and then takes it back, so a second call on the same computer
    // would fail.
    seen: (id) => {
      assert.equal(getBlock(id, LIBRARY), null)
      restoreDeletedItem('block', id)
      return getBlock(id, LIBRARY)!.content
    },
    expected: 'new',
  },
  'a deletion, and a later one that was taken back': {
    make: newBlock,
    laptop: (id) => deleteBlock(id, LIBRARY),
    // Deleted and restored before any line is written. The desk still has to tell that the block
    // is there, since the laptop's earlier deletion would otherwise count.
    desk: (id) => {
      deleteBlock(id, LIBRARY)
      restoreDeletedItem('block', id)
    },
    seen: (id) => getBlock(id, LIBRARY)?.content,
    expected: 'old',
  },
}

for (const [what, { make, desk, laptop, seen, expected }] of Object.entries(STORIES)) {
  test(`changes of different parts are both kept: ${what}`, async (t) => {
    const here = await openTestPc(t)
    const id = make()
    // Dated 2020, so that the making of the item is older than what both computers do to it next.
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    const there = await openTestPc(t)
    take(LIBRARY, made)
    const linesOf = (work: (id: string) => unknown) => {
      work(id)
      return writeLines(LIBRARY, 'ana')
    }
    const fromLaptop = linesOf(laptop)
    here()
    const fromDesk = linesOf(desk)
    take(LIBRARY, fromLaptop)
    // Written before `seen` is called, because in the story of the deletion `seen` restores the
    // block, and that must not get into these lines.
    const joined = writeLines(LIBRARY, 'ana')
    assert.deepEqual(seen(id), expected)
    there()
    take(LIBRARY, fromDesk)
    assert.deepEqual(seen(id), expected)

    // A new computer takes the three batches at once in differing orders. The result must depend
    // on the times in the lines and not on which is read first.
    for (const order of orders<readonly Line[]>([made, fromDesk, fromLaptop])) {
      await openTestPc(t)
      take(LIBRARY, order.flat())
      assert.deepEqual(seen(id), expected)
    }
    // An older version takes whole items only.
    await openTestPc(t)
    // Taken whole, the desk's line covers the laptop's: with 'tags and a name' it has the tags but
    // still the old name. Only the joined line, which comes last, carries both, so this fails if
    // the desk doesn't send what it put together.
    take(LIBRARY, [...made, ...fromDesk, ...fromLaptop, ...joined].map(toldAsWhole))
    assert.deepEqual(seen(id), expected)
  })
}

/**
 * Drops the times of the single parts from the payload, which leaves a line that tells one time
 * for the whole item.
 */
function toldAsWhole({ payload, ...line }: Line): Line {
  const { changedAt: _at, changedFrom: _from, ...change } = JSON.parse(payload)
  return { ...line, payload: JSON.stringify(change) }
}

// Each letter is a block, and the prompt starts as 'abc'. The desk's saves come first in a row,
// then the laptop's. In the first row the desk's order 'cab' counts as the newer, and the laptop's
// n goes in after a: 'canb'. In the last, the desk ends with x in and b out, the laptop with n in
// front and y behind, which gives 'naxcy'. A null makes a text of the prompt, and undefined saves
// nothing.
for (const [what, desk, laptop, expected] of [
  ['one reorders, one adds', ['cab'], ['anbc'], 'canb'],
  ['one adds and takes out, one adds', ['axc'], ['abcy'], 'axcy'],
  ['the same card', ['abcx'], ['abcx'], 'abcx'],
  ['one makes a text of it', [null], ['ac'], 'text'],
  ['one sends several changes', [undefined, 'abcx'], ['abcy', 'nabcy'], 'nabcxy'],
  ['both send several changes', ['abcx', 'axc'], ['abcy', 'nabcy'], 'naxcy'],
] as const) {
  test(`two people change the blocks of a prompt at once: ${what}`, async (t) => {
    const here = await openTestPc(t)
    // The blocks that are added later exist from the start too, so both computers know them and
    // the later saves change nothing but the list.
    const ids = new Map(
      ['a', 'b', 'c', 'x', 'y', 'n'].map((name) => [
        name,
        createBlock({ type: 'Role', name, content: name }, LIBRARY).id,
      ]),
    )
    const refs = (names: string) =>
      Array.from(names, (name) => ({
        blockId: ids.get(name)!,
        includeName: false,
        includeType: false,
      }))
    const input = { ...labels, name: 'p', saveMode: 'dynamic' } as const
    const { id } = createPrompt({ ...input, blockRefs: refs('abc') }, LIBRARY)
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    const there = await openTestPc(t)
    take(LIBRARY, made)
    // Saves on the current computer and returns its lines dated to that day. With undefined it
    // only writes, so a row with a single save goes through the same steps.
    const save = (names: string | null | undefined, day: number) => {
      const text = { saveMode: 'static', staticText: 'text' } as const
      if (names !== undefined) updatePrompt(id, names ? { blockRefs: refs(names) } : text, LIBRARY)
      return write(LIBRARY, `2020-01-0${day}T00:00:00.000Z`)
    }
    // Turns the list back into letters, or gives the text once the prompt has become one.
    const seen = () => {
      const { saveMode, staticText, blockRefs } = getPrompt(id, LIBRARY)!
      if (saveMode === 'static') return staticText
      return blockRefs!.map(({ blockId }) => getBlock(blockId, LIBRARY)!.name).join('')
    }
    const older = save(laptop[0], 2)
    here()
    const newer = save(desk[0], 3)
    there()
    // Still without having heard of the desk. This save of day 4 is later than the desk's of day
    // 3, so the two batches overlap in time, and only the desk's save of day 5 is the newest of
    // all.
    older.push(...save(laptop[1], 4))
    here()
    newer.push(...save(desk[1], 5))
    take(LIBRARY, older)
    there()
    take(LIBRARY, newer)
    assert.equal(seen(), expected)
    const joined = writeLines(LIBRARY, 'ana')
    here()
    take(LIBRARY, joined)
    assert.equal(seen(), expected)
    // The desk has joined the lists by itself when it took the laptop's lines. Having heard the
    // same from the laptop, it must have nothing left to say, or the two would go on answering
    // each other.
    assert.deepEqual(writeLines(LIBRARY, 'ana'), [])
  })
}

test('of tags that two people change at once, each counts by itself', async (t) => {
  const tagged = { ...labels, tags: ['kept', 'old'] }
  for (const [make, save, read] of [
    [
      () => createBlock({ ...tagged, type: 'Role', name: 'b', content: '' }, LIBRARY),
      updateBlock,
      getBlock,
    ],
    [
      () => createPrompt({ ...tagged, name: 'p', saveMode: 'static', staticText: '' }, LIBRARY),
      updatePrompt,
      getPrompt,
    ],
  ] as const) {
    const here = await openTestPc(t)
    const { id } = make()
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    const there = await openTestPc(t)
    take(LIBRARY, made)
    // Adds one tag, while the desk later takes out 'old' and adds 'here'. From ['kept', 'old']
    // that makes 'kept', 'here' and 'there'; taking the newer list alone would lose 'there'.
    save(id, { tags: ['kept', 'old', 'there'] }, LIBRARY)
    const older = write(LIBRARY, '2020-01-02T00:00:00.000Z')
    here()
    save(id, { tags: ['kept', 'here'] }, LIBRARY)
    const newer = write(LIBRARY, '2020-01-03T00:00:00.000Z')
    take(LIBRARY, older)
    there()
    take(LIBRARY, newer)
    const joined = writeLines(LIBRARY, 'ana')
    // The laptop gets its own lines back first, which must change nothing and call for no answer.
    // The tags are sorted because their order isn't what is tested.
    for (const turn of [there, here]) {
      turn()
      take(LIBRARY, joined)
      assert.deepEqual(read(id, LIBRARY)!.tags.toSorted(), ['here', 'kept', 'there'])
      assert.deepEqual(writeLines(LIBRARY, 'ana'), [])
    }
  }
})

test('a prompt that a newer change brings back has its own blocks', async (t) => {
  const code = {
    brindlewickFormat: 'blocks/v1',
    blocks: [
      { type: 'Role', name: 'a', content: 'one' },
      { type: 'Role', name: 'b', content: 'two' },
    ],
  }
  // Gives undefined where the prompt is gone, and an undefined entry where a block is missing, so
  // either shows in the comparison.
  const texts = (id: string) =>
    getPrompt(id, LIBRARY)?.blockRefs?.map(({ blockId }) => getBlock(blockId, LIBRARY)?.content)
  for (const [what, change, expected] of [
    ['a name', (id: string) => updatePrompt(id, { name: 'new' }, LIBRARY), ['one', 'two']],
    ['the archive', (id: string) => setPromptArchived(id, true, LIBRARY), ['one', 'two']],
    [
      'the text of a block',
      (id: string) => {
        // Only the block is changed, not the prompt, and yet this has to bring back the prompt
        // that the desk deleted before.
        const [{ blockId }] = getPrompt(id, LIBRARY)!.blockRefs!
        updateBlock(blockId, { content: 'new' }, LIBRARY)
      },
      ['new', 'two'],
    ],
  ] as const) {
    const desk = await openTestPc(t)
    const parts = { saveMode: 'dynamic', code: JSON.stringify(code) } as const
    const { id } = createPromptFromCode({ ...labels, ...parts, name: 'p' }, LIBRARY)
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    const laptop = await openTestPc(t)
    take(LIBRARY, made)
    desk()
    deletePrompt(id, LIBRARY)
    const deletion = writeLines(LIBRARY, 'ana')
    laptop()
    change(id)
    const edit = writeLines(LIBRARY, 'ana')
    take(LIBRARY, deletion)
    // What the laptop has to send after an older deletion met its newer edit.
    const blocks = writeLines(LIBRARY, 'ana')
    assert.deepEqual(texts(id), expected, what)
    desk()
    take(LIBRARY, edit)
    // Checked before those lines arrive: the edit alone has to bring back the prompt together with
    // its blocks on the computer that deleted them.
    assert.deepEqual(texts(id), expected, what)
    take(LIBRARY, blocks)
    assert.deepEqual(texts(id), expected, what)
    await openTestPc(t)
    take(LIBRARY, [...made, ...edit, ...deletion, ...blocks])
    assert.deepEqual(texts(id), expected, what)
  }
})

test('the history begins with what the item shows, which may be made of two changes', async (t) => {
  const desk = await openTestPc(t)
  const block = newBlock()
  const prompt = newPrompt()
  const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
  const laptop = await openTestPc(t)
  take(LIBRARY, made)
  updateBlock(block, { content: 'laptop' }, LIBRARY)
  updatePrompt(prompt, { staticText: 'laptop' }, LIBRARY)
  const fromLaptop = writeLines(LIBRARY, 'ana')
  desk()
  updateBlock(block, { name: 'desk' }, LIBRARY)
  updatePrompt(prompt, { name: 'desk' }, LIBRARY)
  const fromDesk = writeLines(LIBRARY, 'ana')
  take(LIBRARY, fromLaptop)
  laptop()
  take(LIBRARY, fromDesk)
  for (const turn of [desk, laptop]) {
    turn()
    // Nobody saved this pair of name and text; it came about when the two changes met. The three
    // states that were saved follow it, on both computers alike: 'b old' as made, 'b laptop' and
    // 'desk old'.
    const [current, ...others] = getBlockVersions(block, LIBRARY)
    assert.deepEqual([current.name, current.content], ['desk', 'laptop'])
    const told = others.map(({ name, content }) => `${name} ${content}`).sort()
    assert.deepEqual(told, ['b laptop', 'b old', 'desk old'])
    const [{ name, staticText, unreadable }] = getPromptVersions(prompt, LIBRARY)
    assert.deepEqual([name, staticText, unreadable], ['desk', 'laptop', undefined])
  }
  const first = getPromptVersions(prompt, LIBRARY).at(-1)!
  // Going back to the oldest version replaces the joined state, which must then stand second in
  // the history as a version of its own.
  restorePromptVersion(prompt, first.id, LIBRARY)
  const [, joined] = getPromptVersions(prompt, LIBRARY)
  assert.deepEqual([joined.name, joined.staticText], ['desk', 'laptop'], 'there is a way back')

  // Saved by a clock that is behind, it still comes first, and isn't older than the others.
  getDb().exec("UPDATE block_versions SET created_at = '2040-01-01T00:00:00.000Z'")
  updateBlock(block, { content: 'last' }, LIBRARY)
  const [current, before] = getBlockVersions(block, LIBRARY)
  assert.ok(current.content === 'last' && current.createdAt > before.createdAt)
})

test('words without a history that lose are kept in a notice, but not those that were read', async (t) => {
  const desk = await openTestPc(t)
  const id = newVariable()
  const noted = createNote('block', newBlock(), { content: 'old' }, LIBRARY)!.id
  const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
  const laptop = await openTestPc(t)
  take(LIBRARY, made)
  // Cuts off all up to the last colon and space, which leaves the words that were kept.
  const notices = () => listIssues(LIBRARY).map(({ message }) => message.replace(/^.*: /, ''))
  updateVariable(id, { value: 'laptop' }, LIBRARY)
  updateNote(noted, { content: 'laptop’s comment' }, LIBRARY)
  const fromLaptop = writeLines(LIBRARY, 'ana')
  desk()
  updateVariable(id, { value: 'desk' }, LIBRARY)
  updateNote(noted, { content: 'desk’s comment' }, LIBRARY)
  const fromDesk = writeLines(LIBRARY, 'ana')
  take(LIBRARY, fromLaptop)
  // The desk's changes are the newer, so nothing of its own was replaced. Only the laptop loses
  // words, one notice for each item.
  assert.deepEqual(notices(), [])
  laptop()
  take(LIBRARY, fromDesk)
  assert.deepEqual(notices().sort(), ['laptop', 'laptop’s comment'])
  // The notices hold people's words, so they must not be readable in the database itself.
  const stored = getDb().prepare('SELECT message FROM sync_issues').all()
  assert.ok(!JSON.stringify(stored).includes('laptop'))

  // The laptop has taken the desk's value by now, so this replaces words that its writer had
  // before them, and the desk gets no notice.
  updateVariable(id, { value: 'read' }, LIBRARY)
  const read = writeLines(LIBRARY, 'ana')
  desk()
  take(LIBRARY, read)
  assert.deepEqual([variable(id)!.value, notices()], ['read', []])
})

test('an answer goes on each computer once it was taken out of the list of its variable', async (t) => {
  // The second round gives the laptop an unsent change of its own, so that the desk's list arrives
  // at a variable that is newer in another part.
  for (const change of [
    () => {},
    (id: string) => updateVariable(id, { description: 'd' }, LIBRARY),
  ]) {
    const desk = await openTestPc(t)
    const lists = { runtime: true, hasChoices: true, choices: ['1 Old Road', '2 High Street'] }
    const { id } = createVariable({ name: 'court', value: '', ...lists }, LIBRARY)
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    const laptop = await openTestPc(t)
    take(LIBRARY, made)
    for (const value of ['2 High Street', '1 Old Road', 'Typed']) {
      rememberRuntimeValues([{ name: 'court', value }])
    }
    desk()
    updateVariable(id, { choices: ['9 New Road', '2 High Street'] }, LIBRARY)
    const corrected = write(LIBRARY, '2020-01-02T00:00:00.000Z')
    laptop()
    change(id)
    take(LIBRARY, corrected)
    // The newest answer comes first. The one that the desk took out of the choices is gone, while
    // 'Typed' stays because it never stood in the list.
    assert.deepEqual(getRuntimeValueHistory('court'), ['Typed', '2 High Street'])
  }
})

test('what nobody has heard of is still news when it is the oldest change of its item', async (t) => {
  await openTestPc(t)
  const [oldest, from, newer] = [2, 1, 3].map((day) => `2020-01-0${day}T00:00:00.000Z`)
  // Made on day 2 in place of something of day 1, while the other parts are of day 3. Being the
  // oldest, it must still come back with its device, its `from` and `isNew`, or it would never be
  // sent.
  const news = { ts: oldest!, deviceId: 'here', from: from!, isNew: true }
  const told = { ts: newer!, deviceId: 'there', from: null, isNew: false }
  const times = { name: news, description: told, value: told }
  saveTimes(getDb(), LIBRARY, 'v', new Map(Object.entries(times)))
  assert.deepEqual(heldTimes(getDb(), LIBRARY, 'variable', 'v').get('name'), news)
})

test('an import that leaves an item as it was takes back no change that is still to come', async (t) => {
  await openTestPc(t)
  const id = newBlock()
  const [made] = write(LIBRARY, '2020-01-01T00:00:00.000Z')
  // Imitates an import by taking the row out and putting the very same one back.
  const row = getDb().prepare('DELETE FROM blocks RETURNING *').get() as Record<string, string>
  insertRow(getDb(), 'blocks', row)
  assert.deepEqual(writeLines(LIBRARY, 'ana'), [])
  // Dated after the making but long before the import. Had the import counted as a change, its
  // time would be the later and this text would be dropped.
  take(LIBRARY, [byDan(made, '2020-01-02T00:00:00.000Z', { content: 'late' })])
  assert.equal(getBlock(id, LIBRARY)?.content, 'late')
})

test('an import takes back what others wrote before it, also in a favorite', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old', favorite: true }, LIBRARY)
  const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
  // Kept from before Dan's change, to be put back over it as an import would.
  const row = getDb().prepare('SELECT * FROM blocks').get() as Record<string, string>
  // A favorite may bring lines of other kinds along, so the block's own is looked up.
  const block = made.find(({ payload }) => JSON.parse(payload).kind === 'block')!
  const fromDan = byDan(block, '2020-01-02T00:00:00.000Z', { content: 'new' })
  take(LIBRARY, [fromDan])
  getDb().exec('DELETE FROM blocks')
  insertRow(getDb(), 'blocks', row)
  // Unlike an import that changes nothing, this one differs from what was last taken, so it must
  // be sent as a change that is newer than Dan's.
  const imported = writeLines(LIBRARY, 'ana')
  await openTestPc(t)
  take(LIBRARY, [...made, fromDan, ...imported])
  assert.equal(getBlock(id, LIBRARY)?.content, 'old')
})

for (const [wasRead, told] of [
  [false, 1],
  [true, 0],
] as const) {
  test(`words that a third person replaced are told of unless they were read: ${wasRead}`, async (t) => {
    const ana = await openTestPc(t)
    const id = newVariable()
    const made = write(LIBRARY, '2020-01-01T00:00:00.000Z')
    updateVariable(id, { value: 'ana' }, LIBRARY)
    const fromAna = write(LIBRARY, '2020-01-02T00:00:00.000Z')
    await openTestPc(t)
    // Decides whether Carol had Ana's value before her when she wrote her own. Dan knows Carol's
    // in both cases.
    const known = wasRead ? [...made, ...fromAna] : made
    take(LIBRARY, known)
    updateVariable(id, { value: 'carol' }, LIBRARY)
    const fromCarol = write(LIBRARY, '2020-01-03T00:00:00.000Z')
    await openTestPc(t)
    take(LIBRARY, [...known, ...fromCarol])
    updateVariable(id, { value: 'dan' }, LIBRARY)
    const fromDan = write(LIBRARY, '2020-01-04T00:00:00.000Z')
    ana()
    // Nothing says whose pages are read first.
    take(LIBRARY, [...fromDan, ...fromCarol])
    assert.equal(variable(id)!.value, 'dan')
    assert.equal(listIssues(LIBRARY).length, told)
  })
}
