import assert from 'node:assert/strict'
import { createHash, randomBytes } from 'node:crypto'
import { test } from 'node:test'
import { z } from 'zod'
import { GivenItems } from './GivenItems.ts'
import { mcpToolsFor } from './outsideTools.ts'
import { needsInputMessage } from './promptOutput.ts'
import { SKILL_ZIP_TOOL } from './skills.ts'
import { LIBRARY_TOOLS } from './table.ts'
import { type ApiRequest, LibraryToolError, runLibraryTool } from './tool.ts'

test('each level of access has its tools', () => {
  const names = (tools: readonly { name: string }[]) => tools.map(({ name }) => name)
  const reading = LIBRARY_TOOLS.filter(({ access }) => access === 'read')
  const others = ['search_guides', 'get_skill_zip']
  assert.deepEqual(names(mcpToolsFor('off')), others)
  assert.deepEqual(names(mcpToolsFor('read-only')), [...names(reading), ...others])
  assert.deepEqual(names(mcpToolsFor('full')), [...names(LIBRARY_TOOLS), ...others])
  for (const { name, input } of mcpToolsFor('full')) {
    const schema = z.toJSONSchema(input, { io: 'input', target: 'draft-7' })
    assert.ok(JSON.stringify(schema).length > 20, name)
  }
})

for (const [name, input, expected] of [
  [
    'create_block',
    { type: 'T', name: 'N', content: '', libraryId: 'a b' },
    ['POST /blocks?libraryId=a%20b {"type":"T","name":"N","content":""}'],
  ],
  [
    'delete_folder',
    { id: 'f', recursive: true },
    [
      ...['GET /folders', 'GET /folders', 'GET /blocks', 'GET /prompts'],
      'DELETE /folders/f?recursive=true {"contents":{"folders":[],"blocks":[],"prompts":[]}}',
    ],
  ],
  ['delete_folder', { id: 'f' }, ['GET /folders', 'DELETE /folders/f']],
  ['search', {}, ['GET /search']],
  [
    'search',
    { offset: 0, tags: ['a', 'b c'], folderId: null, includeArchived: false },
    ['GET /search?tags=a&tags=b+c&folderId=null&includeArchived=false&offset=0'],
  ],
  [
    'resolve_prompt',
    { id: 'p', useDefaults: false },
    ['GET /prompts/p', 'POST /prompts/p/resolve {"useDefaults":false}'],
  ],
  [
    'add_tags',
    { itemType: 'block', id: 'b', tags: [' URGENT ', 'New', 'New'] },
    ['GET /blocks/b', 'PATCH /blocks/b {"tags":["urgent","New"],"began":{"tags":["urgent"]}}'],
  ],
  [
    'remove_tags',
    { itemType: 'prompt', id: 'p', tags: ['URGENT'] },
    ['GET /prompts/p', 'PATCH /prompts/p {"tags":[],"began":{"tags":["urgent"]}}'],
  ],
  ['update_prompt', { id: 'p', name: 'N' }, ['GET /prompts/p', 'PATCH /prompts/p {"name":"N"}']],
  ['create_prompt_set', { name: 'S' }, []],
  [
    'create_prompt_set',
    { name: 'S', promptIds: [] },
    [
      'POST /prompts {"name":"S","promptIds":[],"description":"","tags":[],"saveMode":"dynamic","format":"set"}',
    ],
  ],
  [
    'create_prompt_set',
    { name: 'S', steps: [{ promptId: 'p', includeName: false }], tags: ['t'] },
    [
      'POST /prompts {"name":"S","promptSteps":[{"promptId":"p","includeName":false}],"description":"","tags":["t"],"saveMode":"dynamic","format":"set"}',
    ],
  ],
  ['update_prompt_set', { id: 'p', name: 'S' }, ['GET /prompts/p']],
  ['move_to_library', { entityType: 'block', id: 'b', libraryId: 'l', includeBlocks: false }, []],
] as [string, object, string[]][]) {
  test(`${name} asks the API for ${expected.join(', then ') || 'nothing'}`, async () => {
    const asked: string[] = []
    await run(name, input, async (path, init) => {
      asked.push([init?.method ?? 'GET', path, init?.body].filter(Boolean).join(' '))
      return { tags: ['urgent'], format: 'standard', runtime: [], missing: [], text: '' }
    })
    assert.deepEqual(asked, expected)
  })
}

