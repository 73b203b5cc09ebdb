/** The whole API on a free port, over a library of its own, for one test. */

import { once } from 'node:events'
import type { TestContext } from 'node:test'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import type { ApiClientKind } from '../storage/requestContext.ts'
import { openTestSync } from '../sync/testHost.ts'
import { type ApiServer, startApiServer } from './server.ts'
import {
  getExtensionApiToken,
  getExternalApiToken,
  getRendererApiToken,
  initApiToken,
} from './tokens.ts'

type Answer<Body> = {
  status: number
  /** Of a failure. */
  message: string | undefined
  code: string | undefined
  body: Body
  headers: Headers
}

export type TestApi = {
  port: number
  api: ApiServer
  /** Sends a request below the API's base path; a client of null carries no token. */
  call<Body = unknown>(
    client: ApiClientKind | null,
    route: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Answer<Body>>
}

export async function openTestApi(t: TestContext): Promise<TestApi> {
  await openTestSync(t)
  initApiToken()
  const api = await startApiServer(0)
  const { server } = api
  t.after(async () => {
    server.close()
    server.closeAllConnections()
    await once(server, 'close')
  })
  const { port } = server.address() as { port: number }

  return {
    port,
    api,
    async call(client, route, body, headers = {}) {
      const [method, path] = route.split(' ')
      const response = await fetch(`http://127.0.0.1:${port}${API_BASE_PATH}${path}`, {
        method,
        headers: {
          ...(client && { Authorization: `Bearer ${tokenOf(client)}` }),
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        body: typeof body === 'string' || body === undefined ? body : JSON.stringify(body),
      })
      const text = await response.text()
      const isJson = response.headers.get('content-type')?.startsWith('application/json')
      const answer = isJson && text !== '' ? JSON.parse(text) : text
      const { message, code } = answer.error ?? {}
      return { status: response.status, message, code, body: answer, headers: response.headers }
    },
  }
}

export function tokenOf(client: ApiClientKind): string {
  if (client === 'renderer') return getRendererApiToken()
  return client === 'extension' ? getExtensionApiToken() : getExternalApiToken()
}
