/*
 * Sends requests to the API's routes and checks the status, message, body and headers that come
 * back. Each test opens a test API of its own with openTestApi, fills it mostly through create,
 * and then asks as the renderer, the extension or mcp, since one route can answer these clients
 * differently. Where a test needs a setting, a library rule, an AI run or an app start, it calls
 * the storage or library function directly instead of a route. Steps within a test build on one
 * another, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Block, BlockVersion, Folder, Library, ListNews, Prompt } from '../../shared/items.ts'
import type { LibrariesOverview } from '../../shared/schemas/libraries.ts'
import type { NotificationItem } from '../../shared/schemas/notifications.ts'
import type { SearchResults } from '../../shared/schemas/search.ts'
import type { AuthorDirectory } from '../../shared/schemas/sharing.ts'
import { recordAiRun } from '../library/aiRuns.ts'
import { noteAppStart } from '../notices/appNotices.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import type { ApiClientKind } from '../storage/requestContext.ts'
import { updateSettings } from '../storage/settings.ts'
import { openTestApi, type TestApi } from './testApi.ts'

/**
 * Tests spread this body and override single fields. Names need not be unique: several tests
 * create it twice in one library.
 */
const BLOCK = { type: 'Role', name: 'Reader', content: 'You read.' }
/**
 * A static prompt. Tests that need a dynamic one override saveMode and set staticText to
 * undefined, so that the two kinds of content are not sent together.
 */
const PROMPT = { name: 'Ask', description: '', tags: [], saveMode: 'static', staticText: 'Hello' }

/**
 * Posts as the renderer and insists on 201, so a failed setup stops the test at once with the
 * API's own message. Item is the caller's claim about the answer; nothing checks it at run time.
 * Calls that are expected to be refused use call directly.
 */
async function create<Item>({ call }: TestApi, route: string, body: unknown): Promise<Item> {
  const { status, body: item, message } = await call<Item>('renderer', `POST ${route}`, body)
  assert.equal(status, 201, message)
  return item
}

// Three manners of answering are pinned here: some lists under an unknown item are simply empty,
// other reads and changes are refused by name, and deleting what isn't there succeeds, so a delete
// can be repeated.
test('what is asked of an unknown item', async (t) => {
  const { call } = await openTestApi(t)
  for (const [route, body, expected] of [
    ['GET /blocks/x/versions', undefined, []],
    ['GET /blocks/x/notes', undefined, []],
    ['GET /prompts/x/expected-outputs', undefined, []],
    ['GET /blocks/x', undefined, 'Block not found'],
    ['POST /blocks/x/notes', { content: 'a' }, 'Block not found'],
    ['PATCH /prompts/x', { name: 'a' }, 'Prompt not found'],
    ['GET /prompts/x/steps', undefined, 'Prompt set not found'],
    ['POST /prompts/x/versions/y/restore', undefined, 'Prompt or version not found'],
    ['GET /skills/x/zip', undefined, 'Skill not found'],
    ['GET /expected-outputs/x/attachment', undefined, 'Attachment not found'],
    ['PATCH /notes/x', { content: 'a' }, 'Note not found'],
    ['PATCH /folders/x', { name: 'a' }, 'Folder not found'],
    ['GET /variables/x', undefined, 'Variable not found'],
    ['GET /libraries/x', undefined, 'Library not found'],
    ['GET /raters/block/x', undefined, 'Not found'],
    ['GET /raters/folder/x', undefined, 'Not found'],
    ['POST /recently-deleted/folder/x/restore', undefined, 'Deleted item not found'],
    ['POST /notices/x/dismiss', undefined, 'Not found'],
    ['POST /packs/%20/add', undefined, 'Block pack not found'],
    ['POST /mcp/clients/other/add', undefined, 'Unknown AI agent'],
    ['DELETE /blocks/x', undefined, ''],
    ['DELETE /variables/x', undefined, ''],
  ] as const) {
    const answer = await call('renderer', route, body)
    // A refusal is compared by its message and a success by its body, which lets one column of the
    // table hold both.
    const found = answer.message ?? answer.body
    assert.deepEqual(found, expected, route)
    // The status follows from the expected value: a list means 200, the empty text of a DELETE
    // means 204, and any other text is a refusal with 404. So 'Block not found' gives 404 and []
    // gives 200.
    const status = typeof expected !== 'string' ? 200 : expected === '' ? 204 : 404
    assert.equal(answer.status, status, route)
  }
})

