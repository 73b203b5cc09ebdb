import assert from 'node:assert/strict'
import { test } from 'node:test'
import { resolveApiPort } from './apiAddress.ts'

test('only a real port takes the place of the usual one', () => {
  const ports = ['31999', '0', '65536', '12.5', 'abc', '', undefined].map((port) =>
    resolveApiPort({ BRINDLEWICK_API_PORT: port }),
  )
  assert.deepEqual(ports, [31999, 31820, 31820, 31820, 31820, 31820, 31820])
})
