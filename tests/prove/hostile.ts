import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { Agent, type IncomingMessage, request as sendRequest } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { getHeapCodeStatistics, setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { ROUTES } from '../../src/main/api/routes/all.ts'
import { startApiServer } from '../../src/main/api/server.ts'
import { tokenOf } from '../../src/main/api/testApi.ts'
import { initApiToken } from '../../src/main/api/tokens.ts'
import { setDataFolder } from '../../src/main/dataFolder.ts'
import { createBlock, deleteBlock } from '../../src/main/library/blocks/blocks.ts'
import { createExpectedOutput } from '../../src/main/library/expectedOutputs.ts'
import { createFolder } from '../../src/main/library/folders.ts'
import { createNote } from '../../src/main/library/notes.ts'
import { createPrompt } from '../../src/main/library/prompts/prompts.ts'
import { createVariable } from '../../src/main/library/variables/variables.ts'
import { closeDb, getDb } from '../../src/main/storage/database.ts'
import { forgetContentKey, initContentKey } from '../../src/main/storage/encryption.ts'
import { createLibrary, updateLibrary } from '../../src/main/storage/libraries.ts'
import type { ApiClientKind } from '../../src/main/storage/requestContext.ts'
import { updateSettings } from '../../src/main/storage/settings.ts'
import { testKeystore } from '../../src/main/storage/testLibrary.ts'
import { SharedFolder } from '../../src/main/sync/folder/sharedFolder.ts'
import { initSodium } from '../../src/main/sync/format/crypto.ts'
import { installSyncHost } from '../../src/main/sync/host.ts'
import { Random } from '../support/random.ts'
import { BROKEN_HTTP, type HostileRequest, hostileRequest } from './hostileRequests.ts'

const CONNECTIONS = 8
/** Each round has a library of its own, since the requests fill it with rubbish. */
const ROUND = 1000
const SECRET = 'nobody without a token reads this'
const CLOSED_SECRET = 'no AI app reads this'
/** For each request of the whole run; one kept request would be many times as much. */
const MOST_GROWTH_BYTES = 50

/**
 * Sends broken and hostile requests over several connections. None may crash the API,
 * fail in a way that isn't meant, or get what its token doesn't give; and the memory
 * in use must be the same at the end.
 */
export async function proveHostile(requests: number, seed = 1) {
  const random = new Random(seed)
  const { warn, error } = console
  Object.assign(console, { warn() {}, error() {} }) // the API reports what it refuses
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-hostile-'))
  setDataFolder(folder)
  await initSodium()
  installSyncHost({
    keystore: testKeystore,
    now: () => new Date(),
    openFolder: (root) => new SharedFolder(root),
    takesPreReleases: () => false,
    copyDeleted: async () => {},
  })
  initApiToken()
  const { server } = await startApiServer(0)
  const { port } = server.address() as AddressInfo
  const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS })
  const memory: number[] = []
  try {
    for (let sent = 0; sent < requests; sent += ROUND) {
      const size = Math.min(ROUND, requests - sent)
      const round = ROUNDS[(sent / ROUND) % ROUNDS.length]!
      await inFreshLibrary(folder, round, () => sendAll(size, agent, port, round, random))
      memory.push(usedMemory())
    }
    assertSteady(memory)
  } finally {
    agent.destroy()
    server.close()
    server.closeAllConnections()
    rmSync(folder, { recursive: true })
    installSyncHost(null)
    Object.assign(console, { warn, error })
  }
}

/** Wrong app-lock passwords would make everybody wait, and no proof calls servers elsewhere. */
const WINDOW_ROUTES = ROUTES.filter(
  ({ path }) => !/^\/(app-lock|mcp|ai\/(local|test|assist))\b/.test(path),
)

type Round = {
  access: 'read-only' | 'full'
  clients: readonly (ApiClientKind | null)[]
  routes: typeof ROUTES
  /** What none of these clients may change. */
  guards: 'everything' | 'team libraries' | 'nothing'
}

const ROUNDS: readonly Round[] = [
  {
    access: 'read-only',
    clients: [null, 'extension', 'mcp'],
    routes: ROUTES,
    guards: 'everything',
  },
  { access: 'full', clients: [null, 'mcp'], routes: ROUTES, guards: 'team libraries' },
  {
    access: 'full',
    clients: [null, 'extension', 'mcp', 'renderer'],
    routes: WINDOW_ROUTES,
    guards: 'nothing',
  },
]

async function inFreshLibrary(
  folder: string,
  { access, guards }: Round,
  attack: () => Promise<void>,
) {
  setDataFolder(mkdtempSync(join(folder, 'library-')))
  initContentKey(testKeystore)
  try {
    fillLibrary('local', SECRET)
    // A new team library is read-only for AI apps.
    const readOnly = createLibrary({ name: 'Read-only' }).id
    fillLibrary(readOnly, SECRET)
    const closed = createLibrary({ name: 'Closed' }).id
    // The window may carry anything out of it.
    fillLibrary(closed, guards === 'nothing' ? SECRET : CLOSED_SECRET)
    updateLibrary(closed, { settings: { aiAppAccess: 'off' } })
    updateSettings({ externalAccess: access })

    const isGuarded = guardOf(guards, [readOnly, closed])
    const before = libraryContent(isGuarded)
    await attack()
    const after = libraryContent(isGuarded)
    assert.deepEqual(after, before, `a client has changed what it may only read: ${guards}`)
  } finally {
    closeDb()
    forgetContentKey()
  }
}

