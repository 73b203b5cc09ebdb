import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RecoveryKit } from '../../shared/schemas/kits.ts'
import { installSyncIdentitySetup } from '../sync/store/identity.ts'
import { openTestApi } from './testApi.ts'

test('no recovery kit leaves without the password, and only the person’s own sets another', async (t) => {
  const { call } = await openTestApi(t)
  installSyncIdentitySetup()
  const first = await call<{ kit: RecoveryKit }>('renderer', 'POST /app-lock/kit')
  await call('renderer', 'POST /app-lock/enable', { password: 'first' })

  const needed = 'Enter your App Lock password to make a new recovery kit.'
  for (const [route, body] of [
    ['POST /app-lock/kit', undefined],
    ['POST /identity/kit', {}],
    ['POST /identity/kit', { appLockPassword: 'other', newIdentity: true }],
  ] as const) {
    assert.equal((await call('renderer', route, body)).message, needed, route)
  }
  const replaced = { appLockPassword: 'first', newIdentity: true }
  const { body: kit } = await call<RecoveryKit>('renderer', 'POST /identity/kit', replaced)

  const open = async ({ file, code }: RecoveryKit, newPassword: string) => {
    const sent = { kit: { file: JSON.stringify(file), code }, newPassword }
    const { message, status } = await call('renderer', 'POST /app-lock/reset-with-kit', sent)
    return message ?? status
  }
  assert.match(String(await open(first.body.kit, 'second')), /^That kit isn’t for the keys/)
  assert.equal(await open(kit, 'abc'), 'Password must be at least 4 characters.')
  assert.equal(await open(kit, 'second'), 200)
  const { body } = await call('renderer', 'POST /app-lock/verify', { password: 'second' })
  assert.deepEqual(body, { valid: true })
})
