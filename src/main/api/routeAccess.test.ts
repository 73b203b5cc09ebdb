import assert from 'node:assert/strict'
import { test } from 'node:test'
import { LocalModelError } from '../ai/local/localModelError.ts'
import type { ApiClientKind } from '../storage/requestContext.ts'
import { updateSettings } from '../storage/settings.ts'
import { ROUTES } from './routes/all.ts'
import { openTestApi } from './testApi.ts'

// Who may call each route. A route that stands in none of these lists, or in two, fails
// the test: whoever adds one decides here who gets it.

const ANYBODY = ['GET /health']

const WINDOW_ONLY = [
  'GET /api-token',
  'POST /api-token/regenerate',
  'GET /extension-token',
  'POST /extension-token/regenerate',
  'GET /mcp/clients',
  'POST /mcp/clients/:client/add',
  'PATCH /settings',
  'POST /app-lock/enable',
  'POST /app-lock/verify',
  'POST /app-lock/change',
  'POST /app-lock/disable',
  'GET /ai/status',
  'PUT /ai/keys/:provider',
  'DELETE /ai/keys/:provider',
  'POST /ai/test/:provider',
  'GET /ai/local/manifest',
  'GET /ai/local/hardware',
  'POST /ai/local/licence/accept',
  'POST /ai/local/download',
  'POST /ai/local/download/cancel',
  'DELETE /ai/local/model',
  'POST /ai/assist',
  'POST /ai/runs/:id/outcome',
  'GET /ai/activity',
  'DELETE /ai/runs',
  'GET /chat-draft',
  'PUT /chat-draft',
  'GET /typed-texts',
  'PUT /typed-texts',
  'GET /chats',
  'POST /chats',
  'DELETE /chats',
  'GET /chats/:id',
  'PATCH /chats/:id',
  'DELETE /chats/:id',
  'POST /chats/:id/messages',
  'POST /chats/:id/messages/:messageId/retry',
  'POST /chats/:id/approvals/:approvalId',
  'GET /web-history',
  'DELETE /web-history',
  'DELETE /web-history/:id',
  'POST /libraries',
  'GET /libraries/:id/own-prompts',
  'GET /libraries/:id/unshared',
  'PATCH /libraries/:id',
  'DELETE /libraries/:id',
  'POST /recently-deleted/purge',
  'POST /items/change',
  'POST /items/move-plan',
  'POST /workspace/import',
  'GET /backup',
  'PATCH /backup',
  'POST /backup/now',
  'GET /backup/files',
  'POST /backup/contents',
  'POST /backup/restore',
  'GET /packs',
  'POST /packs/:pack/add',
  'POST /packs/add-file',
  'PATCH /profile',
  'POST /identity/kit-confirmed',
  'GET /notifications',
  'POST /notices/whats-new/seen',
  'POST /sync/now',
  'POST /notices/:notice/dismiss',
  'POST /identity/kit-check',
  'GET /identity/pending-kit',
  'POST /identity/kit',
  'POST /identity/rejoin',
  'POST /app-lock/kit',
  'POST /app-lock/reset-with-kit',
  'POST /libraries/:id/sync',
  'POST /libraries/:id/resync',
  'POST /libraries/:id/lists/:list/choose',
  'POST /libraries/:id/copy-unshared',
  'POST /libraries/:id/issues/:code/:key/dismiss',
  'POST /libraries/:id/connect',
  'POST /libraries/:id/folder',
  'POST /libraries/:id/new-folder',
  'POST /libraries/join',
  'POST /libraries/restore',
  'POST /libraries/:id/delete-for-everyone',
  'POST /libraries/:id/stop-syncing',
  'PATCH /libraries/:id/members/:memberId',
  'POST /libraries/:id/members/:memberId/remove',
  'POST /libraries/:id/members/:memberId/transfer',
  'GET /libraries/:id/requests/:deviceId',
  'POST /libraries/:id/requests/:deviceId/approve',
  'POST /libraries/:id/requests/:deviceId/decline',
  'POST /libraries/:id/requests/:deviceId/vouch',
  'POST /libraries/:id/devices/revoke',
  'POST /libraries/:id/devices/:deviceId/skip-gap',
  'POST /libraries/:id/devices/:deviceId/take-left-out',
  'POST /libraries/:id/approving-pc',
  'POST /libraries/:id/approving-pc/kit',
]

const READS = [
  'GET /guides/search',
  'GET /config',
  'GET /blocks',
  'GET /blocks/:id',
  'GET /blocks/:id/versions',
  'GET /blocks/:id/namesakes',
  'GET /blocks/:id/evaluation',
  'GET /blocks/:id/notes',
  'GET /blocks/:id/expected-outputs',
  'GET /version-counts',
  'GET /prompts',
  'GET /prompts/:id',
  'GET /prompts/:id/resolve',
  'POST /prompts/:id/resolve',
  'GET /prompts/:id/steps',
  'GET /prompts/:id/namesakes',
  'GET /prompts/:id/evaluation',
  'GET /prompts/:id/versions',
  'GET /prompts/:id/files',
  'GET /prompts/:id/files/:fileId',
  'GET /prompts/:id/notes',
  'GET /prompts/:id/expected-outputs',
  'GET /skills/:id',
  'GET /skills/:id/zip',
  'POST /skills/:id/zip',
  'GET /expected-outputs/:id',
  'GET /expected-outputs/:id/attachment',
  'GET /notes/:id',
  'GET /folders',
  'GET /variables',
  'GET /variables/:id',
  'GET /unresolved-variables',
  'GET /search',
  'GET /settings',
  'GET /libraries',
  'GET /libraries/:id',
  'GET /libraries/:id/sync',
  'GET /libraries/:id/members',
  'GET /libraries/:id/invite',
  'GET /libraries/:id/lists',
  'GET /libraries/:id/devices/:deviceId/vouched',
  'GET /libraries-overview',
  'GET /authors',
  'GET /raters/:entityType/:id',
  'GET /recently-deleted',
  'GET /profile',
  'GET /identity',
]