test('every tool that changes something refuses by name what it doesn’t know', async () => {
  for (const tool of mcpToolsFor('full').filter(({ access }) => access === 'write')) {
    const given = new GivenItems()
    const call = given.begin(tool, { id: 'x', colour: 'red' }, async (path, init) => {
      assert.equal(init, undefined, `${tool.name}: ${path}`)
      return { id: 'x', colour: 'green' }
    })
    const { text, isError } = await call.run()
    assert.match(text, new RegExp(`^${tool.name} has no field .*\`colour\`, so nothing was done`))
    assert.equal(isError, true)
  }
})

test('a tool that reads answers without what it doesn’t know, and says so', async () => {
  const tool = mcpToolsFor('full').find(({ name }) => name === 'list_blocks')!
  const call = new GivenItems().begin(tool, { limit: 5 }, async () => [])
  assert.deepEqual(await call.run(), {
    text: '[]',
    note: 'list_blocks has no field `limit`: this is the answer without it.',
  })
})

test('a search that finds nothing for several words says why', async () => {
  const tool = mcpToolsFor('read-only').find(({ name }) => name === 'search')!
  const noteOn = async (query: string, total: number) => {
    const call = new GivenItems().begin(tool, { query, sort: 'name' }, async () => ({ total }))
    return (await call.run()).note?.split('\n').length
  }
  // Beside the one about the field that there isn't.
  assert.equal(await noteOn('review pull request', 0), 2)
  assert.equal(await noteOn('review pull request', 1), 1)
  assert.equal(await noteOn(' review ', 0), 1)
})

