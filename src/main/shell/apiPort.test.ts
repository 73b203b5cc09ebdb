/*
 * Checks which values of the environment variable are taken as a port, and which failed system
 * calls count as a refused port.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPortRefused, resolveApiPort } from './apiPort.ts'

test('only a real port takes the place of the usual one', () => {
  // 65536 is one past the highest port and 12.5 is no integer, so both give the default.
  const ports = ['31999', '0', '65536', '12.5', 'abc', '', undefined].map((port) =>
    resolveApiPort({ BRINDLEWICK_API_PORT: port }),
  )
  assert.deepEqual(ports, [31999, 31820, 31820, 31820, 31820, 31820, 31820])
})

test('a file that may not be read is no refused port', () => {
  const refusals = ['listen', 'open'].map((syscall) =>
    isPortRefused(Object.assign(new Error(), { code: 'EACCES', syscall })),
  )
  assert.deepEqual(refusals, [true, false])
})
