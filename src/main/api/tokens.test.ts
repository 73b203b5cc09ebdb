// Needs a process of its own: the tokens aren't there yet.

import assert from 'node:assert/strict'
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openTestFolder } from '../storage/testLibrary.ts'
import {
  classifyApiToken,
  getExtensionApiToken,
  getExternalApiToken,
  getRendererApiToken,
  initApiToken,
  loadOrCreateToken,
  regenerateExternalApiToken,
} from './tokens.ts'

test('each token tells its client, until it is replaced', (t) => {
  const folder = openTestFolder(t)
  assert.throws(() => classifyApiToken('x'), /API token not initialized/)
  initApiToken()
  const agents = getExternalApiToken()
  assert.match(agents, /^[0-9a-f]{64}$/)
  assert.equal(readFileSync(join(folder, 'api-token.txt'), 'utf8'), agents)
  if (process.platform !== 'win32') {
    assert.equal(statSync(join(folder, 'api-token.txt')).mode & 0o777, 0o600)
  }

  assert.equal(classifyApiToken(getRendererApiToken()), 'renderer')
  assert.equal(classifyApiToken(getExtensionApiToken()), 'extension')
  assert.equal(classifyApiToken(agents), 'mcp')
  const wrongOnes = [
    '',
    agents[0],
    agents.slice(1),
    agents.slice(0, -1),
    `${agents}0`,
    agents.toUpperCase(),
    `é${agents.slice(1)}`,
  ]
  for (const wrong of wrongOnes) {
    assert.equal(classifyApiToken(wrong), null)
  }

  const renewed = regenerateExternalApiToken()
  assert.equal(classifyApiToken(agents), null)
  assert.equal(classifyApiToken(renewed), 'mcp')
  initApiToken()
  assert.equal(getExternalApiToken(), renewed)
})

test('a token edited by hand counts without its line end, an empty file not at all', (t) => {
  const folder = openTestFolder(t)
  writeFileSync(join(folder, 'mine.txt'), 'my own token\n')
  assert.equal(loadOrCreateToken('mine.txt'), 'my own token')
  writeFileSync(join(folder, 'empty.txt'), ' \n')
  assert.match(loadOrCreateToken('empty.txt'), /^[0-9a-f]{64}$/)
})
