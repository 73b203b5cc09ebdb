/** Requests as a broken or a hostile program might send them, each put together at random. */

import { tokenOf } from '../../src/main/api/testApi.ts'
import { getDb } from '../../src/main/storage/database.ts'
import type { ApiClientKind } from '../../src/main/storage/requestContext.ts'
import { API_BASE_PATH } from '../../src/shared/apiAddress.ts'
import type { Random } from '../support/random.ts'

export type HostileRequest = {
  client: ApiClientKind | null
  method: string
  path: string
  headers: Record<string, string>
  body?: string
  /** Its body or path can't be read, which the API answers with 500. */
  unreadable: boolean
}

const ODD_TEXTS = [
  '',
  ' ',
  '\0',
  '\ud800',
  '💥',
  'a'.repeat(70_000),
  '{{x}}',
  '{{',
  '__proto__',
  'constructor',
  '../../../etc/passwd',
  "'; DROP TABLE blocks; --",
  '<script>alert(1)</script>',
  '[[block:unknown]]',
  'null',
  '---\nname: [',
]
const ODD_VALUES = [...ODD_TEXTS, null, true, -1, 0.5, 1e308, [], [null], [[]], {}, { id: {} }]

const SEGMENTS = [
  ...ODD_TEXTS.filter((text) => text.length < 100 && text !== ''),
  'unknown',
  'block',
  'a'.repeat(3000),
].map((text) => encodeURIComponent(text.toWellFormed()))
const UNDECODABLE = '%E0%A4%A'
/** Ways of writing a path that a careless check could take for another. */
const DISGUISES: ((path: string) => string)[] = [
  (path) => `${path}/`,
  (path) => path.replace('/api', '//api'),
  (path) => path.replace('/v1/', '/v1//'),
  (path) => path.replace('/v1/', '/v1/./'),
  (path) => path.replace('/v1/', '/v1/blocks/../'),
  (path) => path.replace('/v1/', '/v1/blocks/%2e%2e/'),
  (path) => path.replace('/v1/', '/v1\\'),
  (path) => path.replace('/v1/', '/V1/'),
  (path) => path.replace(/[a-z]([^/]*)$/, '%61$1'),
  (path) => `${path}#/../health`,
  (path) => `${path};/health`,
  (path) => `http://127.0.0.1${path}`,
  (path) => `http://a@b:c@${path}`,
]

const QUERIES = [
  'libraryId=unknown',
  'libraryId=',
  'libraryId=a&libraryId=b',
  `since=${'x'.repeat(201)}`,
  'since=%00',
  'since=1',
  'archived=true',
  'embedded=true',
  'name=tone',
  'name[]=a',
  '__proto__=1&constructor=2',
  'query=%E0%A4%A&limit=1e9',
  'query=%25_%22*(&entityType=prompt&tags=a&tags=b',
  'recursive=true',
  'withText=1&preview=1',
]

const HEADERS: Record<string, string>[] = [
  { Host: 'example.com' },
  { Host: '127.0.0.1.example.com' },
  { Origin: 'https://example.com' },
  { Origin: 'null' },
  { 'X-Brindlewick-Mcp-Client': '__proto__' },
  { 'X-Brindlewick-Mcp-Client': 'é"\t<b>'.repeat(100), 'X-Brindlewick-Mcp-Tools': 'old' },
  { 'X-Brindlewick-Own-Call': 'x' },
  { 'X-Forwarded-For': '127.0.0.1', 'X-HTTP-Method-Override': 'DELETE' },
  { 'If-None-Match': '*', Range: 'bytes=0-1' },
]

/** None of them is a body that the API's parser accepts. */
const UNREADABLE_BODIES: { body: string; headers?: Record<string, string> }[] = [
  { body: '{' },
  { body: '{"name":"a"}}' },
  { body: 'null' },
  { body: '"text"' },
  { body: "{'name': 1}" },
  { body: '['.repeat(100_000) },
  { body: '{}', headers: { 'Content-Encoding': 'gzip' } },
  { body: '{}', headers: { 'Content-Encoding': 'unknown' } },
  { body: '{}', headers: { 'Content-Type': 'application/json; charset=unknown' } },
]

