import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocks,
  setBlockArchived,
  updateBlock,
} from '../../../library/blocks/blocks.ts'
import { moveBlock, movePrompt } from '../../../library/moves.ts'
import { createNote, deleteNote, getNotes } from '../../../library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPrompts,
  updatePrompt,
} from '../../../library/prompts/prompts.ts'
import { createPromptFromCode } from '../../../library/prompts/saveFromCode.ts'
import { readFilesWithText } from '../../../library/prompts/skillFileStore.ts'
import { getRecentlyDeleted, restoreDeletedItem } from '../../../library/recentlyDeleted.ts'
import { getDb } from '../../../storage/database.ts'
import { inHours, openTestPc, take, takeLine, write, writeLines } from '../testPcs.ts'
import { followReturned } from './returned.ts'
import { splitMovedEdits } from './splitting.ts'

const LIBRARIES = ['local', 'team'] as const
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

    await openTestPc(t)
    take(to, moved)
    assert.deepEqual(take(from, [...made.slice(0, 1), ...left]), ['collision', 'applied'])
    take(to, deleted)
    // What had waited for the item to go is read again then.
    assert.deepEqual(take(from, made.slice(0, 1)), ['outranked'])
    const places = getRecentlyDeleted(LIBRARIES).map(({ libraryId }) => libraryId)
    assert.deepEqual(places, [to])
  }
})

test('what went through two teams before it came home keeps nobody from reading the first one', async (t) => {
  const libraries = ['blue', 'team']
  await openTestPc(t, libraries)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'blue')
  const made = writeLines('blue', 'ana')
  moveBlock(id, 'team')
  const moved = writeLines('team', 'ana')
  const left = writeLines('blue', 'ana')

  await openTestPc(t, libraries)
  getDb().exec("UPDATE libraries SET location = NULL WHERE id = 'local'")
  take('team', moved)
  moveBlock(id, 'local')
  writeLines('team', 'ana')
  assert.deepEqual(take('blue', [...made, ...left]), ['collision', 'applied'])
  assert.deepEqual(contents('local'), [['b', 'b']])
})

test('what was taken home and deleted there is left alone by the team', async (t) => {
  const desk = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'theirs' }, 'team')
  const made = writeLines('team', 'ana')
  moveBlock(id, 'local')
  updateBlock(id, { content: 'private' })
  writeAll()
  deleteBlock(id)
  await openTestPc(t)
  take('team', made)
  updateBlock(id, { content: 'edited by somebody who hadn’t heard' }, 'team')
  const edit = writeLines('team', 'ana')
  desk()
  take('team', edit)
  assert.equal(restoreDeletedItem('block', id)?.id, id)
  assert.deepEqual(contents('local'), [['b', 'private']])
})

test('own prompts use a team’s block again that was taken home and restored, but not its taker’s', async (t) => {
  const taker = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'theirs' }, 'team')
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  const addPrompt = () =>
    createPrompt({ name: 'p', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  const usedHere = () => {
    const [{ blockId }] = getPrompts()[0].blockRefs!
    return (getBlock(blockId) ?? getBlock(blockId, 'team'))?.content
  }
  addPrompt()
  const made = writeLines('team', 'ana')
  const owners = [await openTestPc(t), await openTestPc(t)]
  for (const turn of owners) {
    turn()
    take('team', made)
    addPrompt()
  }
  taker()
  moveBlock(id, 'local')
  updateBlock(id, { content: 'private' })
  const taken = writeLines('team', 'ana')
  const restored = owners.map((turn) => {
    turn()
    take('team', taken)
    restoreDeletedItem('block', id)
    return writeLines('team', 'ana')
  })
  for (const [at, turn] of owners.entries()) {
    turn()
    take('team', restored[1 - at])
    followReturned(getDb(), 'team')
    assert.deepEqual([contents('team'), usedHere()], [[['b', 'theirs']], 'theirs'])
  }
  await openTestPc(t)
  take('team', made)
  addPrompt()
  writeLines('local', 'ana')
  take('team', [...taken, ...restored[0]])
  followReturned(getDb(), 'team')
  assert.equal(usedHere(), 'theirs')
  assert.equal(writeLines('local', 'ana').length, 1)
  taker()
  take('team', restored.flat())
  followReturned(getDb(), 'team')
  assert.equal(usedHere(), 'private')
})

