/**
 * How the tools of our own chat reach the library: by the API, as an AI app does. So the rights
 * of AI apps, their limits and their marks on changes hold for chat too.
 */
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import { trimChatList } from '../../shared/chat/tools/results.ts'
import { type ApiRequest, LibraryToolError } from '../../shared/chat/tools/tool.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { apiPort } from '../apiPort.ts'
import { loopbackFetch } from '../http.ts'
import { OWN_CALL_HEADER, OWN_CALL_MARK } from './accessGate.ts'
import { getExternalApiToken } from './tokens.ts'

/** The whole library's lists are narrowed to what a chat needs. */
export const chatRequest: ApiRequest = async (path, init) => {
  const answer = await loopbackRequest(path, init)
  return init ? answer : trimChatList(path, answer)
}

const loopbackRequest: ApiRequest = async (path, init) => {
  const response = await send(path, init)
  if (response.status === 204) return undefined
  if (response.ok) return response.json()
  const answer = parseJson(await response.text())
  const error = isPlainObject(answer) ? answer.error : null
  const message = isPlainObject(error) && typeof error.message === 'string' ? error.message : null
  throw new LibraryToolError(response.status, message ?? `Request failed: ${response.status}`)
}

async function send(path: string, init: { method: string; body?: string } | undefined) {
  try {
    return await loopbackFetch(`http://127.0.0.1:${apiPort()}${API_BASE_PATH}${path}`, {
      ...init,
      headers: {
        'Content-Type': 'application/json',
        Authorization: `Bearer ${getExternalApiToken()}`,
        [OWN_CALL_HEADER]: OWN_CALL_MARK,
      },
    })
  } catch {
    throw new LibraryToolError(0, 'Brindlewick could not reach its own library. Try again.')
  }
}