// Each row has the route where the item is created and listed, then the route where it is deleted.
// They differ for notes and expected outputs, which are made under a block but deleted by their
// own id.
test('what is deleted is gone, and nothing else', async (t) => {
  const api = await openTestApi(t)
  const { id } = await create<Block>(api, '/blocks', BLOCK)
  const output = { content: 'Done', aiTool: 'Chat', aiModel: 'm' }
  for (const [list, path, body] of [
    [`/blocks/${id}/notes`, '/notes', { content: 'A note' }],
    [`/blocks/${id}/expected-outputs`, '/expected-outputs', output],
    ['/variables', '/variables', { name: 'who', value: 'Ana' }],
    ['/folders', '/folders', { name: 'Work', parentId: null }],
    ['/prompts', '/prompts', PROMPT],
    ['/blocks', '/blocks', BLOCK],
  ] as const) {
    // Reads the list afresh on each call, so the same function serves before and after the
    // deletion.
    const ids = async () =>
      (await api.call<{ id: string }[]>('renderer', `GET ${list}`)).body.map((item) => item.id)
    const item = await create<{ id: string }>(api, list, body)
    // Taken while the new item still exists, with that item left out. In the last row the block
    // made at the start remains, so a DELETE that emptied the whole list would fail here.
    const kept = (await ids()).filter((each) => each !== item.id)
    assert.equal((await api.call('renderer', `DELETE ${path}/${item.id}`)).status, 204)
    assert.deepEqual(await ids(), kept, path)
  }
})

test('no AI app is set up while connected apps are off', async (t) => {
  const { call } = await openTestApi(t)
  // The switch holds even for the renderer's own request. The agent named below is a known one, so
  // the answer is 409 and not the 404 that an unknown agent gets.
  updateSettings({ externalAccess: 'off' })
  const { status, message } = await call('renderer', 'POST /mcp/clients/cursor/add')
  assert.equal(status, 409)
  assert.match(message ?? '', /^Connected apps are Off\./)
})

test('the window gets blocks by their ids, as AI apps do those that they may see, and alone what is new in a list', async (t) => {
  const api = await openTestApi(t)
  // Sorted, so the checks don't depend on the order in which blocks are returned.
  const names = async (client: ApiClientKind, query: string) => {
    const { body } = await api.call<Block[]>(client, `GET /blocks?${query}`)
    return body.map(({ name }) => name).sort()
  }
  // Both are named 'Reader', and both ids are asked for below, yet the name is expected only once.
  const [archived, deleted] = [
    await create<Block>(api, '/blocks', BLOCK),
    await create<Block>(api, '/blocks', BLOCK),
  ]
  await create(api, '/blocks', { ...BLOCK, name: 'Other' })
  // This block exists only through the prompt made from the code. It can be had by its id, but the
  // plain lists below don't show it.
  const blocks = [{ type: 'Task', name: 'Embedded', content: 'E' }]
  const code = JSON.stringify({ brindlewickFormat: 'blocks/v1', blocks })
  const prompt = { ...PROMPT, staticText: undefined, saveMode: 'dynamic', code }
  // The id of the embedded block is known only from the prompt's blockRefs, as the code itself
  // gives none.
  const { blockRefs } = await create<Prompt>(api, '/prompts/from-code', prompt)
  await api.call('renderer', `POST /blocks/${archived.id}/archive`)
  await api.call('renderer', `DELETE /blocks/${deleted.id}`)

  // One id of each sort: archived, deleted, embedded in a prompt, and unknown. An id that can't be
  // answered is left out of the result and doesn't fail the request.
  const ids = [archived.id, deleted.id, blockRefs![0]!.blockId, 'unknown']
  const query = ids.map((id) => `ids=${id}`).join('&')
  assert.deepEqual(await names('renderer', query), ['Embedded', 'Reader'])
  // For the extension the ids have no effect: it gets its usual list, in which only 'Other' is
  // left.
  assert.deepEqual(await names('extension', query), ['Other'])
  // 101 ids are one more than the limit, and the request is refused as a whole, not cut down to
  // the first 100.
  const many = await api.call('renderer', `GET /blocks?${'ids=a&'.repeat(101)}`)
  assert.equal(many.message, 'ids: up to 100 at once')

  // A first request, with no cursor yet, gets the full list together with the mark that it is
  // full. Its single item shows that archived, deleted and embedded blocks stay out of it.
  const { body } = await api.call<ListNews<Block>>('renderer', 'GET /blocks?news=')
  assert.deepEqual([body.full, body.items.length], [true, 1])
  // The extension gets a plain array here and not the object with `full` and `items`; otherwise
  // body.map in names would throw.
  assert.deepEqual(await names('extension', 'news='), ['Other'])

  const { id: team } = createLibrary({ name: 'Team' })
  const kept = await create<Block>(api, `/blocks?libraryId=${team}`, { ...BLOCK, name: 'Kept' })
  // The block is created before the library is closed to AI apps, so its id is real and only the
  // library's setting can hide it.
  updateLibrary(team, { settings: { aiAppAccess: 'off' } })
  // Five ids are asked for, and 'Kept' is silently missing. The archived and the embedded block in
  // the local library are still given to mcp.
  assert.deepEqual(await names('mcp', `${query}&ids=${kept.id}`), ['Embedded', 'Reader'])
})

