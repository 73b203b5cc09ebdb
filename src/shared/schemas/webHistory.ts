/*
 * Checks the query for a page of web history: a search text, a page size and a time, all optional.
 */
import { z } from 'zod'
import { MAX_WEB_HISTORY_QUERY_LENGTH, WEB_HISTORY_MAX_PAGE_SIZE } from '../web/webTabs.ts'
import { queryNumber, queryTime } from './queries.ts'

export const WebHistoryQuerySchema = z.strictObject({
  q: z.string().max(MAX_WEB_HISTORY_QUERY_LENGTH).optional(),
  limit: queryNumber.min(1).max(WEB_HISTORY_MAX_PAGE_SIZE).optional(),
  before: queryTime.optional(),
})
