/** A whole back end as a process of its own, with a data folder and a port that nobody else has. */

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { EXTENSION_TOKEN_FILE } from '../../src/main/api/tokens.ts'
import type { ApiClientKind } from '../../src/main/storage/requestContext.ts'
import { API_BASE_PATH, API_TOKEN_FILE } from '../../src/shared/apiAddress.ts'
import { buildBackEnd } from './builds.ts'

const SOURCES = fileURLToPath(new URL('../../src/main/main.ts', import.meta.url))

/** With room for what a start makes, no time goes into clearing up meanwhile. */
const FLAGS = ['--min-semi-space-size=16']

export interface BackEndOptions {
  /** A folder to use and to leave as it is; without one, a new folder that `stop` removes. */
  dataFolder?: string
  env?: NodeJS.ProcessEnv
  /** Runs as `npm start` has it, which takes longer. */
  fromSources?: boolean
}

export interface BackEnd {
  readonly pid: number | undefined
  readonly port: number
  readonly dataFolder: string
  readonly tokens: Record<ApiClientKind, string>
  /** Calls the API as one of its clients, or as a stranger; the path stands below its base path. */
  request<Body = unknown>(
    client: ApiClientKind | null,
    method: string,
    path: string,
    body?: unknown,
  ): Promise<{ status: number; body: Body }>
  /** Ends it as closing the application does. */
  stop(): Promise<void>
}

export async function startBackEnd(options: BackEndOptions = {}): Promise<BackEnd> {
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), 'brindlewick-'))
  const tokenFile = join(dataFolder, 'renderer-token.txt')
  rmSync(tokenFile, { force: true })
  const port = await freePort()
  const program = options.fromSources ? SOURCES : await buildBackEnd()
  const child = spawn(process.execPath, [...FLAGS, program], {
    // The back end quits when this process has gone: its channel tells.
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    env: {
      ...process.env,
      // No test may touch the keys of the person who runs it.
      DBUS_SESSION_BUS_ADDRESS: 'disabled:',
      XDG_STATE_HOME: join(dataFolder, 'state'),
      BRINDLEWICK_USER_DATA_DIR: dataFolder,
      BRINDLEWICK_API_PORT: String(port),
      BRINDLEWICK_TEST_NO_WINDOW: '1',
      BRINDLEWICK_TEST_TOKEN_FILE: tokenFile,
      ...options.env,
    },
  })
  const ended = once(child, 'exit')
  let problems = ''
  child.stderr?.on('data', (text) => {
    problems += text
  })
  // It writes the token when it answers.
  while (readText(tokenFile) === '') {
    if (child.exitCode !== null) throw new Error(`The back end did not start: ${problems}`)
    await wait(10)
  }

  const tokens = {
    renderer: readText(tokenFile),
    extension: readText(join(dataFolder, EXTENSION_TOKEN_FILE)),
    mcp: readText(join(dataFolder, API_TOKEN_FILE)),
  }
  return {
    pid: child.pid,
    port,
    dataFolder,
    tokens,
    async request(client, method, path, body) {
      const response = await fetch(`http://127.0.0.1:${port}${API_BASE_PATH}${path}`, {
        method,
        headers: {
          'Content-Type': 'application/json',
          ...(client && { Authorization: `Bearer ${tokens[client]}` }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      const text = await response.text()
      return { status: response.status, body: text === '' ? null : JSON.parse(text) }
    },
    async stop() {
      child.kill()
      await ended
      if (!options.dataFolder) rmSync(dataFolder, { recursive: true })
    },
  }
}

const PORTS_EACH = 20
let ownPorts: Promise<number> | undefined
let portsTaken = 0

/** Below those that the system gives out by itself: nobody else takes one before the back end does. */
async function freePort(): Promise<number> {
  ownPorts ??= claimPorts()
  const first = await ownPorts
  for (;;) {
    const port = first + 1 + (portsTaken++ % (PORTS_EACH - 1))
    const server = await listenOn(port)
    if (!server) continue
    server.close()
    await once(server, 'close')
    return port
  }
}

/** Each test process has ports of its own. It holds the first of them, as a sign for the others. */
async function claimPorts(): Promise<number> {
  for (let place = process.pid; ; place++) {
    const first = 11_000 + (place % 1000) * PORTS_EACH
    const server = await listenOn(first)
    if (server) {
      server.unref()
      return first
    }
  }
}

/** Null where somebody else does. */
async function listenOn(port: number): Promise<Server | null> {
  const server = createServer().listen(port, '127.0.0.1')
  return once(server, 'listening').then(
    () => server,
    () => null,
  )
}

function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // not written yet
  }
}
