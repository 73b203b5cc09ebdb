import type { Request, Response, Router } from 'express'
import type { z } from 'zod'
import type { ApiAnswers, ApiRoute } from '../../shared/apiAnswers.ts'
import { wellFormed } from '../../shared/json/wellFormed.ts'
import { type AiRunIds, takeAiRunIds } from './aiRunIds.ts'
import { answerError } from './errors.ts'

/** What a handler gets of its request; `body` has passed the route's schema. */
export type Call<Body> = {
  /** The path parameter `:id`. */
  id: string
  params: Record<string, string>
  query: Record<string, unknown>
  body: Body
  aiRuns: AiRunIds
  request: Request
  response: Response
}

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** Parameters that must not be blank. A handler judges any other itself. */
const ID_PARAMS = ['id', 'versionId', 'fileId']

type Options<Schema extends z.ZodType> = {
  /** Checks the body and gives the handler its type. */
  body?: Schema
  /** The status of a success; 204 answers without a body. */
  status?: 200 | 201 | 204
  /** The body may name the AI runs behind a save. */
  ai?: true
}

export type Route = { method: Method; path: string; mount: (router: Router) => void }

/** Answered by handlers that wrote the answer themselves, a file or a stream. */
export const ANSWERED = { isWritten: true } as const

type PathOf<M extends Method, Name = ApiRoute> = Name extends `${M} ${string}?${string}`
  ? never
  : Name extends `${M} ${infer Path}`
    ? Path
    : never

/** What `ApiAnswers` promises for a path, with and without a query. */
type AnswerOf<M extends Method, Path extends string> = {
  [Name in ApiRoute]: Name extends `${M} ${Path}` | `${M} ${Path}?${string}`
    ? ApiAnswers[Name]
    : never
}[ApiRoute]

type Handled<Answer> = [Answer] extends [undefined] ? unknown : Answer | typeof ANSWERED

export function route<M extends Method, Path extends PathOf<M>, Schema extends z.ZodType>(
  method: M,
  path: Path,
  options: Options<Schema>,
  handler: (
    call: Call<z.output<Schema>>,
  ) => Handled<AnswerOf<M, Path>> | Promise<Handled<AnswerOf<M, Path>>>,
): Route {
  async function handle(request: Request, response: Response) {
    const params = request.params as Record<string, string>
    const missing = ID_PARAMS.find((name) => params[name]?.trim() === '')
    if (missing) return answerError(response, 400, `${missing} is required`)

    const aiRuns = options.ai ? takeAiRunIds(request) : { newBlocks: new Map() }
    const parsed = options.body?.safeParse(wellFormed(request.body))
    if (parsed?.error) return answerError(response, 400, firstProblem(parsed.error))

    const answer = await handler({
      id: params.id ?? '',
      params,
      query: request.query,
      body: parsed?.data as z.output<Schema>,
      aiRuns,
      request,
      response,
    })
    if (answer === ANSWERED) return
    const status = options.status ?? 200
    if (status === 204) response.status(204).end()
    else response.status(status).json(answer)
  }

  return {
    method,
    path,
    mount(router) {
      const register = method.toLowerCase() as Lowercase<Method>
      router[register](path, handle)
    },
  }
}

/** The first problem of a checked value, behind the dotted path of its field. */
export function firstProblem(error: z.ZodError, whole = '(body)'): string {
  const [issue] = error.issues
  return `${issue.path.join('.') || whole}: ${issue.message}`
}
