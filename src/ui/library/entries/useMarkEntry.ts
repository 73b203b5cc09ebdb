import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from './entries.ts'

/** Sets an entry's heart and stars. When that fails, the list goes on showing the old ones. */
export function useMarkEntry() {
  const { reloadBlocks, reloadPrompts } = useAppData()

  function mark(entry: ArtifactEntry, patch: { favorite: boolean } | { rating: number | null }) {
    const marked =
      entry.kind === 'block'
        ? apiClient.blocks.update(entry.id, patch).then(reloadBlocks)
        : apiClient.prompts.update(entry.id, patch).then(reloadPrompts)
    marked.catch(() => {})
  }

  return {
    toggleFavorite: (entry: ArtifactEntry) => mark(entry, { favorite: !entry.favorite }),
    setRating: (entry: ArtifactEntry, rating: number | null) => mark(entry, { rating }),
  }
}
