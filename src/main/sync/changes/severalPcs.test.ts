import assert from 'node:assert/strict'
import { readdirSync } from 'node:fs'
import { test } from 'node:test'
import {
  createBlock,
  deleteBlock,
  getBlock,
  getBlocks,
  getBlockVersions,
  setBlockArchived,
  updateBlock,
} from '../../library/blocks/blocks.ts'
import { deleteFolder } from '../../library/deleteFolder.ts'
import {
  createExpectedOutput,
  getExpectedOutputAttachment,
  getExpectedOutputs,
} from '../../library/expectedOutputs.ts'
import { createFolder, getFolders, updateFolder } from '../../library/folders.ts'
import { movePrompt } from '../../library/moves.ts'
import { createNote, getNotes } from '../../library/notes.ts'
import {
  createPrompt,
  deletePrompt,
  getPromptFilesWithText,
  getPrompts,
  updatePrompt,
} from '../../library/prompts/prompts.ts'
import {
  countVersionsOf,
  getPromptVersions,
  getVersionCounts,
  restorePromptVersion,
} from '../../library/prompts/promptVersions.ts'
import { createPromptFromCode } from '../../library/prompts/saveFromCode.ts'
import { purgeDeletedItems, restoreDeletedItem } from '../../library/recentlyDeleted.ts'
import { getDb } from '../../storage/database.ts'
import { readText } from '../../storage/encryption.ts'
import { attachmentsDir } from '../../storage/files.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { simultaneousEditNotifications } from '../answers/notifications.ts'
import { bindDeviceId } from '../store/deviceId.ts'
import { resend, resendEverything } from './items/outbox.ts'
import {
  byDan,
  inHours,
  type Line,
  openTestPc,
  orders,
  take,
  takeLine,
  write,
  writeLines,
} from './testPcs.ts'

const labels = { description: '', tags: [] }
const text = { ...labels, saveMode: 'static', staticText: 'x' } as const
const skill = { ...text, name: 's', kind: 'skill', skill: { name: 's' } } as const

test('who joins a team again knows their own edits, and finds them in the history once', async (t) => {
  await openTestPc(t)
  bindDeviceId(getDb(), { deviceId: 'a'.repeat(32) })
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one' }, 'team')
  const first = write('team', inHours(-2))
  updateBlock(id, { content: 'two' }, 'team')
  const lines = [...first, ...write('team', inHours(-1))]
  const before = getBlockVersions(id, 'team').length
  bindDeviceId(getDb(), { deviceId: 'e'.repeat(32) })
  getDb().exec('DELETE FROM sync_item_clock')
  take('team', lines)
  assert.equal(getBlockVersions(id, 'team').length, before)
  assert.deepEqual(simultaneousEditNotifications(), [])
})

test('who joins later has all of an item’s history, also where its first author is heard last', async (t) => {
  await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one' }, 'team')
  const [made] = write('team', inHours(-3))
  const first = byDan(made, made.ts, {})
  const eva = { deviceId: 'e'.repeat(32), memberId: 'eva' }
  const others = [
    { ...byDan(made, inHours(-2), { content: 'two' }), ...eva },
    { ...byDan(made, inHours(-1), {}), ...eva },
  ]
  // Dan's computer may send it again from an old copy, with the time of its save.
  const again = { ...first, ts: new Date(Date.parse(first.ts) - 5).toISOString() }
  await openTestPc(t)
  take('team', [...others, first, ...others, first, again])
  const history = getBlockVersions(id, 'team').map(({ content, authorId }) => [content, authorId])
  assert.deepEqual(history, [
    ['one', eva.deviceId],
    ['two', eva.deviceId],
    ['one', first.deviceId],
  ])
})

