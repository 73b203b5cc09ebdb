/*
 * Narrows `STATS` to what the switched-on features allow and keeps its order, for the widget and
 * its options alike.
 */
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { markdownKindShown } from '../../library/entries/promptKinds.ts'
import { STATS } from './statistics.ts'

/** Without those of switched-off features. */
export function useOfferedStats() {
  const { prompts } = useAppData()
  const isOffered = {
    favoriteCount: useFeature('favoritesRatings'),
    variableCount: useFeature('variables'),
    markdownCount: markdownKindShown(useFeature('markdownEditor'), prompts),
  }
  // A key that `isOffered` doesn't name, such as `blockCount`, depends on no feature and passes.
  return STATS.filter(({ key }) => !(key in isOffered) || isOffered[key as keyof typeof isOffered])
}
