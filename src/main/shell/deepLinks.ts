/** Addresses of ours that open an item: `brindlewick://prompt/<id>` and `brindlewick://block/<id>`. */

import { join } from 'node:path'
import type { DeepLinkTarget } from '../../bridge/types.ts'
import { registerScheme } from '../../platform/deepLinks.ts'
import { USER_DATA_DIR_ENV } from '../../shared/userDataPaths.ts'
import { APP_FOLDER } from '../appFolder.ts'
import { errorKind, logDiagnosticsEvent } from '../log/log.ts'

const DEEP_LINK_PROTOCOL = 'brindlewick'

/**
 * From now on the system opens our addresses with this copy of the application. It starts it with
 * the standard data folder: a copy that works elsewhere would open the library of another one.
 */
export async function registerLinks(env: NodeJS.ProcessEnv = process.env) {
  if (env[USER_DATA_DIR_ENV]) return
  try {
    await registerScheme(DEEP_LINK_PROTOCOL, [process.execPath, join(APP_FOLDER, 'start.js')], env)
  } catch (error) {
    logDiagnosticsEvent('warn', 'app', `Links can't open Brindlewick here: ${errorKind(error)}`)
  }
}

export function parseDeepLink(rawUrl: string): DeepLinkTarget | null {
  const url = URL.parse(rawUrl)
  if (url?.protocol !== `${DEEP_LINK_PROTOCOL}:`) return null
  const id = decode(url.pathname.replace(/^\//, ''))
  const kind = url.host
  return id && (kind === 'prompt' || kind === 'block') ? { kind, id } : null
}

export function findDeepLinkArg(argv: readonly string[]): string | null {
  return argv.find((arg) => arg.startsWith(`${DEEP_LINK_PROTOCOL}://`)) ?? null
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}