const say = (content: string) => (id: string) => updateBlock(id, { content }, 'team')
/** What is done to a block that says "one", each time by the next of three people. */
const HISTORIES = {
  'was put right again': [say('wrong'), say('one'), say('two')],
  'was filed': [(id: string) => setBlockArchived(id, true, 'team')],
  'was filed later on': [
    say('wrong'),
    say('one'),
    (id: string) => setBlockArchived(id, true, 'team'),
  ],
  'was sent again': [(id: string) => resend(getDb(), 'team', [{ kind: 'block', id }]), say('two')],
}

for (const [what, steps] of Object.entries(HISTORIES)) {
  test(`who joins later has the same history as all others of what ${what}`, async (t) => {
    t.mock.timers.enable({ apis: ['Date'], now: Date.parse(inHours(-9)) })
    const people = ['ana', 'dan', 'eva']
    const pcs: (() => void)[] = []
    for (const _ of people) pcs.push(await openTestPc(t))
    const lines: Line[] = []
    let id = ''
    const historyHere = () =>
      getBlockVersions(id, 'team').map(({ content, authorId }) => [content, authorId])
    for (const [turn, step] of [null, ...steps].entries()) {
      const by = people[turn % 3]
      pcs[turn % 3]()
      if (step) step(id)
      else id = createBlock({ type: 'Role', name: 'b', content: 'one' }, 'team').id
      t.mock.timers.tick(5)
      const news = writeLines('team', by)
      lines.push(...news)
      for (const [at, other] of people.entries()) {
        if (other === by) continue
        pcs[at]()
        for (const line of news) takeLine('team', line, other)
      }
      t.mock.timers.tick(60 * 60 * 1000)
    }
    const expected = historyHere()
    pcs[0]()
    assert.deepEqual(historyHere(), expected)
    for (const order of orders(people)) {
      await openTestPc(t)
      for (const person of order) {
        for (const line of lines.filter(({ memberId }) => memberId === person)) {
          takeLine('team', line, 'new')
        }
      }
      assert.deepEqual(historyHere(), expected, order.join())
    }
  })
}

test('words of which only others have told stay in the history', async (t) => {
  const ana = await openTestPc(t)
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one' }, 'team')
  const made = write('team', inHours(-3))
  await openTestPc(t)
  take('team', made)
  setBlockArchived(id, true, 'team')
  const filed = write('team', inHours(-2))
  ana()
  take('team', filed)
  updateBlock(id, { content: 'two' }, 'team')
  const changed = write('team', inHours(-1))
  await openTestPc(t)
  take('team', [...changed, ...filed])
  const contents = getBlockVersions(id, 'team').map(({ content }) => content)
  assert.deepEqual(contents, ['two', 'one'])
})

test('who joins later can bring back a Skill’s first files, also where somebody else passed them on', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse(inHours(-9)) })
  const files = (text: string) => [{ path: 'a.md', text }]
  const writeLater = () => {
    const lines = writeLines('team', 'ana')
    t.mock.timers.tick(60 * 60 * 1000)
    return lines
  }
  await openTestPc(t)
  const { id } = createPrompt({ ...skill, files: files('first') }, 'team')
  const made = writeLater()
  await openTestPc(t)
  take('team', made)
  resendEverything(getDb(), 'team')
  const sentAgain = writeLater()
  updatePrompt(id, { files: files('second') }, 'team')
  const changed = writeLater()
  await openTestPc(t)
  take('team', [...sentAgain, ...changed, ...made])
  const first = getPromptVersions(id, 'team').at(-1)!
  assert.equal(first.authorId, made[0].deviceId)
  restorePromptVersion(id, first.id, 'team')
  assert.equal(getPromptFilesWithText(id, 'team')?.[0].text, 'first')
})

