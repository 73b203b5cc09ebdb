import type { ApiAnswers, ApiRoute } from '../../../shared/apiAnswers.ts'
import type { ListNews } from '../../../shared/items.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import { request, requestBytes, requestFile, requestList, requestNews } from './request.ts'

/** Those that the route's path names stand there, the others in the query; what is missing is left out. */
type Values = Record<string, string | number | boolean | readonly string[] | null | undefined>

/** The routes that answer a file. */
type FileRoute = { [Route in ApiRoute]: ApiAnswers[Route] extends Blob ? Route : never }[ApiRoute]

/** Calls a route of the back end: `ask('PATCH /folders/:id', { id }, patch)`. */
export async function ask<Route extends ApiRoute>(
  route: Route,
  values: Values = {},
  body?: object,
  signal?: AbortSignal,
): Promise<ApiAnswers[Route]> {
  const { path, init } = callOf(route, values, body)
  return request(path, { ...init, ...(signal && { signal }) })
}

/** Calls a route that is sent a file as it is. */
export async function askWithFile<Route extends ApiRoute>(
  route: Route,
  values: Values,
  file: Blob,
): Promise<ApiAnswers[Route]> {
  const { path, init } = callOf(route, values)
  const headers = { 'Content-Type': 'application/octet-stream' }
  return request(path, { ...init, body: file, headers })
}

/** The routes that answer what is new in a list. */
type NewsRoute = {
  [Route in ApiRoute]: ApiAnswers[Route] extends ListNews<unknown> ? Route : never
}[ApiRoute]

export async function askForNews<Route extends NewsRoute>(
  route: Route,
  values: Values,
): Promise<ApiAnswers[Route]> {
  return requestNews(callOf(route, values).path) as Promise<ApiAnswers[Route]>
}

type ListRoute = {
  [Route in ApiRoute]: ApiAnswers[Route] extends readonly unknown[] ? Route : never
}[ApiRoute]

/** Calls a route whose answer may be a long list. */
export async function askForList<Route extends ListRoute>(
  route: Route,
  values: Values,
): Promise<ApiAnswers[Route]> {
  return requestList(callOf(route, values).path) as Promise<ApiAnswers[Route]>
}

export async function askForBytes(route: FileRoute, values: Values, body: object) {
  const { path, init } = callOf(route, values, body)
  return requestBytes(path, init)
}

export async function askForFile(route: FileRoute, values: Values) {
  return requestFile(callOf(route, values).path)
}

function callOf(route: ApiRoute, values: Values, body?: object) {
  const [method, pattern] = route.split(' ')
  const rest = new Map(Object.entries(values))
  const path = pattern.replace(/\?.*/, '').replace(/:(\w+)/g, (_, name) => {
    const value = rest.get(name)
    rest.delete(name)
    return pathSegment(value)
  })
  const query = new URLSearchParams()
  for (const [name, value] of rest) {
    for (const one of [value].flat()) if (one != null) query.append(name, String(one))
  }
  return {
    path: query.size > 0 ? `${path}?${query}` : path,
    init: { method, ...(body && { body: JSON.stringify(body) }) },
  }
}