const WRITES = [
  'GET /workspace/export', // the whole library at once is more than a read
  'PATCH /config',
  'POST /blocks',
  'PATCH /blocks/:id',
  'DELETE /blocks/:id',
  'POST /blocks/:id/copy',
  'POST /blocks/:id/archive',
  'POST /blocks/:id/restore',
  'POST /blocks/:id/move',
  'POST /blocks/:id/notes',
  'POST /blocks/:id/expected-outputs',
  'POST /prompts',
  'POST /prompts/from-code',
  'PATCH /prompts/:id/from-code',
  'PATCH /prompts/:id',
  'DELETE /prompts/:id',
  'POST /prompts/:id/copy',
  'POST /prompts/:id/archive',
  'POST /prompts/:id/restore',
  'POST /prompts/:id/move',
  'POST /prompts/:id/notes',
  'POST /prompts/:id/expected-outputs',
  'POST /prompts/:id/versions/:versionId/restore',
  'POST /skills',
  'PUT /skills/:id',
  'DELETE /expected-outputs/:id',
  'PATCH /notes/:id',
  'DELETE /notes/:id',
  'POST /folders',
  'PATCH /folders/:id',
  'DELETE /folders/:id',
  'POST /variables',
  'PATCH /variables/:id',
  'DELETE /variables/:id',
  'POST /recently-deleted/:entityType/:id/restore',
]

/** Remembered answers stay on this computer: the extension may use them, agents never. */
const REMEMBERED = ['GET /variables/runtime/history', 'POST /variables/runtime/history']
const FORGETS_ALL = ['DELETE /variables/runtime/history']

const LISTS = { ANYBODY, WINDOW_ONLY, READS, WRITES, REMEMBERED, FORGETS_ALL }
type List = keyof typeof LISTS

const REFUSED = {
  unknown: 'Missing or invalid API token',
  kept: 'This endpoint is only available to the Brindlewick desktop app itself.',
  off: 'Brindlewick is turned off for connected apps. Turn it on in Brindlewick under Settings → AI & connected apps.',
  readOnly:
    'Brindlewick is read-only for connected apps. To allow changes, choose Full access in Brindlewick under Settings → AI & connected apps.',
}

type Access = 'full' | 'read-only' | 'off'

/** The refusal that a client must get, or null where the route itself has to answer. */
function expectedRefusal(list: List, client: ApiClientKind | null, access: Access) {
  if (list === 'ANYBODY') return null
  if (client === null) return REFUSED.unknown
  if (client === 'renderer') return null
  if (list === 'WINDOW_ONLY' || list === 'FORGETS_ALL') return REFUSED.kept
  if (list === 'REMEMBERED' && client === 'mcp') return REFUSED.kept
  if (access === 'off') return REFUSED.off
  return list === 'WRITES' && access === 'read-only' ? REFUSED.readOnly : null
}

test('every route stands in one list of who may call it', () => {
  const routes = ROUTES.map(({ method, path }) => `${method} ${path}`)
  assert.deepEqual(Object.values(LISTS).flat().sort(), routes.sort())
})

for (const access of ['full', 'read-only', 'off'] as const) {
  test(`every route answers exactly the clients it is for, with access ${access}`, async (t) => {
    t.mock.method(console, 'warn', () => {})
    const failures = t.mock.method(console, 'error', () => {})
    process.env.BRINDLEWICK_TEST_INSTALLED_CLIENTS = ''
    // The model server is asked nothing: nobody answers there.
    process.env.BRINDLEWICK_TEST_LOCAL_MODEL_MANIFEST_URL = 'http://127.0.0.1:9/manifest.json'
    const api = await openTestApi(t)
    updateSettings({ externalAccess: access })

    for (const [list, routes] of Object.entries(LISTS)) {
      for (const route of routes) {
        for (const client of [null, 'extension', 'mcp', 'renderer'] as const) {
          const sent = route.startsWith('GET') ? undefined : {}
          const path = route.replaceAll(/:\w+/g, 'unknown')
          const { status, message } = await api.call(client, path, sent)
          const refusal = expectedRefusal(list as List, client, access)
          const who = `${route} for ${client ?? 'a stranger'}`
          if (refusal !== null) assert.equal(message, refusal, who)
          else
            assert.ok(
              !Object.values(REFUSED).some((text) => text === message),
              `${who}: ${message}`,
            )
          assert.notEqual(status, 500, who)
        }
      }
    }
    const bugs = failures.mock.calls.filter(
      ({ arguments: [error] }) => !(error instanceof LocalModelError),
    )
    assert.deepEqual(bugs, [])
  })
}