// A message starts with the path of the field, or with (query) or (body) where a field that isn't
// known was sent. A blank path id, sent as %20, counts as missing.
test('what is wrong with a request is said by the name of its field', async (t) => {
  const { call } = await openTestApi(t)
  // Makes a cursor of an exact length to test both sides of the limit: 200 characters pass and 201
  // are refused.
  const since = (length: number) => `GET /folders?since=${'a'.repeat(length)}`
  // Only the third step is wrong, as its id is a number. Places count from 0, so the message must
  // point to promptSteps.2.promptId.
  const steps = [{ promptId: 'a' }, { promptId: 'b' }, { promptId: 7 }]
  const set = { ...PROMPT, staticText: undefined, saveMode: 'dynamic', format: 'set' }
  for (const [route, body, expected] of [
    ['GET /blocks/%20', undefined, /^id is required$/],
    ['GET /prompts/x/files/%20', undefined, /^fileId is required$/],
    ['GET /blocks?libraryId=', undefined, /^libraryId: must be a library id$/],
    ['GET /blocks?libraryId=local&libraryId=local', undefined, /^libraryId: must be a library id$/],
    ['GET /blocks?libraryId=x', undefined, /^Library not found$/],
    [since(201), undefined, /^since: must be the cursor an earlier read returned$/],
    [since(200), undefined, undefined],
    [`GET /blocks?embedded=true&since=${'a'.repeat(201)}`, undefined, /^since: /],
    ['GET /search?libraryId=local&foo=1', undefined, /^\(query\): .*"foo"/],
    ['GET /search?libraryId=local&limit=0', undefined, /^limit: /],
    ['GET /variables/runtime/history?name=%20', undefined, /^name is required$/],
    ['POST /prompts', { ...set, promptSteps: steps }, /^promptSteps\.2\.promptId: /],
    ['POST /blocks', { ...BLOCK, other: 1 }, /^\(body\): .*"other"/],
  ] as const) {
    // A successful answer has no message, which is what the row with `undefined` expects.
    const { message } = await call('renderer', route, body)
    if (expected) assert.match(message ?? '', expected, route)
    else assert.equal(message, undefined, route)
  }
})

