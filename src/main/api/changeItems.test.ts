import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block, Folder, Library, ListedBlock, Prompt } from '../../shared/items.ts'
import type { ItemsChange, ItemsChangeResult } from '../../shared/schemas/itemChanges.ts'
import { openTestApi } from './testApi.ts'

const PROMPT = { name: 'Ask', description: '', tags: [], saveMode: 'dynamic' }

test('one request changes many items, and names those that it is refused', async (t) => {
  const { call } = await openTestApi(t)
  const create = async <Item>(path: string, body: object) =>
    (await call<Item>('renderer', `POST ${path}`, body)).body
  const addBlock = (name: string, tags: string[] = []) =>
    create<Block>('/blocks', { type: 'Task', name, content: name, tags })
  const ref = (entityType: 'block' | 'prompt', { id }: { id: string }) => ({ entityType, id })
  async function change(change: ItemsChange, ...items: { entityType: string; id: string }[]) {
    const answer = await call<ItemsChangeResult>('renderer', 'POST /items/change', {
      items,
      change,
    })
    assert.equal(answer.status, 200, answer.message)
    return answer.body.failed
  }
  const listed = async (query = '') =>
    (await call<ListedBlock[]>('renderer', `GET /blocks${query}`)).body

  const blocks = [await addBlock('a', ['x', 'y']), await addBlock('b', ['x']), await addBlock('c')]
  const refs = blocks.map((block) => ref('block', block))
  const gone = { entityType: 'prompt', id: 'gone' }
  const folder = await create<Folder>('/folders', { name: 'f', parentId: null })

  const refused = await change({ type: 'move', folderId: folder.id }, refs[0]!, gone, refs[1]!)
  assert.deepEqual(refused, [{ ...gone, message: 'Prompt not found' }])
  await change({ type: 'removeTag', tag: 'x' }, ...refs)
  const seen = (await listed()).map(({ type, folderId, tags }) => ({ type, folderId, tags }))
  assert.deepEqual(seen, [
    { type: 'Task', folderId: folder.id, tags: ['y'] },
    { type: 'Task', folderId: folder.id, tags: [] },
    { type: 'Task', folderId: null, tags: [] },
  ])

  await change({ type: 'archive' }, ...refs)
  await change({ type: 'unarchive' }, refs[1]!)
  assert.deepEqual([(await listed()).length, (await listed('?archived=true')).length], [1, 2])
  const spared = await change({ type: 'delete', onlyArchived: true }, ...refs)
  assert.deepEqual(
    spared.map(({ id, code }) => [id, code]),
    [[blocks[1]!.id, 'RESTORED_MEANWHILE']],
  )
  await change({ type: 'delete' }, ...refs)
  await change({ type: 'undelete' }, refs[1]!, refs[2]!)
  assert.deepEqual(
    (await listed()).map(({ name }) => name),
    ['b'],
  )

  // A prompt takes its block along, which is then only filed where it was wanted.
  const team = await create<Library>('/libraries', { name: 'Team' })
  const there = await create<Folder>(`/folders?libraryId=${team.id}`, { name: 't', parentId: null })
  const blockRefs = [{ blockId: blocks[1]!.id, includeName: true, includeType: false }]
  const prompt = await create<Prompt>('/prompts', { ...PROMPT, blockRefs })
  const into = { type: 'move', folderId: there.id, libraryId: team.id } as const
  assert.deepEqual(await change(into, refs[1]!, ref('prompt', prompt)), [])
  const [moved] = await listed(`?libraryId=${team.id}`)
  assert.deepEqual([moved?.id, moved?.folderId], [blocks[1]!.id, there.id])

  // Alone, the block can't leave the prompt that uses it.
  const back = await change({ type: 'move', folderId: null, libraryId: 'local' }, refs[1]!)
  assert.deepEqual(
    back.map(({ code }) => code),
    ['CROSS_LIBRARY_REF'],
  )
})

test('what was deleted by one request comes back with each prompt that uses it, or all at once', async (t) => {
  const { call } = await openTestApi(t)
  const create = async (path: string, body: object) =>
    (await call<{ id: string }>('renderer', `POST ${path}`, body)).body.id
  const change = async (items: readonly object[], type: 'delete' | 'undelete') =>
    (await call<ItemsChangeResult>('renderer', 'POST /items/change', { items, change: { type } }))
      .body.failed
  const blocks: object[] = []
  const prompts: object[] = []
  for (let count = 0; count < 40; count += 1) {
    const blockId = await create('/blocks', { type: 'Task', name: 'Costs', content: 'Low' })
    const blockRefs = [{ blockId, includeName: false, includeType: false }]
    blocks.push({ entityType: 'block', id: blockId })
    prompts.push({ entityType: 'prompt', id: await create('/prompts', { ...PROMPT, blockRefs }) })
  }
  const live = async () => (await call<ListedBlock[]>('renderer', 'GET /blocks')).body.length
  assert.deepEqual(await change([...blocks, ...prompts], 'delete'), [])
  assert.deepEqual(await change([prompts[0]!], 'undelete'), [])
  assert.equal(await live(), 1)
  // Those that have come back with their prompts by then aren't missed.
  assert.deepEqual(await change([...prompts, ...blocks], 'undelete'), [])
  assert.equal(await live(), 40)
})
