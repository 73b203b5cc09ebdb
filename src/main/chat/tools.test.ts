import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildInterface } from '../../../scripts/build.js'
import { GivenItems } from '../../shared/chat/tools/GivenItems.ts'
import { LIBRARY_TOOLS } from '../../shared/chat/tools/table.ts'
import { planChatTools } from './tools.ts'

/** Every tool finds in it what it needs for a request. */
const INPUT = {
  ...{ id: 'x', ids: ['x'], entityId: 'x', folderId: 'x', libraryId: 'x', promptIds: ['x'] },
  ...{
    entityType: 'prompt',
    itemType: 'block',
    name: 'x',
    tags: ['x'],
    skillMd: 'x',
    recursive: true,
  },
}

test('no tool changes the library without the person’s yes, and each does with it', async () => {
  const plan = planChatTools({
    ...{ provider: 'anthropic', model: 'claude-opus-5', mode: 'full', loaded: [] },
    ...{ localOn: new Set(), routingTexts: [] },
  })
  for (const isAllowed of [false, true]) {
    const changed = new Set<string>()
    let running = ''
    const tools = plan!.build(
      async (path, init) => {
        // A prompt is resolved with the answers that are sent, and stays as it is.
        if (init && !path.endsWith('/resolve')) changed.add(running)
        return { format: 'set', runtime: [], missing: [] }
      },
      new GivenItems(),
      { approve: async () => isAllowed, onStart() {}, onDone() {}, onLoad() {} },
    )
    for (const { name, input } of LIBRARY_TOOLS) {
      running = name
      const known = Object.entries(INPUT).filter(([field]) => field in input.shape)
      await tools.find((tool) => tool.name === name)!.run(Object.fromEntries(known), 'call')
    }
    const writing = LIBRARY_TOOLS.filter(({ access }) => access === 'write')
    assert.deepEqual([...changed], isAllowed ? writing.map(({ name }) => name) : [])
  }
})

test('a question about the application is answered from its guides', async () => {
  // What the guides are searched by is built with it.
  await buildInterface()
  const plan = planChatTools({
    ...{ provider: 'local', model: 'small', mode: 'off', loaded: [] },
    ...{ localOn: new Set(['guides']), routingTexts: ['How do I restore a backup?'] },
  })
  const calls: string[] = []
  const [tool] = plan!.build(async () => null, new GivenItems(), {
    approve: async () => false,
    onStart() {},
    onDone: (_id, { label }) => calls.push(label),
    onLoad() {},
  })
  const { text } = await tool!.run({ question: 'How do I restore a backup?' }, 'call')
  assert.match(text, /^Guide sections for "How do I restore a backup\?":\n\n## \S/)
  assert.deepEqual(calls, ['Searched the guides for "How do I restore a backup?"'])
})
