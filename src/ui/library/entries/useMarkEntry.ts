import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from './entries.ts'
import { toggleFavorite } from './toggleFavorite.ts'

/** Sets an entry's heart and stars. When that fails, the list goes on showing the old ones. */
export function useMarkEntry() {
  const { reloadBlocks, reloadPrompts } = useAppData()

  const mark = (
    { kind, id }: ArtifactEntry,
    patch: { favorite: boolean } | { rating: number | null },
  ) =>
    kind === 'block'
      ? apiClient.blocks.update(id, patch).then(reloadBlocks)
      : apiClient.prompts.update(id, patch).then(reloadPrompts)

  return {
    toggleFavorite(entry: ArtifactEntry) {
      toggleFavorite(entry, (favorite) => mark(entry, { favorite })).catch(() => {})
    },
    setRating(entry: ArtifactEntry, rating: number | null) {
      mark(entry, { rating }).catch(() => {})
    },
  }
}
