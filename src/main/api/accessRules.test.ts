import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  apiRoutePath,
  isAllowedOrigin,
  isLoopbackHost,
  isReadingPost,
  isRendererOnlyRoute,
} from './accessRules.ts'

const STORE_ID = 'bwcpkpmhcpokdmkgijpnkalfhglhbkgp'

for (const [host, expected] of [
  ['127.0.0.1:31820', true],
  ['localhost', true],
  ['[::1]:31820', true],
  ['[::1', false],
  ['LOCALHOST', false],
  ['127.0.0.2', false],
  ['127.0.0.1.example.com', false],
  ['localhost.example.com:31820', false],
  ['', false],
  [undefined, false],
] as const) {
  test(`isLoopbackHost: ${host}`, () => assert.equal(isLoopbackHost(host), expected))
}

for (const [origin, packaged, expected] of [
  ['null', true, true],
  ['file://', true, true],
  ['http://localhost:5173', true, true],
  ['http://localhost:5174', false, false],
  ['https://example.com', false, false],
  [`chrome-extension://${STORE_ID}`, true, true],
  ['chrome-extension://somebodyelses', true, false],
  ['chrome-extension://somebodyelses', false, true],
] as const) {
  test(`isAllowedOrigin: ${origin}, ${packaged ? 'installed' : 'from source'}`, () =>
    assert.equal(isAllowedOrigin(origin, packaged), expected))
}

for (const [path, expected] of [
  ['/api/v1', ''],
  ['/api/v1/blocks', '/blocks'],
  ['/api/v1/%62locks', '/%62locks'],
  ['/api/v1/', null],
  ['/api/v1/blocks/', null],
  ['/api/v1//blocks', null],
  ['/api/v10/blocks', null],
  ['/API/v1/blocks', null],
  ['/', null],
] as const) {
  test(`apiRoutePath: ${path}`, () => assert.equal(apiRoutePath(path), expected))
}

for (const [route, expected] of [
  ['GET /api-token', true],
  ['POST /extension-token/regenerate', true],
  ['GET /mcp/clients', true],
  ['POST /mcp/clients/cursor/add', true],
  ['GET /mcp/clientship', false],
  ['POST /app-lock/verify', true],
  ['GET /ai', true],
  ['GET /ai/status', true],
  ['GET /aide', false],
  ['GET /web-history', true],
  ['POST /workspace/import', true],
  ['GET /workspace/export', false],
  ['GET /settings', false],
  ['PATCH /settings', true],
  ['PATCH /config', false],
  ['GET /libraries', false],
  ['GET /libraries-overview', false],
  ['POST /libraries', true],
  ['DELETE /libraries/a', true],
  ['GET /libraries/a/members', false],
  ['GET /libraries/a/requests/b', true],
  ['GET /profile', false],
  ['PATCH /profile', true],
  ['GET /identity', false],
  ['GET /identity/pending-kit', true],
  ['POST /identity/kit-confirmed', true],
  ['GET /notifications', true],
  ['POST /notices/a/dismiss', true],
  ['GET /recently-deleted', false],
  ['POST /recently-deleted/purge', true],
  ['POST /recently-deleted/block/a/restore', false],
  ['GET /backup/files', true],
] as const) {
  test(`isRendererOnlyRoute: ${route}`, () => {
    const [method, path] = route.split(' ')
    assert.equal(isRendererOnlyRoute(method, path), expected)
  })
}

for (const [route, expected] of [
  ['POST /prompts/a/resolve', true],
  ['POST /skills/a/zip', true],
  ['PATCH /prompts/a/resolve', false],
  ['POST /prompts/a/b/resolve', false],
  ['POST /prompts', false],
] as const) {
  test(`isReadingPost: ${route}`, () => {
    const [method, path] = route.split(' ')
    assert.equal(isReadingPost(method, path), expected)
  })
}