const CODE = JSON.stringify({
  brindlewickFormat: 'blocks/v1',
  blocks: [{ name: 'a', type: 'Role', content: '{{tone}}', saveToBlocksLibrary: true }],
})
const text = { name: 'a', description: '', tags: ['t'] }
/** Bodies that each route accepts; most are sent with one field spoilt. "ID of …" becomes one. */
const GOOD_BODIES: Record<string, Record<string, unknown>> = {
  'PATCH /config': { blockTypes: ['Mine'] },
  'POST /blocks': { type: 'Role', name: 'a', content: '{{tone}}', tags: [], folderId: null },
  'PATCH /blocks/:id': { content: 'b', rating: 3, favorite: true, tags: ['t'], folderId: null },
  'POST /blocks/:id/copy': { folderId: null, name: 'copy' },
  'POST /blocks/:id/move': { libraryId: 'ID of libraries', folderId: null },
  'POST /prompts/:id/move': { libraryId: 'ID of libraries', folderId: null, includeBlocks: true },
  'POST /blocks/:id/notes': { content: 'a', author: null },
  'POST /blocks/:id/expected-outputs': {
    content: 'a',
    aiTool: 'a',
    aiModel: 'a',
    attachment: { filename: 'a.txt', mimeType: 'text/plain', dataBase64: 'YQ==' },
  },
  'POST /prompts': { ...text, saveMode: 'static', staticText: 'a {{tone}}', maxCharCount: 1 },
  'POST /prompts/from-code': { ...text, saveMode: 'dynamic', code: CODE },
  'PATCH /prompts/:id/from-code': { ...text, saveMode: 'static', code: CODE },
  'PATCH /prompts/:id': {
    ...text,
    staticText: 'c',
    category: 'a',
    blockRefs: [{ blockId: 'ID of blocks', includeName: true, includeType: false }],
  },
  'POST /prompts/:id/resolve': { values: { tone: 'kind' }, useDefaults: true },
  'POST /skills': { skillMd: '---\nname: a\ndescription: b\n---\nc', tags: [], files: [] },
  'PUT /skills/:id': { skillMd: '---\nname: a\ndescription: b\n---\nc' },
  'POST /skills/:id/zip': { values: { tone: 'kind' } },
  'PATCH /notes/:id': { content: 'b' },
  'POST /folders': { name: 'a', parentId: null },
  'PATCH /folders/:id': { name: 'b', parentId: null },
  'POST /variables': { name: 'tone', value: 'a', choices: ['a'], choiceLabels: ['A'] },
  'PATCH /variables/:id': { value: '{{tone}}', runtime: true },
  'POST /variables/runtime/history': { entries: [{ name: 'tone', value: 'a' }] },
  'PATCH /settings': { theme: 'dark', recentDays: 3, features: {}, quickLaunchLayouts: {} },
  'POST /libraries': { name: 'a' },
  'PATCH /libraries/:id': { name: 'a', settings: { aiAppAccess: 'full' } },
  'PATCH /profile': { displayName: 'a', deviceName: 'b' },
  'POST /recently-deleted/purge': {
    items: [{ entityType: 'block', id: 'ID of recently-deleted' }],
  },
}

type Target = { method: string; path: string }

export function hostileRequest(
  routes: readonly Target[],
  clients: readonly (ApiClientKind | null)[],
  random: Random,
): HostileRequest {
  const route = random.pick(routes)
  const client = random.pick(clients)
  const method = random.chance(0.05)
    ? random.pick(['GET', 'HEAD', 'OPTIONS', 'POST', 'DELETE'])
    : route.method
  const undecodable = route.path.includes(':') && random.chance(0.02)
  const request: HostileRequest = {
    client,
    method,
    path:
      API_BASE_PATH +
      route.path.replaceAll(/:\w+/g, (name) =>
        name === ':entityType' ? 'block' : segment(route, undecodable, random),
      ),
    headers: { ...authorization(client, random), ...(random.chance(0.2) && random.pick(HEADERS)) },
    unreadable: undecodable,
  }
  if (random.chance(0.3)) request.path += `?${random.pick(QUERIES)}`
  if (random.chance(0.05)) request.path = random.pick(DISGUISES)(request.path)
  if (method !== 'GET' && method !== 'HEAD')
    addBody(request, random, GOOD_BODIES[`${method} ${route.path}`])
  return request
}

