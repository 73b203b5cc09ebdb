import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppWindow } from '../../platform/window/appWindow.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import { Spelling } from '../../platform/window/spelling.ts'
import {
  createWindow,
  getMainWindow,
  handleDeepLink,
  handleSecondStart,
  type MainWindowOptions,
} from './mainWindow.ts'

/** A window that notes what it is told. */
function fakeWindow() {
  const told: unknown[] = []
  let closed = false
  const window = {
    push: (_channel: string, target: unknown) => told.push(target),
    focus: async () => void told.push('focus'),
    isClosed: () => closed,
    on: () => () => {},
  } as unknown as AppWindow
  return { window, told, close: () => (closed = true) }
}

test('a link waits for the window, and a closed window opens again for it', async () => {
  const [first, second] = [fakeWindow(), fakeWindow()]
  const windows = [first.window, second.window]
  const desktop = { openWindow: async () => windows.shift() as AppWindow }
  const options: MainWindowOptions = {
    desktop,
    bridge: new BridgeHost(),
    spelling: new Spelling(''),
    rendererToken: '',
    apiPort: 1,
    secureApiPorts: { calls: 1, streams: 1 },
    onClosed() {},
  }

  await handleDeepLink('brindlewick://prompt/1')
  await handleSecondStart(['--x', 'brindlewick://prompt/2'])
  await handleDeepLink('brindlewick://nothing/3')
  await createWindow(options)
  assert.deepEqual(first.told, [{ kind: 'prompt', id: '2' }], 'only the latest')

  await handleSecondStart([])
  await handleSecondStart(['brindlewick://block/4'])
  assert.deepEqual(first.told.slice(1), ['focus', { kind: 'block', id: '4' }, 'focus'])

  first.close()
  assert.equal(getMainWindow(), null)
  await handleSecondStart(['brindlewick://block/5'])
  assert.deepEqual(second.told, [{ kind: 'block', id: '5' }])
})