test('a prompt that still asks for something gives no text', async () => {
  const who = { name: 'who', hasDefault: true, default: 'Ana' }
  const runtime = [{ ...who, name: 'answered' }, who]
  const resolved = { text: 'Dear Ana', format: 'standard', runtime, maxCharCount: 5 }
  const resolve = async (more: object) =>
    JSON.parse(
      (await run('resolve_prompt', { id: 'p' }, async () => ({ ...resolved, ...more }))).text,
    )
  const asking = await resolve({ missing: ['who'] })
  assert.deepEqual([Object.keys(asking), asking.needsInput], [['needsInput', 'message'], [who]])
  const charLimit = { limit: 5, characters: 1205, over: 1200 }
  const { text, warning } = await resolve({ missing: [], charLimit })
  assert.equal(text, 'Dear Ana')
  assert.match(warning, /is 1,205 characters, 1,200 over this prompt's 5-character limit/)
})

test('the steps of a set that can’t run are marked, and lists hold only what was asked for', async () => {
  const steps = [
    { step: 1, kind: 'static' },
    { step: 2, status: 'removed' },
  ]
  const prompts = [
    { id: 'a', kind: 'prompt' },
    { id: 'b', kind: 'set', format: 'set' },
  ]
  const ask = async (name: string, input: object) => {
    const answers = { '/prompts': prompts, '/prompts/b': prompts[1], '/prompts/b/steps': steps }
    const { text } = await run(name, input, async (path) => answers[path as '/prompts'])
    return JSON.parse(text)
  }
  assert.deepEqual((await ask('get_prompt_set', { id: 'b' })).steps, [
    { step: 1, kind: 'Static Prompt' },
    { step: 2, missing: true },
  ])
  assert.deepEqual(await ask('list_prompts', { kind: 'set' }), [prompts[1]])
  assert.deepEqual(await ask('list_prompts', { format: 'standard' }), [prompts[0]])
})

test('no change is told as done when the library refuses it', async () => {
  const ids = { id: 'x', ids: ['x'], entityId: 'x', folderId: 'x', libraryId: 'x' }
  const input = { ...ids, itemType: 'block', entityType: 'prompt', promptIds: [], tags: ['x'] }
  const refuse: ApiRequest = async (_path, init) => {
    if (init) throw new LibraryToolError(403, 'This library is read-only.')
    return { format: 'set' }
  }
  for (const tool of LIBRARY_TOOLS.filter(({ access }) => access === 'write')) {
    const known = Object.entries(input).filter(([field]) => field in tool.input.shape)
    const { isError, text } = await runLibraryTool(tool, Object.fromEntries(known), refuse)
    assert.ok(isError && text.endsWith('This library is read-only.'), `${tool.name}: ${text}`)
  }
})

test('a model hears the library’s own refusals, and nothing of what broke inside', async () => {
  const failing = (error: Error) => run('get_block', { id: 'b' }, () => Promise.reject(error))
  assert.equal(
    (await failing(new LibraryToolError(404, 'Block not found'))).text,
    'Block not found',
  )
  assert.deepEqual(await failing(new Error('/home/ana/library.db')), {
    text: 'Unexpected error',
    isError: true,
  })
  // A folder's name in place of its id would find nothing, as if there were nothing.
  const search = await run('search', { folderId: 'Work' }, async () => [])
  assert.equal(search.text, 'Folder not found')
})

test('many moves go on after a refusal, and stop at the hourly limit', async () => {
  const move = (ids: string[], status: number) =>
    run('move_items_to_folder', { itemType: 'block', ids, folderId: null }, async (path) => {
      if (path === '/blocks/c') throw new LibraryToolError(status, 'No.')
    })
  const refused = [{ id: 'c', reason: 'No.' }]
  assert.deepEqual(JSON.parse((await move(['a', 'a', 'c', 'd'], 404)).text), {
    moved: 2,
    movedIds: ['a', 'd'],
    refused,
  })
  assert.deepEqual(JSON.parse((await move(['a', 'c', 'd'], 429)).text).notTried, ['d'])
  assert.deepEqual(await move(['c'], 404), { text: 'Nothing was moved. No.', isError: true })
})

test('what a prompt still needs is asked for in sentences', () => {
  const variable = (name: string, more = {}) => ({
    name,
    hasDefault: false,
    default: null,
    ...more,
  })
  assert.equal(
    needsInputMessage([
      variable('who'),
      variable('tone', { hasDefault: true, default: 'x', choices: ['x'], choicesOnly: true }),
      variable('team', { choices: ['y'], choicesOnly: false }),
    ]),
    'This prompt asks for some values each time it is used. Ask the user for: "who", "team". "tone" has a default (see `default`): confirm with the user or replace. "tone" must be one of the values in `choices`: offer those to the user. "team" has suggested values in `choices`: offer them, though the user may give another value. Then call resolve_prompt again with the same id and `values` (variable name to text), or `useDefaults: true` to accept the defaults.',
  )
})

test('a Skill’s zip is only handed on when it arrived whole', async () => {
  const bytes = randomBytes(100_000)
  const sha256 = createHash('sha256').update(bytes).digest('hex').toUpperCase()
  const zip = (headers: Record<string, string>) =>
    runLibraryTool(
      SKILL_ZIP_TOOL,
      { id: 's' },
      async () => null,
      async () => ({
        bytes,
        header: (name) => headers[name] ?? null,
      }),
    )
  const name = { 'Content-Disposition': 'attachment; filename="s.zip"' }
  const whole = JSON.parse((await zip({ ...name, 'X-Content-SHA256': sha256 })).text)
  assert.deepEqual([whole.filename, whole.size], ['s.zip', 100_000])
  assert.ok(Buffer.from(whole.contentBase64, 'base64').equals(bytes))
  assert.match((await zip({ ...name, 'X-Content-SHA256': 'x' })).text, /checksums differ/)
  assert.match((await zip(name)).text, /can't be trusted/)
})

async function run(name: string, input: object, request: ApiRequest) {
  const tool = LIBRARY_TOOLS.find((one) => one.name === name)!
  return runLibraryTool(tool, tool.input.parse(input), request)
}
