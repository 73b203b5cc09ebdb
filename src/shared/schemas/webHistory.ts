import { z } from 'zod'
import { queryNumber, queryTime } from './queries.ts'

export const WebHistoryQuerySchema = z.strictObject({
  q: z.string().max(500).optional(),
  limit: queryNumber.min(1).max(500).optional(),
  before: queryTime.optional(),
})