test('a new item goes into the library that is named, else into its folder’s', async (t) => {
  const api = await openTestApi(t)
  const team = await create<Library>(api, '/libraries', { name: 'Team' })
  const inTeam = `?libraryId=${team.id}`
  const folder = await create<Folder>(api, `/folders${inTeam}`, { name: 'a', parentId: null })

  // Creates a block just to see where it lands, so each check below leaves one more block behind.
  const libraryOf = async (route: string, folderId: string | null) =>
    (await create<Block>(api, route, { ...BLOCK, folderId })).libraryId
  // With neither a library nor a folder given, the item goes to the library 'local'.
  assert.equal(await libraryOf('/blocks', null), 'local')
  assert.equal(await libraryOf(`/blocks${inTeam}`, null), team.id)
  assert.equal(await libraryOf('/blocks', folder.id), team.id)
  // The parent folder alone decides here: no library is named, and the subfolder still lands in
  // the team's.
  const subfolder = await create<Folder>(api, '/folders', { name: 'b', parentId: folder.id })
  assert.equal(subfolder.libraryId, team.id)

  // When the named library and the folder's library disagree, neither wins: the request is refused
  // with a code and nothing is moved to fit.
  const refused = await api.call('renderer', 'POST /blocks?libraryId=local', {
    ...BLOCK,
    folderId: folder.id,
  })
  assert.deepEqual([refused.status, refused.code], [409, 'FOLDER_IN_OTHER_LIBRARY'])
})

// A query can carry only text, so "null" has to be read as "in no folder" and not as the id of a
// folder.
test('a search in the folder "null" is one at the top of the library', async (t) => {
  const api = await openTestApi(t)
  const folder = await create<Folder>(api, '/folders', { name: 'a', parentId: null })
  // This block would be found as well if the folder were ignored, so the single result below
  // proves the filter.
  await create<Block>(api, '/blocks', { ...BLOCK, folderId: folder.id })
  const top = await create<Block>(api, '/blocks', BLOCK)
  const { body } = await api.call<SearchResults>('renderer', 'GET /search?folderId=null')
  assert.deepEqual(
    body.results.map((item) => item.id),
    [top.id],
  )
})

test('a library that is off for AI apps does not exist for them', async (t) => {
  const api = await openTestApi(t)
  const { id } = await create<Library>(api, '/libraries', { name: 'Team' })
  updateLibrary(id, { settings: { aiAppAccess: 'off' } })
  // Access is fully open for the app as a whole, so the refusals below can come only from the
  // library's own setting.
  updateSettings({ externalAccess: 'full' })
  const block = await create<Block>(api, `/blocks?libraryId=${id}`, BLOCK)
  // Gives the message of a refusal, else the status, so one comparison tells the two apart.
  const ask = async (client: 'mcp' | 'extension', route: string, body?: unknown) => {
    const answer = await api.call(client, route, body)
    return answer.message ?? answer.status
  }

  // The setting binds mcp alone; the extension still reaches the same block.
  assert.equal(await ask('extension', `GET /blocks/${block.id}`), 200)
  assert.equal(await ask('mcp', `GET /blocks/${block.id}`), 'Block not found')
  // The wording is the same as for a library id that doesn't exist, so mcp can't learn from the
  // answer that the library is there.
  assert.equal(await ask('mcp', `GET /blocks?libraryId=${id}`), 'Library not found')
  assert.equal(await ask('mcp', `GET /raters/block/${block.id}`), 'Not found')
  for (const what of ['sync', 'members', 'invite', 'lists', 'devices/x/vouched']) {
    assert.equal(await ask('mcp', `GET /libraries/${id}/${what}`), 'Library not found', what)
  }
  // This block lies in the local library, which mcp may see, so what is refused in the move is the
  // target library.
  const own = await create<Block>(api, '/blocks', BLOCK)
  const into = { libraryId: id, folderId: null }
  assert.equal(await ask('mcp', `POST /blocks/${own.id}/move`, into), 'Library not found')
  const overview = await api.call<LibrariesOverview>('mcp', 'GET /libraries-overview')
  assert.deepEqual(
    overview.body.libraries.map(({ library }) => library.id),
    ['local'],
  )

  // Deleting answers 204 for a hidden block just as for an unknown one, and the next line shows
  // that the block was in fact left alone.
  assert.equal(await ask('mcp', `DELETE /blocks/${block.id}`), 204)
  assert.equal(await ask('extension', `GET /blocks/${block.id}`), 200)
  assert.equal(await ask('extension', `DELETE /blocks/${block.id}`), 204)
  // The same request is sent twice: first mcp is told that there is no such item, then the
  // extension restores it. The other way round, the refusal would prove nothing.
  const restore = `POST /recently-deleted/block/${block.id}/restore`
  assert.equal(await ask('mcp', restore), 'Deleted item not found')
  assert.equal(await ask('extension', restore), 200)
})

