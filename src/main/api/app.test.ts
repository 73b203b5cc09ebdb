import assert from 'node:assert/strict'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { request as secureRequest } from 'node:https'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'
import { createCertificate } from '../../platform/window/certificate.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import { apiPort } from '../apiPort.ts'
import { appNotices } from '../notices/appNotices.ts'
import { getDb } from '../storage/database.ts'
import { updateSettings } from '../storage/settings.ts'
import { OWN_CALL_HEADER, OWN_CALL_MARK } from './accessGate.ts'
import { API_INSTANCE_ID } from './health.ts'
import { assertOwnApiServer, startDegradedApiServer, startWindowApi } from './server.ts'
import { openTestApi, tokenOf } from './testApi.ts'

const STRANGER = 'Missing or invalid API token'

test('the steps before the routes', async (t) => {
  const { port } = await openTestApi(t)
  t.mock.method(console, 'error', () => {})
  const token = tokenOf('renderer')
  const good = { Authorization: `Bearer ${token}` }
  const JSON_TYPE = { ...good, 'Content-Type': 'application/json' }

  for (const [what, line, headers, status, message] of [
    ['a foreign host', 'GET /api/v1/health', { Host: 'example.com' }, 421, 'Misdirected request'],
    ['no host', 'GET /api/v1/health', { Host: null }, 421, 'Misdirected request'],
    ['health for everybody', 'GET /api/v1/health', {}, 200],
    ['health is one exact path', 'GET /api/v1/health/', {}, 401, STRANGER],
    ['strict paths', 'GET /api/v1/health/', good, 404],
    ['case-sensitive paths', 'GET /api/v1/Profile', good, 404],
    ['an encoded path is another path', 'GET /api/v1/%70rofile', good, 404],
    ['blanks around a token', 'GET /api/v1/profile', { Authorization: `Bearer   ${token} ` }, 200],
    ['another scheme', 'GET /api/v1/profile', { Authorization: `bearer ${token}` }, 401, STRANGER],
    ['an empty body is an object', 'POST /api/v1/app-lock/disable', JSON_TYPE, 200],
    ['no body at all', 'POST /api/v1/app-lock/disable', good, 400, /^\(body\): /],
  ] as const) {
    const answer = await ask(port, line, headers)
    assert.equal(answer.status, status, what)
    if (message instanceof RegExp) assert.match(answer.message, message, what)
    else if (message) assert.equal(answer.message, message, what)
  }
  const { headers } = await fetch(`http://127.0.0.1:${port}/api/v1/blocks`, { headers: good })
  assert.equal(headers.get('cache-control'), 'no-store', 'no browser puts it on the disk')
})

test('a body that can’t be read answers 500, and its text stays out of the log', async (t) => {
  const { call } = await openTestApi(t)
  const errors = t.mock.method(console, 'error', () => {})
  for (const body of ['{"content":"my secret', '"my secret"', '']) {
    const { status, message } = await call('renderer', 'POST /blocks', body)
    assert.deepEqual(
      [status, message],
      body === ''
        ? [400, 'type: Invalid input: expected string, received undefined']
        : [500, 'Internal server error'],
    )
  }
  const logged = JSON.stringify(errors.mock.calls.map((call) => call.arguments))
  assert.equal(errors.mock.callCount(), 2)
  assert.doesNotMatch(logged, /secret/)
})

