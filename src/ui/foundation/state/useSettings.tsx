import {
  createContext,
  type ReactNode,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { AppSettingsPatch } from '../../../shared/schemas/settings.ts'
import { type AppSettings, DEFAULT_SETTINGS } from '../../../shared/settings/defaults.ts'
import { type FeatureId, isFeatureOn } from '../../../shared/settings/features.ts'
import { apiClient } from '../api/apiClient.ts'
import { problemSentence } from '../api/problemSentence.ts'
import { takeTurns } from '../takeTurns.ts'
import { useColorTheme } from './useColorTheme.ts'
import { useRequired } from './useRequired.ts'
import { useSettingsSynced } from './windowEvents.ts'

const RETRY_MS = 2000

export type SettingsChange = AppSettingsPatch | ((latest: AppSettings) => AppSettingsPatch)

interface SettingsHolder {
  settings: AppSettings
  /** Until the settings have been read once, the defaults stand in for them. */
  loading: boolean
  /** Why they couldn't be read so far; it is tried again by itself. */
  loadError: string
  /** Reads them anew: after a failure, and when another request has changed them. */
  reloadSettings(): Promise<void>
  /**
   * Saves some settings. A list or map is changed by a function of the stored settings, so
   * that a quick second change never undoes the first. It may find that there is nothing to save.
   */
  updateSettings(change: SettingsChange): Promise<void>
  /** Takes over the settings that another call has answered. */
  applyRemoteSettings(settings: AppSettings): void
}

const SettingsContext = createContext<SettingsHolder | null>(null)

export function useSettings(): SettingsHolder {
  return useRequired(SettingsContext, 'useSettings', 'SettingsProvider')
}

export function useFeature(id: FeatureId): boolean {
  return isFeatureOn(useSettings().settings.features, id)
}

export function SettingsProvider({ children }: { children: ReactNode }) {
  const [stored, setStored] = useState<AppSettings | null>(null)
  const [loadError, setLoadError] = useState('')
  const latest = useRef<AppSettings>(DEFAULT_SETTINGS)
  // Reads and saves wait for each other, so that no older answer replaces a newer one.
  const [inTurn] = useState(takeTurns)
  const settings = stored ?? DEFAULT_SETTINGS
  useColorTheme(stored?.theme)
  // All fields of the page follow it, but for those that say otherwise.
  useLayoutEffect(() => {
    document.documentElement.spellcheck = settings.spellcheckEnabled
  }, [settings.spellcheckEnabled])

  function applyRemoteSettings(next: AppSettings) {
    latest.current = next
    setStored(next)
  }

  const updateSettings = (change: SettingsChange) =>
    inTurn(async () => {
      const patch = typeof change === 'function' ? change(latest.current) : change
      if (Object.keys(patch).length === 0) return
      applyRemoteSettings(await apiClient.settings.update(patch))
    })

  const readSettings = () =>
    inTurn(async () => {
      try {
        applyRemoteSettings(await apiClient.settings.get())
      } catch (error) {
        setLoadError(problemSentence(error))
      }
    })
  useSettingsSynced(readSettings)

  const isLoading = stored === null
  const readAgain = useEffectEvent(readSettings)
  // Before the children ask for anything: until the settings are there, nothing is drawn.
  useLayoutEffect(() => {
    if (!isLoading) return
    let isStopped = false
    async function readUntilKnown() {
      while (!isStopped) {
        await readAgain()
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      }
    }
    readUntilKnown()
    return () => {
      isStopped = true
    }
  }, [isLoading])

  return (
    <SettingsContext
      value={{
        settings,
        loading: isLoading,
        loadError: isLoading ? loadError : '',
        reloadSettings() {
          setLoadError('')
          return readSettings()
        },
        updateSettings,
        applyRemoteSettings,
      }}
    >
      {children}
    </SettingsContext>
  )
}