test('what arrives before that to which it belongs finds its place', async (t) => {
  await openTestPc(t)
  const outer = createFolder({ name: 'outer', parentId: null })
  const inner = createFolder({ name: 'inner', parentId: outer.id })
  const marks = { rating: 3, favorite: true, folderId: inner.id }
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one', ...marks })
  updateBlock(id, { content: 'two' })
  const document = createPrompt({ ...text, name: 'd', format: 'markdown' })
  const files = [
    { path: 'a.md', text: 'file' },
    { path: 'd.md', documentId: document.id },
  ]
  createPrompt({ ...skill, files, folderId: outer.id })
  const code = {
    brindlewickFormat: 'blocks/v1',
    blocks: [{ type: 'Role', name: 'e', content: '' }],
  }
  const parts = { saveMode: 'dynamic', code: JSON.stringify(code) } as const
  createPromptFromCode({ ...labels, ...parts, name: 'p' })
  createNote('block', id, { content: 'note' })
  const attachment = { filename: 'a.txt', mimeType: 'text/plain', dataBase64: btoa('attached') }
  createExpectedOutput('block', id, { content: '', aiTool: '', aiModel: '', attachment })
  // A rating that an item was made with follows it.
  const lines = [...write('local'), ...write('local')]
  const byId = <Item extends { id: string }>(items: readonly Item[]) =>
    items.toSorted((a, b) => (a.id < b.id ? -1 : 1))
  const present = () => [
    byId(getFolders()),
    byId(getBlocks()).map((block) => [
      block,
      byId(getBlockVersions(block.id)),
      getNotes('block', block.id),
      getExpectedOutputs('block', block.id).map((output) => getExpectedOutputAttachment(output.id)),
    ]),
    byId(getPrompts()).map((prompt) => [
      prompt,
      byId(getPromptFilesWithText(prompt.id)!),
      byId(getPromptVersions(prompt.id)),
    ]),
  ]
  const expected = present()
  for (const order of [lines, lines.toReversed()]) {
    await openTestPc(t)
    take('local', order)
    assert.deepEqual(present(), expected)
  }
})

test('a prompt’s history has the texts that others wrote in its own blocks', async (t) => {
  await openTestPc(t)
  const block = (name: string) => ({ type: 'Role', name, content: `${name} 1` })
  const code = JSON.stringify({
    brindlewickFormat: 'blocks/v1',
    blocks: [block('b'), block('a')],
  })
  const { id, blockRefs } = createPromptFromCode(
    { ...labels, name: 'p', saveMode: 'dynamic', code },
    'team',
  )
  // In another order than they were made.
  const own = blockRefs!.toReversed()
  updatePrompt(id, { blockRefs: own }, 'team')
  const lines = write('team', inHours(-3))
  for (const [index, { blockId }] of own.entries()) {
    updateBlock(blockId, { content: `${'ab'[index]} 2` }, 'team')
    lines.push(...write('team', inHours(index - 2)))
  }
  await openTestPc(t)
  take('team', lines)

  const texts = () =>
    getPromptVersions(id, 'team').map(({ embeddedBlocks }) =>
      embeddedBlocks?.map(({ content }) => content).join(),
    )
  assert.deepEqual(texts(), ['a 2,b 2', 'a 2,b 1', 'a 1,b 1'])
  assert.equal(getVersionCounts('team').prompts[id], 3)
  assert.equal(countVersionsOf('prompt', [id], 'team').get(id), 3)
  for (const expected of ['a 2,b 1', 'a 1,b 1', 'a 2,b 2']) {
    const version = getPromptVersions(id, 'team')[texts().indexOf(expected)]!
    restorePromptVersion(id, version.id, 'team')
    assert.equal(texts()[0], expected)
    const present = own.map(({ blockId }) => getBlock(blockId, 'team')!.content)
    assert.equal(present.join(), expected)
  }

  // Who joins only now hears the last words, and of no edits.
  getDb().prepare('UPDATE blocks SET updated_at = ? WHERE id = ?').run(inHours(1), own[1]!.blockId)
  resendEverything(getDb(), 'team')
  const last = write('team')
  await openTestPc(t)
  take('team', last)
  assert.deepEqual(texts(), ['a 2,b 2'])
})