test('own prompts find a team’s block again that was taken home and restored over and over', async (t) => {
  const owner = await openTestPc(t)
  let { id } = createBlock({ type: 'Role', name: 'b', content: 'theirs' }, 'team')
  const lines = writeLines('team', 'ana')
  const taker = await openTestPc(t)
  take('team', lines)
  const away = await openTestPc(t)
  take('team', lines)
  const blockRefs = [{ blockId: id, includeName: false, includeType: false }]
  createPrompt({ name: 'p', description: '', tags: [], saveMode: 'dynamic', blockRefs })
  for (let times = 1; times <= 5; times++) {
    taker()
    moveBlock(id, 'local')
    const taken = writeLines('team', 'ana')
    owner()
    take('team', taken)
    id = restoreDeletedItem('block', id)!.id
    const restored = writeLines('team', 'ana')
    taker()
    take('team', restored)
    lines.push(...taken, ...restored)
  }
  away()
  take('team', lines)
  followReturned(getDb(), 'team')
  assert.equal(getPrompts()[0].blockRefs![0].blockId, id)
})

test('one’s stars stay on both when somebody else moves the item elsewhere at the same time', async (t) => {
  const libraries = ['blue', 'team']
  const ana = await openTestPc(t, libraries)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b', rating: 5 }, 'blue')
  const made = writeLines('blue', 'ana')
  const dan = await openTestPc(t, libraries)
  for (const line of made) takeLine('blue', line, 'dan')
  moveBlock(id, 'team')
  const moved = writeLines('team', 'dan')
  const left = writeLines('blue', 'dan')
  ana()
  moveBlock(id, 'local')
  writeLines('blue', 'ana')
  take('blue', left)
  assert.deepEqual(take('team', moved), ['collision'])
  splitMovedEdits(getDb(), 'local')
  take('team', moved)
  const stars = (library: string) => getBlocks(library).map(({ rating }) => rating)
  assert.deepEqual([stars('local'), stars('team')], [[5], [5]])
  const told = writeLines('team', 'ana')
  dan()
  for (const line of told) takeLine('team', line, 'dan')
  const others = getDb().prepare('SELECT library_id, member_id, rating FROM item_ratings').all()
  assert.deepEqual(others.map(Object.values), [['team', 'ana', 5]])
})

test('what two people took to other libraries is in both, and in the first one once it is restored there', async (t) => {
  const libraries = ['blue', 'team']
  const ana = await openTestPc(t, libraries)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
  const made = writeLines('team', 'ana')
  await openTestPc(t, libraries)
  for (const line of made) takeLine('team', line, 'dan')
  moveBlock(id, 'blue')
  const moved = writeLines('blue', 'dan')
  const left = writeLines('team', 'dan')
  await openTestPc(t)
  for (const line of [...made, ...left]) takeLine('team', line, 'eva')
  restoreDeletedItem('block', id)
  const restored = writeLines('team', 'eva')

  ana()
  moveBlock(id, 'local')
  const home = writeLines('local', 'ana')
  const gone = writeLines('team', 'ana')
  const news = [['team', [...left, ...restored]] as const, ['blue', moved] as const]
  const idsAtHome = new Set<string>()
  for (const order of [news, news.toReversed()]) {
    await openTestPc(t, libraries)
    take('team', [...made, ...gone])
    take('local', home)
    for (const [library, lines] of order) {
      take(library, lines)
      splitMovedEdits(getDb(), 'local')
      take(library, lines)
    }
    const everywhere = ['local', ...libraries].map(contents)
    assert.deepEqual(everywhere, [[['b', 'b']], [['b', 'b']], [['b', 'b']]])
    idsAtHome.add(getBlocks()[0].id)
  }
  // Each of a person's computers does so by itself.
  assert.equal(idsAtHome.size, 1)
})

