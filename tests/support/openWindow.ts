/** The application's real window, which nobody sees, with its web tabs and a back end of this process. */

import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { buildInterface } from '../../scripts/build.js'
import { allowWindowOrigin } from '../../src/main/api/accessRules.ts'
import { startWindowApi } from '../../src/main/api/server.ts'
import { openTestApi, type TestApi, tokenOf } from '../../src/main/api/testApi.ts'
import { dataFolder } from '../../src/main/dataFolder.ts'
import { createWindow, getMainWindow } from '../../src/main/shell/mainWindow.ts'
import { installWebTabs } from '../../src/main/web/webTabs.ts'
import { TEST_OPEN_LOG_ENV } from '../../src/platform/opener.ts'
import type { AppWindow } from '../../src/platform/window/appWindow.ts'
import { BridgeHost } from '../../src/platform/window/bridgeHost.ts'
import { createCertificate } from '../../src/platform/window/certificate.ts'
import { type Desktop, startDesktop } from '../../src/platform/window/desktop.ts'
import type { Guest } from '../../src/platform/window/guest.ts'
import { Spelling } from '../../src/platform/window/spelling.ts'
import { PATIENCE_MS } from './patience.ts'

/** `fill` writes what the page finds in its library from the start. */
export async function openWindow(
  t: TestContext,
  fill: (call: TestApi['call']) => Promise<unknown>,
) {
  // Before the library that its page reads.
  const open: { desktop?: Desktop } = {}
  t.after(() => open.desktop?.close())
  const { port, api, call } = await openTestApi(t)
  await call('renderer', 'PATCH /settings', {
    featureSetupComplete: true,
    packsOfferDismissed: true,
  })
  await fill(call)
  const openLog = join(dataFolder(), 'opened')
  process.env[TEST_OPEN_LOG_ENV] = openLog
  const certificate = createCertificate()
  const desktop = await startDesktop({
    profileFolder: join(dataFolder(), 'browser'),
    pagesFolder: await buildInterface(),
    trustedKey: certificate.fingerprint,
    chooseDownloadPath: async () => null,
    onDownloadFailed() {},
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '' },
  })
  open.desktop = desktop
  allowWindowOrigin(desktop.origin)
  const bridge = new BridgeHost()
  installWebTabs({ bridge, getMainWindow, openLink() {} })
  await createWindow({
    desktop,
    bridge,
    spelling: new Spelling(join(dataFolder(), 'words')),
    rendererToken: tokenOf('renderer'),
    apiPort: port,
    secureApiPorts: {
      calls: await startWindowApi(api.handler, certificate),
      streams: await startWindowApi(api.handler, certificate),
    },
    onClosed() {},
  })
  const window = getMainWindow()!
  return { window, call, openLog }
}

/** Clicks on the first control in sight that has this name. */
export async function press(window: AppWindow, name: string) {
  const find = `[...document.querySelectorAll('button, [role=option]')].find((it) =>
    !it.closest('[inert]') && (it.ariaLabel ?? it.textContent.trim()) === ${JSON.stringify(name)})`
  await until(window, `${find} !== undefined`)
  await window.evaluate(`${find}.click()`)
}

export async function until(page: Pick<AppWindow | Guest, 'evaluate'>, condition: string) {
  // While a page is replaced by the next, neither of them answers.
  const isSo = () => page.evaluate(condition).catch(() => false)
  // Made here, it tells where the test waits.
  const problem = new Error(`Still not so: ${condition}`)
  const tooLate = wait(PATIENCE_MS, undefined, { ref: false }).then(() => {
    throw problem
  })
  // A page that hangs doesn't even answer.
  while (!(await Promise.race([isSo(), tooLate]))) await wait(20)
}
