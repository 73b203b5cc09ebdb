// Needs a process of its own: it starts a browser.

import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { startDesktop } from '../../platform/window/desktop.ts'
import { Spelling } from '../../platform/window/spelling.ts'
import { createWindow, getMainWindow, handleDeepLink, handleSecondStart } from './mainWindow.ts'

test('a link reaches the page, also one that came before the page listens', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-'))
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Brindlewick</title>')
  const desktop = await startDesktop({
    profileFolder: join(folder, 'profile'),
    pagesFolder: folder,
    trustedKey: '',
    chooseDownloadPath: async () => null,
    onDownloadFailed() {},
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '' },
  })
  t.after(async () => {
    await desktop.close()
    rmSync(folder, { recursive: true })
  })

  await handleDeepLink('brindlewick://prompt/first')
  await createWindow({
    desktop,
    bridge: new BridgeHost(),
    spelling: new Spelling(join(folder, 'words')),
    rendererToken: '',
    apiPort: 1,
    secureApiPorts: { calls: 1, streams: 1 },
    onClosed() {},
  })
  const page = getMainWindow()
  const nextLink =
    'new Promise((resolve) => { const stop = brindleWick.onDeepLink((target) => { setTimeout(() => stop()); resolve(target) }) })'
  assert.deepEqual(await page?.evaluate(nextLink), { kind: 'prompt', id: 'first' })

  const next = page?.evaluate(nextLink)
  await handleSecondStart(['brindlewick://block/second'])
  assert.deepEqual(await next, { kind: 'block', id: 'second' })
})
