/*
 * Plays the life of the window with fakes: links that come early, closing, crashes of the browser
 * and stops of the page. The window, the options it was opened with and the times of the last
 * stops are kept in the module, so the tests share them and their order matters. Notices are
 * shared too, which is why a test dismisses those it caused.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { type AppWindow, WindowClosedError } from '../../platform/window/appWindow.ts'
import { BridgeHost } from '../../platform/window/bridgeHost.ts'
import type { WindowSettings } from '../../platform/window/fillWindow.ts'
import { Spelling } from '../../platform/window/spelling.ts'
import { dismissNotice } from '../notices/appNotices.ts'
import { listNotifications } from '../notices/notifications.ts'
import {
  createWindow,
  getMainWindow,
  handleDeepLink,
  handleSecondStart,
  type MainWindowOptions,
} from './mainWindow.ts'

/** A window that notes what it is told. */
function fakeWindow() {
  // Pushed items and calls for focus go into one list, so their order can be checked.
  const told: unknown[] = []
  const closing: (() => void)[] = []
  let closed = false
  const window = {
    push: (_channel: string, target: unknown) => told.push(target),
    focus: async () => void told.push('focus'),
    isClosed: () => closed,
    on(event: string, listener: () => void) {
      if (event === 'closed') closing.push(listener)
    },
  } as unknown as AppWindow
  function close() {
    // Set before the listeners run, so that the window already counts as closed for them.
    closed = true
    for (const listener of closing) listener()
  }
  return { window, told, close }
}

function optionsFor(
  windows: AppWindow[],
  hasCrashed = false,
  onClosed: MainWindowOptions['onClosed'] = () => {},
) {
  return {
    desktop: {
      // Each opening takes the next window from the list, so a test decides which one follows a
      // closed one.
      openWindow: async () => windows.shift() as AppWindow,
      hasCrashed: async () => hasCrashed,
    },
    bridge: new BridgeHost(),
    spelling: new Spelling(''),
    rendererToken: '',
    apiPort: 1,
    secureApiPorts: { calls: 1, streams: 1 },
    onClosed,
  } satisfies MainWindowOptions
}

test('a link waits for the window, and a closed window opens again for it', async () => {
  const [first, second] = [fakeWindow(), fakeWindow()]
  const options = optionsFor([first.window, second.window])

  // There is no window and there are no options yet, so these links can only wait. The second
  // replaces the first, and the third is no valid link and leaves the second in place.
  await handleDeepLink('brindlewick://prompt/1')
  await handleSecondStart(['--x', 'brindlewick://prompt/2'])
  await handleDeepLink('brindlewick://nothing/3')
  await createWindow(options)
  assert.deepEqual(first.told, [{ kind: 'prompt', id: '2' }], 'only the latest')

  await handleSecondStart([])
  await handleSecondStart(['brindlewick://block/4'])
  assert.deepEqual(first.told.slice(1), ['focus', { kind: 'block', id: '4' }, 'focus'])

  // This counts as closed by the person, so nothing reopens by itself. The options are kept,
  // though, and the next link opens the second window with them.
  first.close()
  assert.equal(getMainWindow(), null)
  await handleSecondStart(['brindlewick://block/5'])
  assert.deepEqual(second.told, [{ kind: 'block', id: '5' }])
})

test('a window that its browser took along opens again, but not for ever', async () => {
  const [first, second] = [fakeWindow(), fakeWindow()]
  const gone = Promise.withResolvers<unknown>()
  await createWindow(optionsFor([first.window, second.window], true, gone.resolve))
  first.close()
  // Reopening goes on after `close` has returned; one turn of the event loop is enough, as the
  // fakes have nothing to wait for.
  await setImmediate()
  assert.equal(getMainWindow(), second.window)
  const [notice] = listNotifications()
  assert.equal(notice.code, 'window-crashed')
  assert.equal(dismissNotice(notice.id), true)
  assert.deepEqual(listNotifications(), [])

  // The second crash comes within a minute of the first, so the window stays closed and the reason
  // goes to `onClosed`. The options are forgotten as well, so another start opens nothing.
  second.close()
  assert.match(String(await gone.promise), /stops by itself/)
  await handleSecondStart([])
  assert.equal(getMainWindow(), null)
})

test('a page that stops is shown anew and says so, but not again and again', async () => {
  const options = optionsFor([])
  let settings: WindowSettings | undefined
  // Keeps the settings that the window is opened with, so that the test can report a stopped page
  // as the browser would.
  options.desktop.openWindow = async (...[given]: unknown[]) => {
    settings = given as WindowSettings
    return fakeWindow().window
  }
  await createWindow(options)
  let reloads = 0
  const reload = async () => void reloads++
  const stop = (isWebTab: boolean) =>
    settings?.onStopped?.({ isWebTab, reason: 'killed', exitCode: 9, reload })
  // A web tab is neither reloaded nor counted, so the first stop of the page after it still gets
  // its reload.
  stop(true)
  assert.deepEqual([reloads, listNotifications()], [0, []])
  // The second stop comes within five seconds of the first and is only logged, which leaves one
  // reload.
  stop(false)
  stop(false)
  assert.equal(reloads, 1)
  const [notice] = listNotifications()
  assert.equal(notice?.code, 'window-crashed')
  dismissNotice(notice!.id)
})

test('a browser that crashes while the window opens is told from a person who closes it', async () => {
  for (const [hasCrashed, expected] of [
    [true, /stops by itself/],
    [false, WindowClosedError],
  ] as const) {
    const options = optionsFor([], hasCrashed)
    // Both cases fail with the same error; only the answer of `hasCrashed` decides whether it is
    // passed on or replaced.
    options.desktop.openWindow = () => Promise.reject(new WindowClosedError())
    await assert.rejects(createWindow(options), expected)
  }
})
