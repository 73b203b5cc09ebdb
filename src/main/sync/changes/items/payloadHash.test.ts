import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { initSodium } from '../../format/crypto.ts'
import type { ChangePayload } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

before(initSodium)

test('the hash of a payload is fixed, and made of what lasts', () => {
  const payload: ChangePayload = {
    kind: 'folder',
    op: 'upsert',
    id: 'f1',
    row: {
      name: 'Café',
      parent_id: null,
      created_at: '2031-01-09T10:00:00.000Z',
      updated_at: '2031-01-09T10:11:12.000Z',
    },
    via: 'app',
    aiAssist: null,
  }
  const hash = '9ed3e9d3f25b2d9db11765afb82c7a127a189e4527e116871eb44b4fa05bfb3f'
  assert.equal(payloadHash(payload), hash)
  const resent: ChangePayload = { ...payload, op: 'restore', attachments: [], history: 'sent' }
  assert.equal(payloadHash(resent), hash)
  assert.notEqual(payloadHash({ ...payload, via: 'ai-app' }), hash)
})
