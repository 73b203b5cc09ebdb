/** The way from an AI app to the library: the local API of the Brindlewick that runs here. */
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { API_BASE_PATH, API_TOKEN_FILE, resolveApiPort } from '../shared/apiAddress.ts'
import { compareAppVersions } from '../shared/appVersions.ts'
import {
  MCP_CLIENT_HEADER,
  MCP_TOOLS_HEADER,
  mcpToolsFingerprint,
} from '../shared/chat/mcpTools.ts'
import { LibraryToolError } from '../shared/chat/tools/tool.ts'
import { isPlainObject } from '../shared/isPlainObject.ts'
import { parseJson } from '../shared/json/parseJson.ts'
import { resolveUserDataPaths } from '../shared/userDataPaths.ts'

/** Written in when the program is built. */
declare const BRINDLEWICK_VERSION: string
export const VERSION = BRINDLEWICK_VERSION

/** A person who was told to start Brindlewick needs a moment for it; a start takes some seconds. */
const START_WAIT_MS = 8000
const TRY_AGAIN_MS = 400

export type ClientAccess = 'off' | 'read-only' | 'full'
type Init = { method: string; body?: string }

export class Connection {
  /** As the AI app names itself. */
  clientName: string | undefined
  readonly #address = `http://127.0.0.1:${resolveApiPort(process.env)}${API_BASE_PATH}`

  async request(path: string, init?: Init): Promise<unknown> {
    const response = await this.#send(path, init)
    return response.status === 204 ? undefined : response.json()
  }

  async fetchBytes(path: string) {
    const response = await this.#send(path)
    const bytes = new Uint8Array(await response.arrayBuffer())
    return { bytes, header: (name: string) => response.headers.get(name) }
  }

  /** Null while Brindlewick can't be asked. */
  async access(): Promise<ClientAccess | null> {
    try {
      const { externalAccess } = (await this.request('/settings')) as {
        externalAccess: ClientAccess
      }
      return externalAccess
    } catch (error) {
      return error instanceof LibraryToolError && error.status === 403 ? 'off' : null
    }
  }

  /** What to do when this program is older than the application; null when it isn't. */
  async olderNote(): Promise<string | null> {
    try {
      const response = await fetch(`${this.#address}/health`)
      const { version } = (await response.json()) as { version: string }
      if (compareAppVersions(version, VERSION) <= 0) return null
      return "Brindlewick is newer than this connection to it. Restart this AI app; if that doesn't help, add Brindlewick to it again in Settings → AI & connected apps."
    } catch {
      return null
    }
  }

  async #send(path: string, init?: Init): Promise<Response> {
    let response = await this.#reach(path, init)
    // The token changes when the person makes a new one, or starts another library's copy.
    if (response.status === 401) response = await this.#reach(path, init)
    if (response.ok) return response
    if (response.status === 401) {
      throw new LibraryToolError(
        401,
        "Brindlewick doesn't know this connection. Add Brindlewick to this AI app again in Settings → AI & connected apps.",
      )
    }
    const answer = parseJson(await response.text())
    const error = isPlainObject(answer) ? answer.error : null
    const message = isPlainObject(error) && typeof error.message === 'string' && error.message
    throw new LibraryToolError(response.status, message || `Request failed: ${response.status}`)
  }

  /** Waits for a Brindlewick that is just being started. */
  async #reach(path: string, init?: Init): Promise<Response> {
    const end = performance.now() + START_WAIT_MS
    for (;;) {
      try {
        return await fetch(this.#address + path, { ...init, headers: await this.#headers() })
      } catch (error) {
        // Only what never arrived may be sent again.
        if (!isNotRunning(error)) {
          throw new LibraryToolError(
            0,
            'The connection to Brindlewick broke off. Look whether the change was made before you try again.',
          )
        }
        if (performance.now() > end) {
          throw new LibraryToolError(
            0,
            'Brindlewick is not running. Ask the person to start it, then try again.',
          )
        }
        await wait(TRY_AGAIN_MS)
      }
    }
  }

  async #headers(): Promise<Record<string, string>> {
    const { platform, env } = process
    const { dir } = resolveUserDataPaths({ platform, home: homedir(), env, join })
    const token = await readFile(join(dir, API_TOKEN_FILE), 'utf8')
    const name = this.clientName?.replace(/[^\x20-\x7e]/g, '').trim()
    return {
      'Content-Type': 'application/json',
      Authorization: `Bearer ${token.trim()}`,
      [MCP_TOOLS_HEADER]: mcpToolsFingerprint(),
      ...(name && { [MCP_CLIENT_HEADER]: name }),
    }
  }
}

/** Nobody listens there, or there has never been a library. */
function isNotRunning(error: unknown): boolean {
  const { code, cause } = error as { code?: string; cause?: { code?: string } }
  return code === 'ENOENT' || cause?.code === 'ECONNREFUSED'
}
