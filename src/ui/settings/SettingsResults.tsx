import type { FeatureSwitches } from '../../shared/settings/features.ts'
import { type Setting, settingPlace } from '../foundation/settings/settingsIndex.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'

interface SettingsResultsProps {
  query: string
  /** The best match first. */
  results: readonly Setting[]
  onOpen: (setting: Setting) => void
}

export function SettingsResults({ query, results, onOpen }: SettingsResultsProps) {
  const { features } = useSettings().settings
  if (results.length === 0) {
    return (
      <p role="status" data-settings-search-results className="px-2.5 wrap-anywhere text-text-3">
        Nothing matches “{query}”.
      </p>
    )
  }
  return (
    <ul aria-label="Search results" data-settings-search-results>
      {results.map((setting) => (
        <li key={setting.id}>
          <button
            type="button"
            onClick={() => onOpen(setting)}
            className="w-full rounded-row px-2.5 py-1.5 text-left -outline-offset-2 hover:bg-hover"
          >
            <span dir="auto" title={setting.label} className="block truncate font-medium">
              {setting.label}
            </span>
            <span className="block text-caption text-text-3">
              {settingPlace(setting)}
              {isOff(setting, features) && ' · feature is off'}
            </span>
          </button>
        </li>
      ))}
    </ul>
  )
}

/** By its own switch alone. */
function isOff({ requiresFeature }: Setting, features: FeatureSwitches): boolean {
  return requiresFeature !== undefined && !features[requiresFeature]
}