// With a limit of 1, the first block is created with 201 and the second within the hour is turned
// away with 429 and a code of its own.
test('a library limits what AI apps change in an hour', async (t) => {
  const api = await openTestApi(t)
  const { id } = await create<Library>(api, '/libraries', { name: 'Team' })
  updateLibrary(id, { settings: { aiAppAccess: 'full', aiAppChangesPerHour: 1 } })
  updateSettings({ externalAccess: 'full' })
  const send = async () => {
    const { status, code } = await api.call('mcp', `POST /blocks?libraryId=${id}`, BLOCK)
    return [status, code]
  }
  assert.deepEqual(await send(), [201, undefined])
  assert.deepEqual(await send(), [429, 'AI_APP_RATE_LIMIT'])
})

// The prompt is to go into 'Team' while the block it refers to is in 'local'. The answer lists the
// blocks and the prompts at fault separately, and prompts is an empty list here, not missing.
test('a refusal across libraries names the items at fault', async (t) => {
  const api = await openTestApi(t)
  const { id } = await create<Library>(api, '/libraries', { name: 'Team' })
  const block = await create<Block>(api, '/blocks', BLOCK)
  const prompt = {
    ...PROMPT,
    staticText: undefined,
    saveMode: 'dynamic',
    blockRefs: [{ blockId: block.id, includeName: true, includeType: true }],
  }
  const { status, body } = await api.call<{ error: Record<string, unknown> }>(
    'renderer',
    `POST /prompts?libraryId=${id}`,
    prompt,
  )
  const { code, blocks, prompts } = body.error
  assert.deepEqual([status, code, prompts], [409, 'CROSS_LIBRARY_REF', []])
  assert.deepEqual(blocks, [{ id: block.id, name: block.name, libraryId: 'local' }])
})

test('only the window may say which AI run wrote a text', async (t) => {
  const api = await openTestApi(t)
  updateSettings({ externalAccess: 'full' })
  for (const [client, isMarked] of [
    ['renderer', true],
    ['extension', false],
    ['mcp', false],
  ] as const) {
    // Each has a run of its own: one belongs to the first item that is saved with it.
    const run = acceptedRun()
    // All three clients send the same fields. For the extension and mcp the run is left off the
    // saved version and the block is created all the same.
    const sent = { ...BLOCK, aiRunId: run.id, aiNewBlockRuns: [] }
    const { body: block } = await api.call<Block>(client, 'POST /blocks', sent)
    // Read as the renderer whoever wrote the block, so a difference can only come from the
    // writing.
    const { body: versions } = await api.call<BlockVersion[]>(
      'renderer',
      `GET /blocks/${block.id}/versions`,
    )
    assert.equal(versions[0].aiAssist?.runId, isMarked ? run.id : undefined, client)
  }
  // A blank run id counts as none and doesn't fail the save.
  const unmarked = await api.call('renderer', 'POST /blocks', { ...BLOCK, aiRunId: '' })
  assert.equal(unmarked.status, 201)

  const code = { ...PROMPT, staticText: undefined, saveMode: 'dynamic', code: NEW_BLOCKS_CODE }
  const other = acceptedRun()
  // Of these four only the last names a place in the code: -1 and 1.5 are no places, and '1' is
  // text. Such entries, like the null below, are passed over while the rest of the request goes
  // through.
  const listed = [-1, 1.5, '1', 1].map((index) => ({ index, runId: other.id }))
  const { blockRefs = [] } = await create<Prompt>(api, '/prompts/from-code', {
    ...code,
    aiNewBlockRuns: [null, { index: 0, runId: '' }, ...listed],
  })
  const marked = await Promise.all(
    blockRefs.map(async ({ blockId }) => {
      const { body } = await api.call<BlockVersion[]>('renderer', `GET /blocks/${blockId}/versions`)
      return body[0].aiAssist !== null
    }),
  )
  // In the order of the code: 'Reader' at place 0 was named only with a blank run id and stays
  // unmarked, while 'Writer' at place 1 got the run.
  assert.deepEqual(marked, [false, true])
})

