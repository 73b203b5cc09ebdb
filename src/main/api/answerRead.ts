import type { Response } from 'express'
import { listNews, type WindowList, wholeList } from '../library/lists/listNews.ts'
import { readAside } from '../reading/readers.ts'
import type { ReadAnswer, ReadArguments, ReadName } from '../reading/reads.ts'
import { writeOrWait } from '../writeOrWait.ts'
import { listScope, newsParam, sinceParam } from './requestHelpers.ts'
import { ANSWERED, type Call } from './route.ts'

/**
 * Answers what may take long to read, while other requests go on. A failure before the first
 * piece is answered like that of any other route.
 */
export async function answerRead<Name extends ReadName>(
  response: Response,
  name: Name,
  ...args: ReadArguments<Name>
): Promise<ReadAnswer<Name> | typeof ANSWERED> {
  const gone = new AbortController()
  response.once('close', () => gone.abort())
  const pieces = readAside(name, args, gone.signal)
  try {
    for await (const piece of pieces) {
      if (!response.headersSent) response.type('json')
      await writeOrWait(response, piece)
    }
  } catch (error) {
    // Who has gone reads no refusal either.
    if (!gone.signal.aborted) throw error
  }
  response.end()
  return ANSWERED
}

/** Read here in a few milliseconds. */
export const FEW_CHANGES = 200
const SHORT_LISTS: readonly WindowList[] = ['folders', 'variables']

/**
 * Answers a list: the window gets what has changed in it since its cursor, everybody else the whole
 * list of the libraries that they ask for, or what they lack of it.
 */
export function answerList<Name extends WindowList, Whole, Since>(
  call: Call<unknown>,
  name: Name,
  whole: (libraryIds: string[]) => Whole,
  since: (libraryIds: string[], cursor: string) => Since,
) {
  const news = newsParam(call)
  if (news !== null) return answerNews(call.response, name, news)
  const scope = listScope(call)
  const cursor = sinceParam(call)
  return cursor === null ? whole(scope) : since(scope, cursor)
}

/** An empty cursor brings all. */
function answerNews<Name extends WindowList>(response: Response, name: Name, cursor: string) {
  const news = listNews(name, cursor, FEW_CHANGES)
  if (news) return news
  return SHORT_LISTS.includes(name) ? wholeList(name) : answerRead(response, 'news', name, cursor)
}
