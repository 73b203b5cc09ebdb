// Needs a process of its own: it starts a browser.

import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { startBrowser } from './browser.ts'
import { findBrowser } from './findBrowser.js'

const env = { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '' }

const skip = process.platform !== 'linux' // the others have no /proc

test('a killed back end leaves no browser, and the next start has its profile', {
  skip,
}, async (t) => {
  const profileFolder = mkdtempSync(join(tmpdir(), 'browser-'))
  // Put there before the first start, so that the check further down can tell whether starting
  // clears it.
  const oldTexts = join(profileFolder, 'Default', 'Storage', 'app', 'Cache', 'answers')
  mkdirSync(oldTexts, { recursive: true })
  // The other process gets these as JSON and this one uses them directly, so both work on the same
  // profile.
  const options = { profileFolder, kind: 'isolated', env } as const
  // The code has no file of its own to import relative to, so the module's full address is written
  // into it. It prints the process id of the browser it started.
  const source = `
    import { startBrowser } from ${JSON.stringify(import.meta.resolve('./browser.ts'))}
    const { connection } = await startBrowser(${JSON.stringify(options)})
    const { processInfo } = await connection.browser.send('SystemInfo.getProcessInfo')
    console.log(processInfo.find(({ type }) => type === 'browser').id)`
  const backEnd = spawn(process.execPath, ['--input-type=module', '-e', source])
  const [pid] = await once(backEnd.stdout, 'data')
  // This signal can't be caught, so the back end has no chance to end its browser itself.
  backEnd.kill('SIGKILL')

  const browser = await startBrowser(options)
  t.after(async () => {
    await browser.end()
    // What it was writing may come a moment after its end.
    rmSync(profileFolder, { recursive: true, maxRetries: 9 })
  })
  const former = `/proc/${String(pid).trim()}/status`
  // A process that has ended stays listed in state Z until its parent collects it, so a remaining
  // entry doesn't mean that it still runs.
  const hasEnded = !existsSync(former) || /^State:\s+Z/m.test(readFileSync(former, 'utf8'))
  assert.ok(hasEnded)

  assert.equal(existsSync(oldTexts), false)
  // A browser that didn't know a setting would have left it out.
  await browser.end()
  // Read only after the browser has ended, so that it is no longer running while its file is
  // checked.
  const preferences = readFileSync(join(profileFolder, 'Default', 'Preferences'), 'utf8')
  const { printing, extensions } = JSON.parse(preferences)
  assert.deepEqual([printing.enabled, extensions.theme.system_theme], [false, 0])
})

test('a window opens in its first size, and from then on as it was closed', async (t) => {
  const profileFolder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(profileFolder, { recursive: true, maxRetries: 9 }))
  const opens = 'data:text/html,<title>A window</title>'
  // Each row's `next` is the size the following row expects: the first window opens at 1200 by
  // 800, is set to 900 by 700 and closed, and the second must open at 900 by 700. The last row
  // changes nothing.
  for (const [width, height, next] of [
    [1200, 800, { width: 900, height: 700 }],
    [900, 700, { width: 1000, height: 720 }],
    [1000, 720, {}],
  ] as const) {
    const browser = await startBrowser({ profileFolder, kind: 'plain', opens, env })
    const { connection } = browser
    // The page's address is how its window is recognised among the browser's targets.
    const { targetId } = await connection.findTarget(({ url }) => url === opens)
    const { windowId, bounds } = await connection.browser.send('Browser.getWindowForTarget', {
      targetId,
    })
    assert.deepEqual([bounds.width, bounds.height], [width, height])
    await connection.browser.send('Browser.setWindowBounds', { windowId, bounds: next })
    await browser.end()
  }
})

test('the log tells of a browser that crashed, and of no other end', { skip }, async (t) => {
  const profileFolder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(profileFolder, { recursive: true, maxRetries: 9 }))
  // Keeps the messages off the console and records them for the comparison at the end.
  const report = t.mock.method(console, 'error', () => {})
  const start = () => startBrowser({ profileFolder, kind: 'isolated', env })

  const closed = await start()
  assert.equal(await closed.hasCrashed(), false)
  await closed.end()
  // Asked again after the end, because an end that was ordered must not count as a crash.
  assert.equal(await closed.hasCrashed(), false)
  const crashed = await start()
  const { processInfo } = await crashed.connection.browser.send('SystemInfo.getProcessInfo')
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL')
  // The kill takes effect on its own time, so the question waits until the connection has ended.
  await crashed.connection.ended
  assert.equal(await crashed.hasCrashed(), true)
  // The list covers both browsers: a single entry also proves that the first one ended without a
  // message.
  assert.deepEqual(
    report.mock.calls.map(({ arguments: [text] }) => text),
    ['[window] The browser stopped (SIGKILL)'],
  )
})

test('no browser is one that is named but not there, a folder, or one from a snap package', (t) => {
  assert.equal(findBrowser({ BRINDLEWICK_BROWSER: '/nowhere/browser' }), null)
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'chromium'))
  const starter = join(folder, 'chromium-browser')
  // It is executable, so a missing permission can't be the reason for turning it down.
  writeFileSync(starter, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n', { mode: 0o700 })
  // Null passes, and so does a browser found elsewhere on this machine; only a path inside the
  // folder fails.
  assert.ok(!findBrowser({ PATH: folder })?.startsWith(folder))
})
