import { randomUUID, timingSafeEqual } from 'node:crypto'
import type { NextFunction, Request, Response } from 'express'
import { MCP_CLIENT_HEADER, MCP_TOOLS_HEADER } from '../../shared/chat/mcpTools.ts'
import { noteMcpConnection } from '../notices/appNotices.ts'
import { currentClient } from '../storage/requestContext.ts'
import { readExternalAccess } from '../storage/settings.ts'
import { noteAccess } from './accessLog.ts'
import {
  apiRoutePath,
  isReadingPost,
  isRendererOnlyRoute,
  RUNTIME_HISTORY_PATH,
} from './accessRules.ts'
import { answerError } from './errors.ts'
import { type ExternalClientKind, isExternalClient } from './tokens.ts'

/**
 * The application's own chat calls the API as an outside agent does, under the same
 * rules. This mark of the launch only keeps it out of the record of connected agents.
 */
export const OWN_CALL_HEADER = 'X-Brindlewick-Own-Call'
export const OWN_CALL_MARK = randomUUID()

const APP_ONLY = 'This endpoint is only available to the Brindlewick desktop app itself.'
const TURNED_OFF =
  'Brindlewick is turned off for connected apps. Turn it on in Brindlewick under Settings → AI & connected apps.'
const READ_ONLY =
  'Brindlewick is read-only for connected apps. To allow changes, choose Full access in Brindlewick under Settings → AI & connected apps.'

/** Decides what outside clients may call; the window itself passes untouched. */
export function accessGate(request: Request, response: Response, next: NextFunction) {
  const client = currentClient()
  if (client === null || !isExternalClient(client)) return next()

  const routePath = apiRoutePath(request.path)
  if (routePath === null) return answerError(response, 404, 'Not found')

  const name = client === 'mcp' ? request.get(MCP_CLIENT_HEADER) : undefined
  const refuse = (message: string) => {
    noteAccess(client, name, 'refused')
    answerError(response, 403, message)
  }

  if (isKeptFrom(client, request, routePath)) return refuse(APP_ONLY)
  const externalAccess = readExternalAccess()
  if (externalAccess === 'off') return refuse(TURNED_OFF)
  const tools = request.get(MCP_TOOLS_HEADER)
  // Whoever names neither itself nor its tools is no AI app, but a script of the person's own.
  const isAiApp = client === 'mcp' && (name ?? tools) !== undefined
  if (isAiApp && !isOwnCall(request)) noteMcpConnection(name, tools)
  if (externalAccess === 'read-only' && !isReading(request, routePath)) return refuse(READ_ONLY)

  noteAccess(client, name, 'allowed')
  next()
}

function isKeptFrom(client: ExternalClientKind, request: Request, routePath: string): boolean {
  if (routePath === RUNTIME_HISTORY_PATH) {
    return client === 'mcp' || forgetsEveryValue(request)
  }
  return isRendererOnlyRoute(request.method, routePath)
}

function forgetsEveryValue({ method, query }: Request): boolean {
  const namesOne = typeof query.name === 'string' && query.name.trim() !== ''
  return method === 'DELETE' && !namesOne
}

function isReading({ method }: Request, routePath: string): boolean {
  if (routePath === '/workspace/export') return false
  return method === 'GET' || isReadingPost(method, routePath) || routePath === RUNTIME_HISTORY_PATH
}

function isOwnCall(request: Request): boolean {
  const [given, own] = [request.get(OWN_CALL_HEADER) ?? '', OWN_CALL_MARK].map((text) =>
    Buffer.from(text),
  )
  return given.length === own.length && timingSafeEqual(given, own)
}
