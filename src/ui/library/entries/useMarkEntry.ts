import type { PromptPatch } from '../../../shared/schemas/prompts.ts'
import { announce } from '../../foundation/announce.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { tellRefusal } from '../../foundation/refusal.ts'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from './entries.ts'
import { toggleFavorite } from './toggleFavorite.ts'

/** Changes an entry with one click, without a form: its heart, its stars, or what it is. */
export function useMarkEntry() {
  const { reloadBlocks, reloadPrompts } = useReloads()

  async function mark(
    { kind, id }: ArtifactEntry,
    patch: { favorite: boolean } | { rating: number | null },
  ) {
    if (kind === 'block') await apiClient.blocks.update(id, patch)
    else await apiClient.prompts.update(id, patch)
    const reload = kind === 'block' ? reloadBlocks : reloadPrompts
    await reload().catch(() => {}) // it is changed all the same
  }

  return {
    /** `words` tell it where no heart with the focus does. */
    toggleFavorite(entry: ArtifactEntry, words = '') {
      toggleFavorite(entry, (favorite) => mark(entry, { favorite })).then(
        () => announce(words),
        tellRefusal,
      )
    },
    setRating(entry: ArtifactEntry, rating: number | null, words = '') {
      mark(entry, { rating }).then(() => announce(words), tellRefusal)
    },
    /** Turns a prompt into a Skill, or back. */
    setKind({ id }: ArtifactEntry, kind: NonNullable<PromptPatch['kind']>) {
      const change = async () => {
        await apiClient.prompts.update(id, { kind })
        await reloadPrompts().catch(() => {})
      }
      change().then(() => announce('Done'), tellRefusal)
    },
  }
}
