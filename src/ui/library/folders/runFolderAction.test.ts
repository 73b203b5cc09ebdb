import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../../shared/items.ts'
import type { apiClient } from '../../foundation/api/apiClient.ts'
import { blockToEntry, promptToEntry } from '../entries/entries.ts'
import { testBlock, testPrompt } from '../entries/testItems.ts'
import { runFolderAction } from './runFolderAction.ts'

type Client = Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'items'>

/** Notes every call as a line; `answers` gives what some of them return. */
function recorder(answers: Record<string, unknown> = {}) {
  const calls: string[] = []
  const group = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          async (...args: unknown[]) => {
            const call = `${name}.${String(operation)} ${args.map((it) => JSON.stringify(it)).join(' ')}`
            calls.push(call)
            return answers[call] ?? { id: `new ${calls.length}` }
          },
      },
    )
  const names = ['blocks', 'prompts', 'folders', 'items']
  return {
    calls,
    client: Object.fromEntries(names.map((it) => [it, group(it)])) as unknown as Client,
  }
}

const folder = (id: string, parentId: string | null = null) =>
  ({ id, name: id, parentId, libraryId: 'local' }) as Folder
const FOLDERS = [folder('work'), folder('drafts', 'work'), folder('art')]
const NO_LISTS = { folders: FOLDERS, blocks: [], prompts: [] }

test('a move names what is refused, and leaves alone what would end up in itself', async () => {
  const move =
    'items.change {"items":[{"entityType":"block","id":"a","libraryId":"local"},{"entityType":"prompt","id":"p","libraryId":"local"}],"change":{"type":"move","folderId":"drafts"}}'
  const refused = { entityType: 'block', id: 'a', message: 'Block not found' }
  const { calls, client } = recorder({ [move]: { failed: [refused] } })
  const entries = [blockToEntry(testBlock('a')), promptToEntry(testPrompt('p'))]
  const action = { mode: 'move', entries, folders: [folder('work'), folder('art')] } as const

  const { done, failed } = await runFolderAction(action, { folderId: 'drafts' }, NO_LISTS, client)
  assert.deepEqual(failed, [{ item: entries[0], message: 'This block was deleted meanwhile.' }])
  assert.deepEqual(done.map(({ name }) => name).sort(), ['art', 'p', 'work'])
  assert.deepEqual(calls, [move, 'folders.update "art" {"parentId":"drafts"}'])
})

test('a folder is copied with all that is in it, parents first', async () => {
  const { calls, client } = recorder()
  const lists = {
    folders: FOLDERS,
    blocks: [testBlock('in work', { folderId: 'work' }), testBlock('elsewhere')],
    prompts: [testPrompt('in drafts', { folderId: 'drafts' })],
  }
  // Into itself: what is new there isn't copied again.
  const action = { mode: 'copy', entries: [], folders: [folder('work')] } as const
  await runFolderAction(action, { folderId: 'work' }, lists, client)
  assert.deepEqual(calls, [
    'folders.create {"name":"work (copy)","parentId":"work"} "local"',
    'folders.create {"name":"drafts","parentId":"new 1"} "local"',
    'blocks.copy "in work" {"name":"in work","folderId":"new 1"}',
    'prompts.copy "in drafts" {"name":"in drafts","folderId":"new 2"}',
  ])
})

test('what is copied uses what was copied along, with a folder or by itself', async () => {
  const folderId = 'art'
  const refs = ['role', 'elsewhere'].map((blockId) => ({
    blockId,
    includeName: false,
    includeType: false,
  }))
  const lists = {
    folders: FOLDERS,
    blocks: [testBlock('role', { folderId })],
    prompts: [
      testPrompt('set', { folderId, kind: 'set', promptIds: ['letter', 'skill'] }),
      testPrompt('skill', { folderId, kind: 'skill', skillFileCount: 1 }),
      testPrompt('letter', { folderId, saveMode: 'dynamic', blockRefs: refs }),
    ],
  }
  const { calls, client } = recorder()
  const action = { mode: 'copy', entries: [], folders: [folder(folderId)] } as const
  await runFolderAction(action, { folderId: null }, lists, client)
  assert.deepEqual(calls.slice(1), [
    'blocks.copy "role" {"name":"role","folderId":"new 1"}',
    'prompts.copy "letter" {"name":"letter","folderId":"new 1","copies":{"role":"new 2"}}',
    'prompts.copy "skill" {"name":"skill","folderId":"new 1","copies":{"role":"new 2","letter":"new 3"}}',
    'prompts.copy "set" {"name":"set","folderId":"new 1","copies":{"letter":"new 3","skill":"new 4"}}',
  ])

  calls.length = 0
  const entries = [...lists.prompts.map((it) => promptToEntry(it)), blockToEntry(lists.blocks[0]!)]
  await runFolderAction({ mode: 'copy', entries, folders: [] }, { folderId }, lists, client)
  assert.deepEqual(calls.slice(0, 2), [
    'blocks.copy "role" {"folderId":"art"}',
    'prompts.copy "letter" {"folderId":"art","copies":{"role":"new 1"}}',
  ])
})

test('a folder is neither moved nor copied into another library, not even in part', async () => {
  const lists = { ...NO_LISTS, folders: [...FOLDERS, { ...folder('team'), libraryId: 'team' }] }
  for (const mode of ['move', 'copy'] as const) {
    const { calls, client } = recorder()
    const action = { mode, entries: [], folders: [folder('work')] }
    const { failed } = await runFolderAction(action, { folderId: 'team' }, lists, client)
    assert.match(failed[0]?.message ?? '', /^That folder is in another library/)
    assert.deepEqual(calls, [])
  }
})

test('what lies in a chosen folder stays in it, and is copied once', async () => {
  const inside = testBlock('inside', { folderId: 'drafts' })
  const entries = [blockToEntry(inside), blockToEntry(testBlock('outside'))]
  const lists = { ...NO_LISTS, blocks: [inside] }
  const move =
    'items.change {"items":[{"entityType":"block","id":"outside","libraryId":"local"}],"change":{"type":"move","folderId":"art"}}'
  for (const [mode, expected] of [
    ['move', [move, 'folders.update "work" {"parentId":"art"}']],
    [
      'copy',
      [
        'blocks.copy "outside" {"folderId":"art"}',
        'folders.create {"name":"work (copy)","parentId":"art"} "local"',
        'folders.create {"name":"drafts","parentId":"new 2"} "local"',
        'blocks.copy "inside" {"name":"inside","folderId":"new 3"}',
      ],
    ],
  ] as const) {
    const { calls, client } = recorder({ [move]: { failed: [] } })
    const action = { mode, entries, folders: [folder('work')] }
    const { done } = await runFolderAction(action, { folderId: 'art' }, lists, client)
    assert.deepEqual(calls, expected)
    assert.equal(done.length, 3)
  }
})