/**
 * Records a new run on each call, accepted but not yet tied to an item, as itemId is null.
 */
function acceptedRun() {
  return recordAiRun({
    provider: 'openai',
    model: 'm',
    target: 'block',
    itemId: null,
    outcome: 'accepted',
    errorMessage: null,
    inputTokens: 1,
    outputTokens: 1,
    reasoningTokens: null,
    tokensEstimated: false,
    durationMs: 1,
  })
}

/**
 * Two blocks, so that the places 0 and 1 can be told apart in the run entries. The test reads this
 * only after it has awaited something, when the module has finished loading.
 */
const NEW_BLOCKS_CODE = JSON.stringify({
  brindlewickFormat: 'blocks/v1',
  blocks: ['Reader', 'Writer'].map((name) => ({ ...BLOCK, name, saveToBlocksLibrary: true })),
})

test('files go out under names that fit a header', async (t) => {
  const api = await openTestApi(t)
  // The name in the skill's front matter becomes the name of the ZIP file.
  const skillMd = '---\nname: my-skill\ndescription: Reads.\n---\nRead {{tone}}.'
  const { id } = await create<{ id: string }>(api, '/skills', { skillMd })
  const zip = await api.call<string>('renderer', `GET /skills/${id}/zip`)
  assert.equal(zip.headers.get('content-disposition'), 'attachment; filename="my-skill.zip"')
  assert.match(zip.headers.get('x-content-sha256') ?? '', /^[0-9a-f]{64}$/)

  const block = await create<Block>(api, '/blocks', BLOCK)
  // Stores a small attachment on a new expected output and reads it back, so the headers are built
  // from the name and type that were sent.
  const attach = async (filename: string, mimeType: string) => {
    const attachment = { filename, mimeType, dataBase64: btoa('hello') }
    const output = { content: '', aiTool: 'a', aiModel: 'b', attachment }
    const { id } = await create<{ id: string }>(api, `/blocks/${block.id}/expected-outputs`, output)
    const { body, headers } = await api.call('renderer', `GET /expected-outputs/${id}/attachment`)
    // No browser may run it as something else.
    assert.equal(headers.get('x-content-type-options'), 'nosniff')
    return [body, headers.get('content-type'), headers.get('content-disposition')]
  }
  // The name is percent-encoded as UTF-8: "ü" takes two bytes, %C3%BC, and the space becomes %20.
  // The header then holds ASCII only.
  const name = 'inline; filename="%C3%BCber%20all.txt"'
  assert.deepEqual(await attach('über all.txt', 'text/plain'), ['hello', 'text/plain', name])
  // Half a surrogate pair can't be encoded as UTF-8, and encodeURIComponent throws on it. The line
  // break in the type would start a header of its own, so the type gives way to the general one.
  const [, type] = await attach('a\ud800', 'text/plain\r\nX-Mine: 1')
  assert.equal(type, 'application/octet-stream')
})

test('a text is judged only while there is one of a sensible length', async (t) => {
  const api = await openTestApi(t)
  // Creating must succeed even for a text that is too long or blank: the limits apply to judging,
  // not to saving.
  const judge = async (route: string, item: object) => {
    const { id } = await create<Block>(api, route, item)
    const { message, status } = await api.call('renderer', `GET ${route}/${id}/evaluation`)
    return message ?? status
  }
  const document = { ...PROMPT, format: 'markdown' }
  // Exactly 20,000 characters still pass; one more is refused.
  assert.equal(await judge('/blocks', { ...BLOCK, content: 'a'.repeat(20_000) }), 200)
  assert.equal(
    await judge('/blocks', { ...BLOCK, content: 'a'.repeat(20_001) }),
    'This block is too long to evaluate: AI assist works on text up to 20,000 characters.',
  )
  // A document may be longer than a block: 50,000 characters are accepted here. A single space, as
  // below, counts as no text.
  assert.equal(await judge('/prompts', { ...document, staticText: 'a'.repeat(50_000) }), 200)
  assert.equal(
    await judge('/prompts', { ...document, staticText: ' ' }),
    'This document has no text to evaluate yet.',
  )
})