test('what an agent sends in another encoding is refused, in place of losing its letters', async (t) => {
  const { port } = await openTestApi(t)
  const block = JSON.stringify({ type: 'Role', name: 'Grüße', content: '' })
  const answers = ['latin1', 'utf8'].map(async (encoding) => {
    const response = await fetch(`http://127.0.0.1:${port}${API_BASE_PATH}/blocks`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${tokenOf('mcp')}`, 'Content-Type': 'application/json' },
      body: Buffer.from(block, encoding as BufferEncoding),
    })
    return `${response.status} ${await response.text()}`
  })
  const [latin = '', utf8 = ''] = await Promise.all(answers)
  assert.match(latin, /^400 .*The text isn’t in UTF-8/)
  assert.match(utf8, /^201 .*"Grüße"/)
})

test('a full disk is told as what it is', async (t) => {
  const { call } = await openTestApi(t)
  t.mock.method(console, 'error', () => {})
  getDb().exec('PRAGMA max_page_count = 1') // as many as there are
  const block = { type: 'Role', name: 'Long', content: 'a'.repeat(1_000_000) }
  const { status, message } = await call('renderer', 'POST /blocks', block)
  assert.deepEqual([status, message?.slice(0, 17)], [507, 'The disk is full.'])
})

test('pages of other origins get no answer that they could read', async (t) => {
  const { call } = await openTestApi(t)
  const warn = t.mock.method(console, 'warn', () => {})
  const preflight = { 'Access-Control-Request-Private-Network': 'true' }
  const own = await call(null, 'OPTIONS /blocks', undefined, {
    ...preflight,
    Origin: 'chrome-extension://anyid',
  })
  assert.equal(own.status, 204)
  const { headers } = own
  assert.equal(headers.get('access-control-allow-origin'), 'chrome-extension://anyid')
  assert.equal(headers.get('access-control-allow-headers'), 'Authorization,Content-Type')
  assert.equal(headers.get('access-control-allow-private-network'), 'true')

  const foreign = await call(null, 'OPTIONS /blocks', undefined, { Origin: 'https://example.com' })
  assert.deepEqual([foreign.status, foreign.message], [401, STRANGER])
  assert.equal(foreign.headers.get('access-control-allow-origin'), null)
  assert.deepEqual(warn.mock.calls[0].arguments, [
    '[Brindlewick API] Rejected CORS origin: https://example.com',
  ])
})

test('what outside clients get beyond the table of routes', async (t) => {
  const { call, port } = await openTestApi(t)
  const history = '/variables/runtime/history'
  const status = async (client: 'extension' | 'mcp', route: string) =>
    (await call(client, route, /^(GET|HEAD)/.test(route) ? undefined : {})).status

  updateSettings({ externalAccess: 'read-only' })
  for (const [client, route, expected] of [
    ['extension', `DELETE ${history}?name=tone`, 204],
    ['extension', `DELETE ${history}?name=%20`, 403],
    ['extension', `DELETE ${history}?name=a&name=b`, 403],
    ['mcp', `DELETE ${history}?name=tone`, 403],
    ['mcp', 'GET /workspace/export', 403],
    ['mcp', 'HEAD /profile', 403],
    ['mcp', 'POST /prompts/unknown/resolve', 404],
    ['mcp', 'POST /prompts/unknown/resolve/', 404],
  ] as const) {
    assert.equal(await status(client, route), expected, `${client}: ${route}`)
  }

  // What is refused isn't read, and what is read has a limit.
  assert.equal((await call('mcp', 'POST /blocks', '{ no JSON')).status, 403)
  updateSettings({ externalAccess: 'full' })
  assert.equal((await call('mcp', 'POST /blocks', ' '.repeat(38_000_000))).status, 413)
  assert.equal((await call(null, 'POST /health', '{ no JSON')).status, 404)

  // The gate hides what lies outside the API; the window gets the server's plain answer.
  const outside = (client: 'mcp' | 'renderer') =>
    ask(port, 'GET /elsewhere', { Authorization: `Bearer ${tokenOf(client)}` })
  assert.deepEqual(await outside('mcp'), { status: 404, message: 'Not found' })
  assert.equal((await outside('renderer')).status, 404)
})

test('an agent with older tools is noticed, even when refused; a script and the application’s own calls are not', async (t) => {
  const { call } = await openTestApi(t)
  updateSettings({ externalAccess: 'read-only' })
  const noticed = () => appNotices().map(({ id }) => id)
  assert.equal(
    (await call('mcp', 'POST /blocks', {}, { [OWN_CALL_HEADER]: OWN_CALL_MARK })).status,
    403,
  )
  assert.equal((await call('mcp', 'GET /blocks')).status, 200)
  assert.deepEqual(noticed(), [])
  const agent = { 'X-Brindlewick-Mcp-Client': 'Cursor', [OWN_CALL_HEADER]: 'guessed' }
  assert.equal((await call('mcp', 'POST /blocks', {}, agent)).status, 403)
  assert.deepEqual(noticed(), ['ai-app-tools:cursor'])
})

test('the server proves that it is this process’s own, until it has a problem to tell', async (t) => {
  const { port, call } = await openTestApi(t)
  const { body } = await call<{ instanceId: string }>(null, 'GET /health')
  assert.equal(body.instanceId, API_INSTANCE_ID)
  await assertOwnApiServer(port)
  await assert.rejects(startDegradedApiServer('', port), { code: 'EADDRINUSE' })

  const { server } = await startDegradedApiServer('The library is newer than this program.', 0)
  t.after(() => server.close())
  const other = (server.address() as { port: number }).port
  await assert.rejects(assertOwnApiServer(other), {
    name: 'ApiPortConflictError',
    message: `another process is already serving Brindlewick's API on port ${other}`,
  })
  const problem = { status: 500, message: 'The library is newer than this program.' }
  assert.deepEqual(await ask(other, 'GET /anything', {}), problem)
  const own = { Origin: 'http://localhost:5173', 'Access-Control-Request-Headers': 'x-any' }
  assert.equal((await ask(other, 'OPTIONS /anything', own)).status, 204)
  // The problem may name a folder of the person's, and nobody is asked for a token.
  assert.equal((await ask(other, 'GET /anything', { Host: 'example.com' })).status, 421)
  t.mock.method(console, 'warn', () => {})
  assert.equal((await ask(other, 'OPTIONS /anything', { Origin: 'null' })).status, 500)
})

test('the window’s own port serves the same API over TLS, and its problem too', async (t) => {
  const { api, port } = await openTestApi(t)
  const certificate = createCertificate()
  const windowPort = await startWindowApi(api.handler, certificate)
  const askByTls = async () => {
    const sent = secureRequest({
      port: windowPort,
      host: '127.0.0.1',
      path: '/api/v1/health',
      agent: false,
      ca: certificate.cert,
      checkServerIdentity: () => undefined,
    })
    const [response] = (await once(sent.end(), 'response')) as [IncomingMessage]
    return JSON.parse(await text(response))
  }
  assert.equal((await askByTls()).instanceId, API_INSTANCE_ID)
  assert.equal(apiPort(), port)
  api.answerProblem('The disk is full.')
  assert.equal((await askByTls()).error.message, 'The disk is full.')
})

/** Sends exactly these headers; `Host: null` leaves out the one that would be added. */
async function ask(port: number, line: string, headers: Record<string, string | null>) {
  const [method, path] = line.split(' ')
  const { Host: host, ...others } = headers
  const sent = request({
    port,
    method,
    path,
    agent: false,
    setHost: host === undefined,
    headers: { ...(others as Record<string, string>), ...(host && { Host: host }) },
  })
  const [response] = (await once(sent.end(), 'response')) as [IncomingMessage]
  const body = await text(response)
  const isJson = response.headers['content-type']?.startsWith('application/json')
  return {
    status: response.statusCode,
    message: isJson ? (JSON.parse(body).error?.message as string) : '',
  }
}
