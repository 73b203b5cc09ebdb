import { ApiError } from './request.ts'

/** Whether a request failed since its item is deleted, or was never here. */
export function isItemGone(error: unknown): boolean {
  return error instanceof ApiError && /^(Block|Prompt|Variable|Note) not found$/.test(error.message)
}
