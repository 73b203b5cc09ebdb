import { ApiError } from './request.ts'

/** Whether a request failed since its item is deleted, or was never here. */
export function isItemGone(error: unknown): boolean {
  return (
    error instanceof ApiError &&
    ['Block not found', 'Prompt not found', 'Variable not found'].includes(error.message)
  )
}