test('what somebody moved to two libraries stays in both where others have changed it in the first', async (t) => {
  const libraries = ['blue', 'team']
  const desk = await openTestPc(t, libraries)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' })
  const made = writeLines('local', 'ana')
  moveBlock(id, 'team')
  const [moved] = writeLines('team', 'ana')
  writeLines('local', 'ana')
  const laptop = await openTestPc(t, libraries)
  take('local', made)
  moveBlock(id, 'blue')
  const [left, there] = [write('local', inHours(1)), write('blue', inHours(1))]

  await openTestPc(t)
  takeLine('team', moved, 'dan')
  updateBlock(id, { content: 'new' }, 'team')
  const edit = write('team', inHours(2)).map((line) => ({ ...line, memberId: 'dan' }))
  desk()
  take('team', edit)
  take('local', left)
  assert.deepEqual(take('blue', there), ['collision'])
  splitMovedEdits(getDb(), 'team')
  take('blue', there)
  const parted = writeLines('team', 'ana')
  laptop()
  take('team', [moved, ...edit, ...parted])
  for (const turn of [desk, laptop]) {
    turn()
    assert.deepEqual([contents('team'), contents('blue')], [[['b', 'new']], [['b', 'old']]])
  }
})

test('a prompt that was moved on leaves no copy where nobody has written in it', async (t) => {
  const libraries = ['blue', 'team']
  const ana = await openTestPc(t, libraries)
  const blocks = [{ type: 'Role', name: 'own', content: 'own' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const { id } = createPromptFromCode({
    name: 'p',
    description: '',
    tags: [],
    saveMode: 'dynamic',
    code,
  })
  writeLines('local', 'ana')
  movePrompt(id, 'blue')
  writeLines('local', 'ana')
  const made = writeLines('blue', 'ana')
  await openTestPc(t, libraries)
  for (const line of made) takeLine('blue', line, 'dan')
  movePrompt(id, 'team')
  const moved = writeLines('team', 'dan')

  // That it has left is heard later.
  ana()
  take('team', moved)
  splitMovedEdits(getDb(), 'blue')
  take('team', moved)
  assert.deepEqual([getPrompts('blue'), getPrompts('team').length], [[], 1])
})

test('a prompt that is given back keeps its own blocks, also where somebody wrote in one meanwhile', async (t) => {
  const ana = await openTestPc(t)
  const blocks = [{ type: 'Role', name: 'own', content: 'own' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const input = { name: 'p', description: '', tags: [], saveMode: 'dynamic' as const, code }
  const { id, blockRefs } = createPromptFromCode(input, 'team')
  const made = writeLines('team', 'ana')
  await openTestPc(t)
  for (const line of made) takeLine('team', line, 'dan')
  movePrompt(id, 'local')
  const left = writeLines('team', 'dan')
  movePrompt(id, 'team')
  const back = writeLines('team', 'dan')

  ana()
  updateBlock(blockRefs![0].blockId, { content: 'new' }, 'team')
  // Its own blocks leave before the prompt.
  for (const lines of [left.slice(0, 1), [...left.slice(1), ...back]]) {
    take('team', lines)
    splitMovedEdits(getDb(), 'team')
    assert.deepEqual([textsIn('team'), getBlocks('team').length], [{ p: 'new' }, 1])
  }
})

test('a comment that was deleted when its block was back goes, also where somebody had edited the block', async (t) => {
  const ana = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
  const [gone, kept] = ['gone', 'kept'].map(
    (content) => createNote('block', id, { content }, 'team')!,
  )
  const made = write('team', inHours(-4))
  await openTestPc(t)
  take('team', made)
  moveBlock(id, 'local')
  const left = write('team', inHours(-3))
  moveBlock(id, 'team')
  deleteNote(gone.id, 'team')
  const back = write('team', inHours(-2))
  ana()
  updateBlock(id, { name: 'c' }, 'team')
  write('team', inHours(-1))
  take('team', [...left, ...back])
  assert.deepEqual(
    getNotes('block', id, 'team').map((note) => note.id),
    [kept.id],
  )
})

test('a prompt that somebody had still edited when it was taken away is restored whole', async (t) => {
  const eva = await openTestPc(t)
  const blocks = [{ type: 'Role', name: 'own', content: 'own' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const input = { name: 'p', description: '', tags: [], saveMode: 'dynamic' as const, code }
  const { id } = createPromptFromCode(input, 'team')
  const made = writeLines('team', 'eva')
  await openTestPc(t)
  for (const line of made) takeLine('team', line, 'dan')
  movePrompt(id, 'local')
  const left = writeLines('team', 'dan')
  eva()
  updatePrompt(id, { tags: ['a'] }, 'team')
  const edit = writeLines('team', 'eva')
  for (const line of left) takeLine('team', line, 'eva')
  splitMovedEdits(getDb(), 'team')
  const parted = writeLines('team', 'eva')
  for (const first of [
    [...left, ...edit],
    [...edit, ...left],
  ]) {
    await openTestPc(t)
    take('team', [...made, ...first, ...parted])
    restoreDeletedItem('prompt', id)
    assert.deepEqual(textsIn('team'), { p: 'own', 'p (edited while it was moved)': 'own' })
  }
})

test('a prompt that was edited while it was deleted has its own blocks on everybody’s computers at once', async (t) => {
  await openTestPc(t)
  const blocks = [{ type: 'Role', name: 'own', content: 'own' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const input = { name: 'p', description: '', tags: [], saveMode: 'dynamic' as const, code }
  const { id } = createPromptFromCode(input, 'team')
  const made = write('team')
  deletePrompt(id, 'team')
  const deleted = write('team', inHours(1))
  await openTestPc(t)
  take('team', made)
  updatePrompt(id, { tags: ['a'] }, 'team')
  const edited = write('team', inHours(2))
  for (const lines of [
    [...deleted, ...edited],
    [...edited, ...deleted],
    [deleted[0], ...edited, ...deleted.slice(1)],
  ]) {
    await openTestPc(t)
    take('team', [...made, ...lines])
    assert.deepEqual(textsIn('team'), { p: 'own' })
    movePrompt(id, 'local')
    assert.deepEqual(textsIn('local'), { p: 'own' })
  }
})

test('what was taken away comes back with the newest words, also where they hadn’t been heard', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' }, 'team')
  const made = write('team', inHours(-4))
  updateBlock(id, { content: 'new' }, 'team')
  write('team', inHours(-3))
  updateBlock(id, { name: 'c' }, 'team')
  const back = write('team', inHours(-1))
  const payload = JSON.stringify({ kind: 'block', op: 'delete', id, row: {} })
  await openTestPc(t)
  take('team', [...made, { ...made[0], ts: inHours(-2), payload }, ...back])
  assert.deepEqual(contents('team'), [['c', 'new']])
})

test('who took an item home sees what others wrote in the team’s, also on top of each other', async (t) => {
  const eva = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old' }, 'team')
  const made = write('team', inHours(-4))
  moveBlock(id, 'local')
  const left = write('team', inHours(-3))
  await openTestPc(t)
  take('team', made)
  updateBlock(id, { content: 'new' }, 'team')
  const edited = write('team', inHours(-2))
  // Who writes last had heard of the edit before the move.
  await openTestPc(t)
  take('team', [...made, ...edited, ...left])
  updateBlock(id, { content: 'newest' }, 'team')
  const last = write('team')
  splitMovedEdits(getDb(), 'team')
  const parted = write('team')
  eva()
  take('team', [...last, ...parted])
  assert.deepEqual(contents('team'), [['b (edited while it was moved)', 'newest']])
  assert.deepEqual(contents('local'), [['b', 'old']])
})

test('of two who took an item home, the second one sees it too when the first gives it back', async (t) => {
  const ana = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'b' }, 'team')
  const made = write('team', inHours(-4))
  await openTestPc(t)
  take('team', made)
  moveBlock(id, 'local')
  const left = write('team', inHours(-3))
  moveBlock(id, 'team')
  const dans = [...left, ...write('team', inHours(-1))].map((line) => ({
    ...line,
    memberId: 'dan',
  }))
  ana()
  moveBlock(id, 'local')
  write('team', inHours(-2))
  take('team', dans)
  splitMovedEdits(getDb(), 'local')
  take('team', dans)
  assert.deepEqual([contents('team'), contents('local')], [[['b', 'b']], [['b', 'b']]])
})

for (const isOlder of [false, true]) {
  const when = isOlder ? 'before the mover heard of it' : 'meanwhile'
  test(`what was written in an item that was moved ${when} stays where it was, as a copy`, async (t) => {
    const desk = await openTestPc(t)
    const [edited, filed, remarked] = ['edited', 'filed', 'remarked'].map((name) =>
      createBlock({ type: 'Role', name, content: 'old' }),
    )
    const code = {
      brindlewickFormat: 'blocks/v1',
      blocks: ['own', 'other'].map((name) => ({ type: 'Role', name, content: name })),
    }
    const input = { description: '', tags: [] }
    const dynamic = { ...input, saveMode: 'dynamic', code: JSON.stringify(code) } as const
    const [renamed, rewritten] = ['renamed', 'rewritten'].map((name) =>
      createPromptFromCode({ ...dynamic, name }),
    )
    const files = [
      { path: 'a.md', text: 'a' },
      { path: 'b.md', text: 'b' },
    ]
    const text = { ...input, saveMode: 'static', kind: 'skill' } as const
    const skill = createPrompt({ ...text, name: 'skill', files })
    const [made] = writeAll()
    const laptop = await openTestPc(t)
    take('local', made)

    const move = () => {
      desk()
      for (const { id } of [edited, filed, remarked]) moveBlock(id, 'team')
      for (const { id } of [renamed, rewritten, skill]) movePrompt(id, 'team')
      return writeAll()
    }
    const write = () => {
      laptop()
      updateBlock(edited.id, { content: 'new' })
      setBlockArchived(filed.id, true)
      createNote('block', remarked.id, { content: 'remark' })
      updatePrompt(renamed.id, { name: 'other name' })
      updateBlock(rewritten.blockRefs![0].blockId, { content: 'new' })
      const [{ id, path }, second] = readFilesWithText(getDb(), skill.id)
      updatePrompt(skill.id, {
        files: [
          { id, path, text: 'new' },
          { id: second.id, path: second.path, text: second.text },
        ],
      })
      return writeAll()
    }
    const [edits] = isOlder ? write() : []
    const [left, moved] = move()
    const [laterEdits] = isOlder ? [] : write()
    laptop()
    // A pass may end after any line: a prompt's own blocks leave before it.
    for (const line of left) {
      take('local', [line])
      splitMovedEdits(getDb(), 'local')
    }
    const [parted] = writeAll()
    take('team', moved)
    desk()
    take('local', [...(edits ?? laterEdits), ...parted])

    for (const turn of [desk, laptop]) {
      turn()
      const ending = ' (edited while it was moved)'
      assert.deepEqual(textsIn('local'), {
        [`edited${ending}`]: 'new',
        [`remarked${ending}`]: 'old',
        [`other name${ending}`]: 'own, other',
        [`rewritten${ending}`]: 'new, other',
        [`skill${ending}`]: 'a.md: new, b.md: b',
      })
      assert.deepEqual(textsIn('team'), {
        ...{ edited: 'old', filed: 'old', remarked: 'old' },
        ...{ renamed: 'own, other', rewritten: 'own, other', skill: 'a.md: a, b.md: b' },
      })
      const copy = getBlocks().find(({ name }) => name.startsWith('remarked'))!
      assert.deepEqual(
        getNotes('block', copy.id).map(({ content }) => content),
        ['remark'],
      )
    }
  })
}

/** What stands in the blocks of a library, in those of its prompts, and in the files of its Skills. */
function textsIn(library: string): Record<string, string> {
  const blocks = getBlocks(library)
  const own = new Map(blocks.map(({ id, content }) => [id, content]))
  const texts = getPrompts(library).map(({ id, name, blockRefs }) => {
    const files = readFilesWithText(getDb(), id).map(({ path, text }) => `${path}: ${text}`)
    return [name, (blockRefs?.map(({ blockId }) => own.get(blockId)) ?? files).join(', ')]
  })
  const free = blocks.filter(({ scopedToPromptId }) => scopedToPromptId === null)
  return Object.fromEntries([...free.map(({ name, content }) => [name, content]), ...texts])
}
