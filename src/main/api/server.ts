import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createSecureServer, type ServerOptions } from 'node:https'
import type { AddressInfo } from 'node:net'
import express from 'express'
import { API_BASE_PATH, DEFAULT_API_PORT, START_AGAIN_PATH } from '../../shared/apiAddress.ts'
import { noteApiPort } from '../apiPort.ts'
import { letLibraryBeginAnew } from '../storage/lostDatabase.ts'
import { checkHost, clientOf, corsRules, createApp } from './app.ts'
import { answerError } from './errors.ts'
import { API_INSTANCE_ID } from './health.ts'

const API_KEEP_ALIVE_TIMEOUT_MS = 65_000

const SERVER_OPTIONS = {
  keepAliveTimeout: API_KEEP_ALIVE_TIMEOUT_MS,
  headersTimeout: API_KEEP_ALIVE_TIMEOUT_MS + 1000,
  requestTimeout: 0, // a long import must not be cut off
  requireHostHeader: false, // the API's own check of the host answers these
}

export class ApiPortConflictError extends Error {
  override readonly name = 'ApiPortConflictError'
  readonly port: number

  constructor(port: number) {
    super(`another process is already serving Brindlewick's API on port ${port}`)
    this.port = port
  }
}

/**
 * A handler that a server can start with before it is known what will answer: the
 * whole API, or one start-up problem. It can change while the server listens.
 */
export type ApiServer = {
  server: Server
  handler: RequestListener
  /** `tryAgain`: for the person who asks for it; it rejects while the problem stays. */
  answerProblem(message: string, tryAgain?: TryAgain): void
  /** The problem is gone. */
  answerAll(): void
}

type TryAgain = () => Promise<void>

export async function startApiServer(port: number = DEFAULT_API_PORT): Promise<ApiServer> {
  return serve(createApp(), port)
}

/** Answers every request with the problem that kept the back end from starting. */
export async function startDegradedApiServer(
  message: string,
  port: number = DEFAULT_API_PORT,
  tryAgain?: TryAgain,
): Promise<ApiServer> {
  return serve(problemApp(message, tryAgain), port)
}

async function serve(first: RequestListener, port: number): Promise<ApiServer> {
  let current = first
  const handler: RequestListener = (request, response) => current(request, response)
  const server = createServer(SERVER_OPTIONS, handler)
  noteApiPort(await listen(server, port))
  return {
    server,
    handler,
    answerProblem(message, tryAgain) {
      current = problemApp(message, tryAgain)
    },
    answerAll() {
      current = createApp()
    },
  }
}

/** Serves the same API over TLS, for the window whose page may not call plain addresses. */
export async function startWindowApi(
  handler: RequestListener,
  certificate: Pick<ServerOptions, 'key' | 'cert'>,
): Promise<number> {
  const server = createSecureServer({ ...SERVER_OPTIONS, ...certificate }, handler)
  server.unref() // it ends with the API that it serves once more
  return listen(server, 0)
}

/** Proves that what answers on the port is this very process. */
export async function assertOwnApiServer(port: number) {
  const instanceId = await askInstanceId(port)
  if (instanceId !== API_INSTANCE_ID) throw new ApiPortConflictError(port)
}

async function askInstanceId(port: number): Promise<unknown> {
  try {
    const address = `http://127.0.0.1:${port}${API_BASE_PATH}/health`
    const response = await fetch(address, { signal: AbortSignal.timeout(5000) })
    return (await response.json()).instanceId
  } catch {
    return null // whatever went wrong, nobody proved to be this process
  }
}

/** Gives the port that the server got: 0 asks for any free one. */
async function listen(server: Server, port: number): Promise<number> {
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

function problemApp(message: string, tryAgain?: TryAgain): RequestListener {
  const app = express()
  app.disable('x-powered-by')
  app.use(checkHost, corsRules({ asksForToken: false }))
  if (tryAgain) {
    app.post(`${API_BASE_PATH}${START_AGAIN_PATH}`, async (request, response) => {
      // Only the window may say so, for the person.
      if ('anew' in request.query && clientOf(request) === 'renderer') letLibraryBeginAnew()
      await tryAgain().catch(() => {}) // the next answer says why
      response.status(204).end()
    })
  }
  app.use((_request, response) => answerError(response, 500, message))
  return app
}