test('an edit of what waits for its folder leaves it there for the others', async (t) => {
  await openTestPc(t)
  const { id: folderId } = createFolder({ name: 'late', parentId: null }, 'team')
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'one', folderId }, 'team')
  const [folder, block] = write('team', inHours(-1))
  await openTestPc(t)
  take('team', [block])
  updateBlock(id, { content: 'two' }, 'team')
  const edit = write('team')
  await openTestPc(t)
  take('team', [folder, block, ...edit])
  const { content, folderId: place } = getBlock(id, 'team')!
  assert.deepEqual([content, place], ['two', folderId])
})

test('who files an item before its folder arrives isn’t overruled by that', async (t) => {
  await openTestPc(t)
  const folder = createFolder({ name: 'late', parentId: null }, 'team')
  const block = { type: 'Role', name: 'b', content: 'one', folderId: folder.id }
  const blocks = [createBlock(block, 'team'), createBlock(block, 'team')]
  const [late, ...others] = write('team', inHours(-2))
  await openTestPc(t)
  take('team', others)
  const mine = createFolder({ name: 'mine', parentId: null }, 'team')
  updateBlock(blocks[0].id, { folderId: mine.id }, 'team')
  updateBlock(blocks[0].id, { folderId: null }, 'team')
  take('team', [late])
  const places = blocks.map(({ id }) => getBlock(id, 'team')?.folderId)
  assert.deepEqual(places, [null, folder.id])
})

test('who deletes a folder changes nothing of what was archived in it', async (t) => {
  await openTestPc(t)
  const { id: folderId } = createFolder({ name: 'f', parentId: null }, 'team')
  const { id } = createBlock({ type: 'Role', name: 'b', content: 'old', folderId }, 'team')
  setBlockArchived(id, true, 'team')
  const [, block] = write('team', inHours(-2))
  await deleteFolder(folderId, {}, 'team')
  write('team')
  take('team', [byDan(block, inHours(-1), { content: 'new' })])
  const { content, folderId: place } = getBlock(id, 'team')!
  assert.deepEqual([content, place], ['new', null])
})

test('of folders put into each other, the one that is sent last comes to the top', async (t) => {
  await openTestPc(t)
  const [a, b] = ['a', 'b'].map((name) => createFolder({ name, parentId: null }, 'team'))
  const made = write('team', inHours(-1))
  const aInB = byDan(made[0], inHours(0.5), { parent_id: b.id })
  const parents = () => getFolders('team').map(({ parentId }) => parentId)

  updateFolder(b.id, { parentId: a.id }, 'team')
  take('team', [aInB])
  assert.deepEqual(parents(), [null, a.id], 'so far, Dan’s is the last')
  // This computer has seen Dan's time, so its line gets a later one.
  const bInA = write('team', inHours(0.6))
  assert.deepEqual(parents(), [b.id, null])
  await openTestPc(t)
  take('team', [...made, ...bInA, aInB])
  assert.deepEqual(parents(), [b.id, null])
})

test('of files with one path, the one that is sent last keeps it', async (t) => {
  await openTestPc(t)
  const files = [{ path: 'a.md', text: 'first' }]
  const { id } = createPrompt({ ...skill, files }, 'team')
  const made = write('team', inHours(-1))
  const paths = () => getPromptFilesWithText(id, 'team')!.map(({ path, text }) => [path, text])

  const more = [...files, { path: 'b.md', text: 'mine' }]
  updatePrompt(id, { files: more }, 'team')
  const content = { path: 'b.md', content: 'dan’s', bytes: 7 }
  const dans = byDan(made[1], inHours(2), content, 'other-file')
  take('team', [dans])
  assert.deepEqual(paths().slice(1), [
    ['b-2.md', 'dan’s'],
    ['b.md', 'mine'],
  ])
  // Dan's clock is ahead by more than is believed.
  const mine = write('team', inHours(1))
  const settled = [
    ['a.md', 'first'],
    ['b-2.md', 'mine'],
    ['b.md', 'dan’s'],
  ]
  assert.deepEqual(paths(), settled)
  await openTestPc(t)
  take('team', [...made, dans, ...mine])
  assert.deepEqual(paths(), settled)
  take('team', [{ ...dans, ts: inHours(3), payload: dans.payload.replace('upsert', 'delete') }])
  assert.deepEqual(paths().at(-1), ['b.md', 'mine'], 'the path is free again')
})

