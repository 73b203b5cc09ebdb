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
import { installAppNotices } from '../notices/appNotices.ts'
import { runAsClient } from '../storage/requestContext.ts'
import { accessGate } from './accessGate.ts'
import { noteAuthFailure } from './accessLog.ts'
import { isAllowedOrigin, isLoopbackHost } from './accessRules.ts'
import { answerError, answerFailure } from './errors.ts'
import { ROUTES } from './routes/all.ts'
import { classifyApiToken } from './tokens.ts'

const MAX_BODY_BYTES = 512 * 1024 * 1024

/** The whole API as one request handler; the order of the steps is part of its safety. */
export function createApp(): Express {
  installAppNotices()
  const app = express()
  app.disable('x-powered-by')
  app.disable('etag')
  app.enable('case sensitive routing')
  app.enable('strict routing')

  app.use(checkHost, allowPrivateNetwork, corsRules(), authenticate)
  app.use(express.json({ limit: MAX_BODY_BYTES }))
  app.use(accessGate)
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

/** Refuses requests under a foreign host name: a web site's name can lead to this computer. */
const checkHost: RequestHandler = (request, response, next) => {
  if (isLoopbackHost(request.headers.host)) return next()
  answerError(response, 421, 'Misdirected request')
}

const allowPrivateNetwork: RequestHandler = (request, response, next) => {
  if (request.method === 'OPTIONS' && request.get('access-control-request-private-network')) {
    response.set('Access-Control-Allow-Private-Network', 'true')
  }
  next()
}

export function corsRules({ anyHeader = false } = {}): RequestHandler {
  return cors({
    // Without a list, a preflight gets back the headers that it asks for.
    ...(!anyHeader && { allowedHeaders: ['Authorization', 'Content-Type'] }),
    origin(origin, decide) {
      const allowed = origin === undefined || isAllowedOrigin(origin, isPackaged())
      if (!allowed) console.warn(`[Brindlewick API] Rejected CORS origin: ${origin}`)
      decide(null, allowed)
    },
  })
}

/** Tells the client by its token and runs the rest of the request in its name. */
const authenticate: RequestHandler = (request, response, next) => {
  if (request.path === `${API_BASE_PATH}/health`) return next()
  const header = request.get('authorization') ?? ''
  const token = header.startsWith('Bearer ') ? header.slice('Bearer '.length).trim() : ''
  const client = classifyApiToken(token)
  if (client) return runAsClient(client, next)
  noteAuthFailure()
  answerError(response, 401, 'Missing or invalid API token')
}