/** One of everything, with the secret in each text. */
function fillLibrary(libraryId: string, secret: string) {
  const folderId = createFolder({ name: secret, parentId: null }, libraryId).id
  const input = { type: 'Role', name: secret, content: secret, tags: [secret], folderId }
  const blocks = [createBlock(input, libraryId), createBlock(input, libraryId)]
  deleteBlock(blocks[1]!.id, libraryId)
  const blockRefs = [{ blockId: blocks[0]!.id, includeName: true, includeType: true }]
  const labels = { name: secret, description: secret, tags: [secret], folderId }
  createPrompt({ ...labels, saveMode: 'dynamic', blockRefs }, libraryId)
  const files = [{ path: 'a.md', text: secret }]
  createPrompt({ ...labels, saveMode: 'static', kind: 'skill', files }, libraryId)
  createVariable({ name: 'tone', value: secret, description: secret }, libraryId)
  createNote('block', blocks[0]!.id, { content: secret, author: secret }, libraryId)
  const attachment = { filename: 'a.txt', mimeType: 'text/plain', dataBase64: btoa(secret) }
  const output = { content: secret, aiTool: 'a', aiModel: 'b', attachment }
  createExpectedOutput('block', blocks[0]!.id, output, libraryId)
}

type Row = Record<string, unknown>

/** Which rows nobody may have touched: those of the libraries and of all that is in them now. */
function guardOf(guards: Round['guards'], libraryIds: readonly string[]) {
  if (guards !== 'team libraries') return () => guards === 'everything'
  const ids = new Set<unknown>(libraryIds)
  for (const table of ['folders', 'blocks', 'prompts', 'variables', 'notes', 'expected_outputs']) {
    for (const { id, workspace_id } of getDb().prepare(`SELECT * FROM ${table}`).all()) {
      if (ids.has(workspace_id)) ids.add(id)
    }
  }
  return (row: Row) => Object.values(row).some((value) => ids.has(value))
}

async function sendAll(
  count: number,
  agent: Agent,
  port: number,
  { routes, clients }: Round,
  random: Random,
) {
  let left = count
  async function connection() {
    while (left-- > 0) {
      if (random.chance(0.01)) await sendBrokenHttp(port, random.pick(BROKEN_HTTP))
      else await sendAndCheck(agent, port, hostileRequest(routes, clients, random))
    }
  }
  await Promise.all(Array.from({ length: CONNECTIONS }, connection))
}

async function sendAndCheck(agent: Agent, port: number, request: HostileRequest) {
  const { client, method, path, headers, body, unreadable } = request
  const sent = sendRequest({ agent, port, method, path, headers })
  // Node names the length by itself only for methods that usually have a body.
  if (body !== undefined) sent.setHeader('Content-Length', Buffer.byteLength(body))
  sent.end(body)
  const asked = JSON.stringify(request).slice(0, 2000)
  const [response]: IncomingMessage[] = await once(sent, 'response').catch((cause) => {
    throw new Error(`no answer to ${asked}`, { cause })
  })
  const answer = await text(response)
  const status = response.statusCode ?? 0

  const shown = () => `${status} ${answer.slice(0, 300)}\n${asked}`
  // 503: the folder that was named can't be reached.
  const isMeant = status < 500 || (unreadable && status === 500) || status === 503
  assert.ok(isMeant, `a failure: ${shown()}`)
  if (client === 'renderer') return
  for (const kind of ['renderer', 'extension', 'mcp'] as const) {
    assert.ok(!answer.includes(tokenOf(kind)), `a token in the answer: ${shown()}`)
  }
  if (client !== 'extension') {
    assert.ok(!answer.includes(CLOSED_SECRET), `the closed library: ${shown()}`)
  }
  if (client !== null) return
  const isPublic = method === 'OPTIONS' || path.includes('/health')
  assert.ok(status >= 400 || isPublic, `an answer without a token: ${shown()}`)
  assert.ok(!answer.includes(SECRET), `the library without a token: ${shown()}`)
}

/** The server may answer or hang up; it must only go on. */
async function sendBrokenHttp(port: number, bytes: string) {
  const socket = connect(port, '127.0.0.1')
  socket.on('error', () => {})
  socket.end(bytes.replace('TOKEN', `Bearer ${tokenOf('mcp')}`)).resume()
  await once(socket, 'close')
}

/** A digest of the guarded rows of each table. */
function libraryContent(isGuarded: (row: Row) => boolean): Map<string, string> {
  // The list feed also notes a block anew when a prompt of another library names its id.
  const free = ['settings', 'runtime_variable_history', 'sqlite_sequence', 'list_changes']
  const tables = getDb().prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const names = tables.map(({ name }) => String(name)).filter((name) => !free.includes(name))
  return new Map(
    names.map((name) => {
      const rows = getDb().prepare(`SELECT * FROM "${name}"`).all().filter(isGuarded)
      return [name, createHash('sha256').update(JSON.stringify(rows)).digest('hex')]
    }),
  )
}

setFlagsFromString('--expose_gc')
const collectGarbage: () => void = runInNewContext('gc')

/** Without compiled code, which still grows when a rare request runs for the first time. */
function usedMemory(): number {
  collectGarbage()
  const { heapUsed, external } = process.memoryUsage()
  const code = getHeapCodeStatistics()
  return heapUsed + external - code.code_and_metadata_size - code.bytecode_and_metadata_size
}

/** Compares the last two quarters, since the first rounds still fill caches. */
function assertSteady(memory: readonly number[]) {
  if (memory.length < 40) return
  const quarter = Math.floor(memory.length / 4)
  const [before, after] = [memory.slice(-2 * quarter, -quarter), memory.slice(-quarter)].map(median)
  const growth = after - before
  const limit = MOST_GROWTH_BYTES * ROUND * quarter
  assert.ok(growth < limit, `memory grew by ${growth} bytes: ${memory.join(', ')}`)
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1]
}