test('a Skill keeps the words of every edit of its files', async (t) => {
  await openTestPc(t)
  const files = [{ path: 'a.md', text: 'mine' }]
  const { id } = createPrompt({ ...skill, files }, 'team')
  const [, file] = write('team')
  const edit = (content: string, hours: number) =>
    byDan(file, inHours(hours), { content, bytes: content.length })
  assert.deepEqual(take('team', [edit('older', -1), edit('newer', 1)]), ['outranked', 'applied'])
  const texts = getDb()
    .prepare('SELECT content FROM prompt_file_versions')
    .all()
    .map(({ content }) => readText(String(content)))
  assert.deepEqual(new Set(texts), new Set(['mine', 'older', 'newer']))
  assert.equal(getPromptVersions(id, 'team').length, 2)
})

test('a file has to fit its Skill', async (t) => {
  await openTestPc(t)
  const made = createPrompt({ ...skill, files: [{ path: 'a.md', text: '' }] }, 'team')
  const document = createPrompt({ ...text, name: 'd', format: 'markdown' }, 'team')
  const other = createPrompt(skill, 'team')
  const block = createBlock({ type: 'Role', name: 'b', content: '' }, 'team')
  const file = write('team').find(({ payload }) => payload.includes('skillFile'))!
  const link = { kind: 'link', content: null, bytes: 0, linked_prompt_id: block.id }
  const moved = byDan(file, inHours(1), { prompt_id: other.id })
  const ofDocument = byDan(file, inHours(1), { prompt_id: document.id }, 'new')
  const toBlock = byDan(file, inHours(1), link, 'new')
  assert.deepEqual(take('team', [moved, ofDocument, toBlock]), ['rejected', 'rejected', 'rejected'])
  assert.equal(getPromptFilesWithText(made.id, 'team')?.length, 1)
})

test('what a folder may have lost is sent again, and counts as no edit', async (t) => {
  await openTestPc(t)
  createBlock({ type: 'Role', name: 'b', content: 'one', rating: 3 }, 'team')
  const deleted = createBlock({ type: 'Role', name: 'd', content: '' }, 'team')
  const gone = createFolder({ name: 'gone', parentId: null }, 'team')
  write('team', inHours(-2))
  write('team', inHours(-2))
  deleteBlock(deleted.id, 'team')
  await deleteFolder(gone.id, {}, 'team')
  write('team', inHours(-1))
  resendEverything(getDb(), 'team')
  const again = write('team', inHours(1)).map(({ payload, ts }) => {
    const { kind, op } = JSON.parse(payload)
    return [kind, op, ts < inHours(0.5)]
  })
  assert.deepEqual(again.sort(), [
    ['block', 'delete', true],
    ['block', 'upsert', true],
    ['folder', 'delete', true],
    ['rating', 'upsert', true],
  ])
})

test('what was removed for good with its item isn’t deleted elsewhere', async (t) => {
  await openTestPc(t)
  const files = [{ path: 'a.md', text: '' }]
  const { id } = createPrompt({ ...skill, files }, 'team')
  createNote('prompt', id, { content: 'note' }, 'team')
  write('team', inHours(-2))
  deletePrompt(id, 'team')
  write('team', inHours(-1))
  await purgeDeletedItems([{ entityType: 'prompt', id }])
  // Somebody else may have restored it by now.
  resendEverything(getDb(), 'team')
  const kinds = write('team').map(({ payload }) => JSON.parse(payload).kind)
  assert.deepEqual(kinds, ['prompt'])
})

