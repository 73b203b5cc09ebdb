import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../../shared/items.ts'
import type { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { blockToEntry, promptToEntry } from '../entries/entries.ts'
import { testBlock, testPrompt } from '../entries/testItems.ts'
import { runInLibrary, runIntoLibrary } from './runFolderAction.ts'

type Client = Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'libraries'>

/** Notes every call as a line; `answers` gives what some of them return, or an error to throw. */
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
            const answer = answers[call]
            if (answer instanceof Error) throw answer
            return answer ?? { id: `new ${calls.length}` }
          },
      },
    )
  const names = ['blocks', 'prompts', 'folders', 'libraries']
  return {
    calls,
    client: Object.fromEntries(names.map((it) => [it, group(it)])) as unknown as Client,
  }
}

const folder = (id: string, parentId: string | null = null) =>
  ({ id, name: id, parentId, libraryId: 'local' }) as Folder
const FOLDERS = [folder('work'), folder('drafts', 'work'), folder('art')]
const NO_LISTS = { folders: FOLDERS, blocks: [], prompts: [] }

test('a move goes on after a failure, and leaves alone what would end up in itself', async () => {
  const { calls, client } = recorder({
    'blocks.update "a" {"folderId":"drafts"}': new ApiError('You can only read this library.'),
  })
  const entries = [blockToEntry(testBlock('a')), promptToEntry(testPrompt('p'))]
  const action = { mode: 'move', entries, folders: [folder('work'), folder('art')] } as const

  const { done, problem } = await runInLibrary(action, 'drafts', NO_LISTS, client)
  assert.equal(problem, 'You can only read this library.')
  assert.deepEqual([...done].sort(), ['folder:art', 'folder:work', 'prompt:p'])
  assert.deepEqual(calls, [
    'blocks.update "a" {"folderId":"drafts"}',
    'prompts.update "p" {"folderId":"drafts"}',
    'folders.update "art" {"parentId":"drafts"}',
  ])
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
  await runInLibrary(action, 'work', lists, client)
  assert.deepEqual(calls, [
    'folders.create {"name":"work (copy)","parentId":"work"} "local"',
    'folders.create {"name":"drafts","parentId":"new 1"}',
    'blocks.copy "in work" {"name":"in work","folderId":"new 1"}',
    'prompts.copy "in drafts" {"name":"in drafts","folderId":"new 2"}',
  ])
})

test('into another library, a block that came along with its prompt is only filed', async () => {
  const { calls, client } = recorder({
    'libraries.movePrompt "p" "team" "shelf" true': { movedBlocks: [{ id: 'used' }] },
    'libraries.moveBlock "stuck" "team" "shelf"': new ApiError('Another prompt needs it.'),
  })
  const entries = [
    ...['used', 'free', 'stuck', 'last'].map((name) => blockToEntry(testBlock(name))),
    promptToEntry(testPrompt('p')),
  ]
  const { done, problem } = await runIntoLibrary(entries, 'team', 'shelf', NO_LISTS, client)
  assert.equal(problem, 'Another prompt needs it.')
  assert.deepEqual([...done], ['prompt:p', 'block:used', 'block:free'])
  assert.deepEqual(calls, [
    'libraries.movePrompt "p" "team" "shelf" true',
    'blocks.update "used" {"folderId":"shelf"}',
    'libraries.moveBlock "free" "team" "shelf"',
    'libraries.moveBlock "stuck" "team" "shelf"',
  ])
})
