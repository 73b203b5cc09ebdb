import { isUtf8 } from 'node:buffer'
import cors from 'cors'
import express, {
  type Express,
  type NextFunction,
  type Request,
  type RequestHandler,
  type Response,
} from 'express'
import { isPackaged } from '../../platform/packaged.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import { MAX_OUTSIDE_BODY_BYTES } from '../../shared/libraries.ts'
import { installBackupNotifications } from '../backup/notice.ts'
import { installAppNotices } from '../notices/appNotices.ts'
import { type ApiClientKind, currentClient, runAsClient } from '../storage/requestContext.ts'
import { installLibraryNotifications } from '../sync/answers/notifications.ts'
import { accessGate } from './accessGate.ts'
import { noteAuthFailure } from './accessLog.ts'
import { isAllowedOrigin, isLoopbackHost } from './accessRules.ts'
import { answerError, answerFailure, HttpError } from './errors.ts'
import { ROUTES } from './routes/all.ts'
import { classifyApiToken, isExternalClient } from './tokens.ts'

const MAX_BODY_BYTES = 512 * 1024 * 1024

/** The whole API as one request handler; the order of the steps is part of its safety. */
export function createApp(): Express {
  // Of notices of the same time, those of what comes first here stand first.
  installLibraryNotifications()
  installBackupNotifications()
  installAppNotices()
  const app = express()
  app.disable('x-powered-by')
  app.disable('etag')
  app.enable('case sensitive routing')
  app.enable('strict routing')

  app.use(keepOffDisk, checkHost, allowPrivateNetwork, corsRules(), authenticate)
  // The gate judges the head of a request: what it refuses is never read.
  app.use(accessGate, readBody)
  app.use(API_BASE_PATH, router())
  // Express tells an error step by its four parameters.
  app.use((failure: unknown, _request: Request, response: Response, _next: NextFunction) =>
    answerFailure(response, failure),
  )
  return app
}

function router() {
  const routes = express.Router({ caseSensitive: true, strict: true })
  for (const { mount } of ROUTES) mount(routes)
  return routes
}

/** Browsers keep what they are answered: the library would lie beside its encrypted file in the clear. */
const keepOffDisk: RequestHandler = (_request, response, next) => {
  response.set('Cache-Control', 'no-store')
  next()
}

/** Refuses requests under a foreign host name: a web site's name can lead to this computer. */
export const checkHost: RequestHandler = (request, response, next) => {
  if (isLoopbackHost(request.headers.host)) return next()
  answerError(response, 421, 'Misdirected request')
}

const allowPrivateNetwork: RequestHandler = (request, response, next) => {
  if (request.method === 'OPTIONS' && request.get('access-control-request-private-network')) {
    response.set('Access-Control-Allow-Private-Network', 'true')
  }
  next()
}

/** An API that asks for no token answers no page whose origin is unknown: any site can make one. */
export function corsRules({ asksForToken = true } = {}): RequestHandler {
  return cors({
    // Without a list, a preflight gets back the headers that it asks for.
    ...(asksForToken && { allowedHeaders: ['Authorization', 'Content-Type'] }),
    origin(origin, decide) {
      const isKnown = asksForToken || origin !== 'null'
      const allowed = origin === undefined || (isKnown && isAllowedOrigin(origin, isPackaged()))
      if (!allowed) console.warn(`[Brindlewick API] Rejected CORS origin: ${origin}`)
      decide(null, allowed)
    },
  })
}

/** Tells the client by its token and runs the rest of the request in its name. */
const authenticate: RequestHandler = (request, response, next) => {
  if (request.path === `${API_BASE_PATH}/health`) return next()
  const client = clientOf(request)
  if (client) return runAsClient(client, next)
  noteAuthFailure()
  answerError(response, 401, 'Missing or invalid API token')
}

/** By its token; null for none, or one that nobody has. */
export function clientOf(request: Request): ApiClientKind | null {
  const header = request.get('authorization') ?? ''
  return classifyApiToken(header.startsWith('Bearer ') ? header.slice('Bearer '.length).trim() : '')
}

const readOwnBody = express.json({ limit: MAX_BODY_BYTES })
/** Reading a body holds up everybody else. */
const readOutsideBody = express.json({ limit: MAX_OUTSIDE_BODY_BYTES, verify: assertUtf8 })

const readBody: RequestHandler = (request, response, next) => {
  const client = currentClient()
  // Whoever has no token may only ask for health, which takes no body.
  if (client === null) next()
  else if (!isExternalClient(client)) readOwnBody(request, response, next)
  else readOutsideBody(request, response, (error) => next(REFUSED_BODIES[error?.type] ?? error))
}

const NOT_UTF8 = 'not.utf8'

/** Some scripts on Windows send other bytes, of which every letter with an accent would be lost. */
function assertUtf8(_request: unknown, _response: unknown, body: Buffer, encoding: string) {
  if (encoding === 'utf-8' && !isUtf8(body)) throw Object.assign(new Error(), { type: NOT_UTF8 })
}

const REFUSED_BODIES: Readonly<Record<string, HttpError>> = {
  'entity.too.large': new HttpError(
    413,
    'That is more than Brindlewick takes from an app at once.',
  ),
  [NOT_UTF8]: new HttpError(400, 'The text isn’t in UTF-8. Send it in that encoding.'),
}
