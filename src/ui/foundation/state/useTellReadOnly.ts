import { ApiError } from '../api/request.ts'
import { tellRefusal } from '../refusal.ts'
import { useLibraries } from './useLibraries.tsx'

/**
 * Asked before a question of which every answer would be refused: where nothing of this can be
 * changed here, it tells the person why, and gives true.
 */
export function useTellReadOnly() {
  const { whyAllReadOnly } = useLibraries()
  return (items: readonly { libraryId: string }[]): boolean => {
    const reason = whyAllReadOnly(items)
    if (reason) tellRefusal(new ApiError(reason))
    return reason !== ''
  }
}