test('what moves to another library takes its text along, and can be brought back whole', async (t) => {
  await openTestPc(t)
  const code = {
    brindlewickFormat: 'blocks/v1',
    blocks: [{ type: 'Role', name: 'e', content: '' }],
  }
  const parts = { saveMode: 'dynamic', code: JSON.stringify(code) } as const
  const { id } = createPromptFromCode({ ...labels, ...parts, name: 'p' }, 'team')
  const made = write('team', inHours(-1))
  movePrompt(id, 'local')
  const left = write('team')
  assert.deepEqual(
    left.map(({ payload }) => JSON.parse(payload).row),
    [{}, {}],
  )
  for (const order of [left, left.toReversed()]) {
    await openTestPc(t)
    take('team', [...made, ...order])
    assert.deepEqual(getBlocks('team'), [])
    restoreDeletedItem('prompt', id)
    assert.equal(getBlocks('team').length, 1)
  }
})

test('a file comes and goes with the transaction of its expected output', async (t) => {
  await openTestPc(t)
  const { id } = createPrompt({ ...text, name: 'p' }, 'team')
  const attachment = { filename: 'a.txt', mimeType: 'text/plain', dataBase64: btoa('one') }
  const output = { content: '', aiTool: 'chat', aiModel: 'm', attachment }
  const { id: outputId } = createExpectedOutput('prompt', id, output, 'team')!
  const line = write('team', inHours(-3)).at(-1)!
  const change = (hours: number, part: object) => ({
    ...byDan(line, inHours(hours), {}),
    payload: JSON.stringify({ ...JSON.parse(line.payload), ...part }),
  })
  const fileText = () => getExpectedOutputAttachment(outputId, 'team')?.data.toString()
  const files = () => readdirSync(attachmentsDir()).length

  const other = change(-2, { attachments: [{ ...attachment, ref: '', dataBase64: btoa('two') }] })
  const undone = () =>
    withTransaction(getDb(), () => {
      take('team', [other])
      throw new Error('undone')
    })
  assert.throws(undone, /undone/)
  assert.deepEqual([fileText(), files()], ['one', 1])
  take('team', [other])
  assert.deepEqual([fileText(), files()], ['two', 1])
  take('team', [change(-1, { attachments: undefined })])
  assert.deepEqual([fileText(), files()], ['two', 1], 'Dan’s computer has lost the file')
  take('team', [change(0, { op: 'delete', row: {} })])
  assert.equal(files(), 0)
})

test('each version of a colleague’s Skill brings back the files that it had', async (t) => {
  const saves = [
    [{ path: 'a.md', text: 'A' }],
    [
      { path: 'a.md', text: 'new' },
      { path: 'b.md', text: 'B' },
    ],
    [{ path: 'b.md', text: 'B' }],
  ]
  await openTestPc(t)
  const { id } = createPrompt({ ...skill, files: saves[0] }, 'team')
  const lines = write('team', inHours(-4))
  updatePrompt(id, { staticText: 'y', files: saves[1] }, 'team')
  lines.push(...write('team', inHours(-3)))
  // Only a file goes.
  updatePrompt(id, { files: saves[2] }, 'team')
  lines.push(...write('team', inHours(-2)))
  await openTestPc(t)
  take('team', lines)
  updatePrompt(id, { files: [] }, 'team')
  const [, ...colleagues] = getPromptVersions(id, 'team')
  for (const [at, version] of colleagues.entries()) {
    restorePromptVersion(id, version.id, 'team')
    const restored = getPromptFilesWithText(id, 'team')?.map(({ path, text }) => ({ path, text }))
    assert.deepEqual(restored, saves.at(-1 - at))
  }

  updatePrompt(id, { staticText: 'z' }, 'team')
  const late = byDan(lines[1], inHours(-3.5), { path: 'late.md' }, 'late')
  take('team', [late])
  const version = getPromptVersions(id, 'team').find(({ createdAt }) => createdAt === late.ts)
  assert.equal(version?.staticText, text.staticText)
})
