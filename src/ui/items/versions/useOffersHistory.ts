import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'

/**
 * Whether the versions of an item can be opened. Without the feature they still can wherever the
 * person is sent to them: by a damaged text, or by a notification about what it names.
 */
export function useOffersHistory(): (item: { unreadable?: true }) => boolean {
  const hasFeature = useFeature('versionHistory')
  const { notifications } = useLibraries()
  const isNamed = notifications.some(({ message }) => /\bhistory\b/i.test(message))
  return ({ unreadable }) => hasFeature || isNamed || unreadable === true
}
