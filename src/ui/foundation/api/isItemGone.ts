import { ApiError } from './request.ts'

/** Whether a request failed since its block or prompt is deleted, or was never here. */
export function isItemGone(error: unknown): boolean {
  return (
    error instanceof ApiError && ['Block not found', 'Prompt not found'].includes(error.message)
  )
}