test('the app lock changes only for who knows its password', async (t) => {
  const { call } = await openTestApi(t)
  const ask = async (what: string, body: unknown) => {
    const { message, body: answer } = await call<Record<string, unknown>>(
      'renderer',
      `POST /app-lock/${what}`,
      body,
    )
    // `??` and not `||`, because `valid: false` is an answer in itself and must not fall through
    // to appLockEnabled.
    return message ?? answer.valid ?? answer.appLockEnabled
  }
  const wrong = 'Password is incorrect'
  // The rows share one lock and run in order, each relying on the password left by the row before.
  // Disabling needs no password while none is set; once 'first' is set, even enabling again is
  // refused without it.
  for (const [what, body, expected] of [
    ['disable', {}, false],
    ['enable', { password: 'abc' }, 'Password must be at least 4 characters.'],
    ['enable', { password: 'first' }, true],
    ['enable', { password: 'other' }, wrong],
    ['change', { newPassword: 'other' }, wrong],
    ['change', { newPassword: 'other', currentPassword: 'no' }, wrong],
    ['change', { newPassword: 'second', currentPassword: 'first' }, true],
    ['verify', { password: 'first' }, false],
    ['verify', { password: 'second' }, true],
    ['disable', {}, wrong],
    ['disable', { password: 'second' }, false],
  ] as const) {
    assert.equal(await ask(what, body), expected, `${what} ${JSON.stringify(body)}`)
  }
})

test('remembered answers, by name', async (t) => {
  const { call } = await openTestApi(t)
  updateSettings({ rememberRuntimeValues: true })
  const path = '/variables/runtime/history'
  // The spaces around ' tone ' check that names are trimmed when saved: the value is found under
  // 'tone' below.
  const entries = [' tone ', 'length'].map((name) => ({ name, value: `my ${name.trim()}` }))
  const values = async (name: string) =>
    (await call<{ values: string[] }>('renderer', `GET ${path}?name=${name}`)).body.values

  assert.equal((await call('extension', `POST ${path}`, { entries })).status, 204)
  assert.deepEqual(await values('tone'), ['my tone'])
  await call('renderer', `DELETE ${path}?name=tone`)
  assert.deepEqual([await values('tone'), await values('length')], [[], ['my length']])
  // A blank name is refused when reading, but in a DELETE it clears the history, so the values of
  // 'length' go as well.
  await call('renderer', `DELETE ${path}?name=%20`)
  assert.deepEqual(await values('length'), [])
})

test('the overview, the authors and the notices of a library kept here', async (t) => {
  const api = await openTestApi(t)
  await create(api, '/libraries', { name: 'Team' })
  // The display name turns up below as the owner of 'Team', and the device name in the author
  // directory.
  await api.call('renderer', 'PATCH /profile', { displayName: 'Ada', deviceName: 'Desk' })

  const { body: overview } = await api.call<LibrariesOverview>(
    'renderer',
    'GET /libraries-overview',
  )
  // All fields besides the library are compared, so a field added to the overview fails here until
  // it is listed.
  assert.deepEqual(
    overview.libraries.map(({ library, ...rest }) => ({ name: library.name, ...rest })),
    [
      { name: 'Personal', sync: null, changes: 0, primaryOwnerName: null },
      { name: 'Team', sync: null, changes: 0, primaryOwnerName: 'Ada' },
    ],
  )
  const { body: authors } = await api.call<AuthorDirectory>('renderer', 'GET /authors')
  // The four hexadecimal digits aren't known in advance, so only their form is checked.
  assert.match(authors.thisDevice.pc, /^[0-9A-F]{4} - Desk$/)

  noteAppStart('2.0', true)
  const notices = async () => {
    const { body } = await api.call<{ items: NotificationItem[] }>('renderer', 'GET /notifications')
    return body.items.map(({ id }) => id)
  }
  // The version is part of the notice's id, so dismissing this one is tied to 2.0.
  assert.deepEqual(await notices(), ['whats-new:2.0'])
  assert.equal((await api.call('renderer', 'POST /notices/whats-new:2.0/dismiss')).status, 204)
  assert.deepEqual(await notices(), [])
})