function segment({ path }: Target, undecodable: boolean, random: Random): string {
  if (undecodable) return UNDECODABLE
  const id = random.chance(0.8) ? existingId(path.split('/')[1]) : null
  return id ?? random.pick(SEGMENTS)
}

const TABLES: Record<string, string> = {
  blocks: 'blocks WHERE deleted_at IS NULL',
  prompts: 'prompts WHERE deleted_at IS NULL',
  skills: 'prompts WHERE skill IS NOT NULL AND deleted_at IS NULL',
  folders: 'folders',
  variables: 'variables',
  notes: 'notes',
  'expected-outputs': 'expected_outputs',
  libraries: 'libraries',
  'recently-deleted': 'blocks WHERE deleted_at IS NOT NULL',
  raters: 'blocks',
}

function existingId(collection: string): string | null {
  const table = TABLES[collection]
  if (!table) return null
  const item = getDb().prepare(`SELECT id FROM ${table} ORDER BY random() LIMIT 1`).get()
  return item ? String(item.id) : null
}

function authorization(client: ApiClientKind | null, random: Random): Record<string, string> {
  if (client !== null) return { Authorization: `Bearer ${tokenOf(client)}` }
  const token = tokenOf('renderer')
  const pieces = ['', 'undefined', token[0], token.slice(1), token.slice(0, -1)]
  const wrong = ['', `Basic ${token}`, ...pieces.map((piece) => `Bearer ${piece}`)]
  return {
    Authorization: random.pick([...wrong, `bearer ${token}`, `Bearer ${token}, Bearer ${token}`]),
  }
}

function addBody(request: HostileRequest, random: Random, good: Record<string, unknown> = {}) {
  request.headers['Content-Type'] = 'application/json'
  if (random.chance(0.1)) {
    const { body, headers } = random.pick(UNREADABLE_BODIES)
    Object.assign(request.headers, headers)
    request.body = body
    request.unreadable = true
    return
  }
  const body = { ...good }
  if (random.chance(0.5))
    body[random.pick([...Object.keys(good), 'other', '__proto__'])] = random.pick(ODD_VALUES)
  request.body = JSON.stringify(body).replaceAll(/ID of ([\w-]+)/g, (_, collection) =>
    String(existingId(collection)),
  )
}

/** What no HTTP client would send. */
export const BROKEN_HTTP = [
  'GET\r\n\r\n',
  '\r\n\r\n\0\0\0',
  'GET /api/v1/blocks HTTP/9.9\r\n\r\n',
  'GET /api/v1/health HTTP/1.1\r\nHost localhost\r\n\r\n',
  `GET /api/v1/health HTTP/1.1\r\nHost: localhost\r\nX: ${'a'.repeat(40_000)}\r\n\r\n`,
  `GET /${'a'.repeat(40_000)} HTTP/1.1\r\nHost: localhost\r\n\r\n`,
  'POST /api/v1/blocks HTTP/1.1\r\nHost: localhost\r\nContent-Length: -1\r\n\r\n',
  'POST /api/v1/blocks HTTP/1.1\r\nHost: localhost\r\nContent-Length: 2\r\nTransfer-Encoding: chunked\r\n\r\n{}',
  // These two begin well and never end.
  'POST /api/v1/blocks HTTP/1.1\r\nHost: localhost\r\nAuthorization: TOKEN\r\nContent-Type: application/json\r\nContent-Length: 999\r\n\r\n{"a',
  'POST /api/v1/blocks HTTP/1.1\r\nHost: localhost\r\nAuthorization: TOKEN\r\nContent-Type: application/json\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n{}',
]
