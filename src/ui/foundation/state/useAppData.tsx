import {
  createContext,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { AppConfigPatch } from '../../../shared/schemas/settings.ts'
import type { AppConfig } from '../../../shared/settings/defaults.ts'
import { apiClient } from '../api/apiClient.ts'
import { problemSentence } from '../api/problemSentence.ts'
import { takeTurns } from '../takeTurns.ts'
import { createLibraryLists, EMPTY_LISTS, type LibraryLists, type Reloads } from './libraryLists.ts'
import { useGone } from './useGone.ts'
import { useRequired } from './useRequired.ts'
import { useFeature, useSettings } from './useSettings.tsx'
import { tellLibraryRefreshed, useSettingsSynced, useWindowFocus } from './windowEvents.ts'

const EMPTY_CONFIG: AppConfig = { blockTypes: [], promptTypes: [] }
/** A burst of changes costs one look at the unresolved variables. */
const UNRESOLVED_DELAY_MS = 150

interface AppData extends LibraryLists, Reloads {
  config: AppConfig
  /** Changes a list by a function of the latest one, as `updateSettings` does. */
  updateConfig(change: (latest: AppConfig) => AppConfigPatch): Promise<void>
  /** Empty until it is known. */
  appVersion: string
  loading: boolean
  /** Why the library couldn't be loaded; empty when it could. */
  loadError: string
  retryBootstrap(): void
}

const AppDataContext = createContext<AppData | null>(null)

export function useAppData(): AppData {
  return useRequired(AppDataContext, 'useAppData', 'AppDataProvider')
}

/** The library's lists for every screen, loaded at the start and kept up to date. */
export function AppDataProvider({ children }: { children: ReactNode }) {
  const { settings } = useSettings()
  const [lists, setLists] = useState(EMPTY_LISTS)
  const [config, setConfig] = useState(EMPTY_CONFIG)
  const latestConfig = useRef(EMPTY_CONFIG)
  const [inTurn] = useState(takeTurns)
  const [appVersion, setAppVersion] = useState('')
  const [load, setLoad] = useState({ round: 0, loading: true, loadError: '' })

  const features = useRef(settings.features)
  useLayoutEffect(() => {
    features.current = settings.features
  })
  const [{ loadFirst, reloadUnresolved, reset, ...reloads }] = useState(() =>
    createLibraryLists({
      onChange: (change) => setLists((held) => ({ ...held, ...change })),
      features: () => features.current,
    }),
  )

  const reloadShown = () =>
    Promise.all([
      reloads.reloadBlocks(),
      reloads.reloadPrompts(),
      reloads.reloadFolders(),
      reloads.reloadVariables(),
    ])

  const takeConfig = (ask: () => Promise<AppConfig>) =>
    inTurn(async () => {
      latestConfig.current = await ask()
      setConfig(latestConfig.current)
    })
  const readConfig = () => takeConfig(apiClient.config.get)

  const { round, loading, loadError } = load
  const bootstrap = useEffectEvent(async (signal: AbortSignal) => {
    reset()
    let loadError = ''
    try {
      const answers = [readConfig(), apiClient.health.get(), loadFirst()] as const
      const [, { version }] = await Promise.all(answers)
      if (signal.aborted) return
      setAppVersion(version)
    } catch (error) {
      if (signal.aborted) return
      console.error('[Brindlewick] Bootstrap failed:', error)
      loadError = problemSentence(error)
    }
    setLoad({ round, loading: false, loadError })
    if (!loadError) reloadShown().catch(() => {})
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once at the start, and for each retry
  useEffect(() => {
    const stop = new AbortController()
    bootstrap(stop.signal)
    return () => stop.abort()
  }, [round])

  // A refresh that fails leaves what is shown; the next one catches up.
  useWindowFocus(() => {
    const reload = () => {
      reloadShown().catch(() => {})
      tellLibraryRefreshed()
    }
    reload()
    // What others have changed meanwhile takes as long as their folders do.
    apiClient.sync.now().then(reload, reload)
  })
  useGone(() => reloadShown().catch(() => {}))
  useSettingsSynced(() => readConfig().catch(() => {}))

  const keepsVersions = useFeature('versionHistory')
  const catchUp = useEffectEvent(() => {
    if (!loading) reloads.reloadVersionCounts().catch(() => {})
  })
  useEffect(() => {
    if (keepsVersions) catchUp()
  }, [keepsVersions])

  useUnresolvedVariables(lists, useFeature('variables') && !loading, reloadUnresolved)

  return (
    <AppDataContext
      value={{
        ...lists,
        ...reloads,
        config,
        updateConfig: (change) =>
          takeConfig(() => apiClient.config.update(change(latestConfig.current))),
        appVersion,
        loading,
        loadError,
        retryBootstrap: () => setLoad({ round: round + 1, loading: true, loadError: '' }),
      }}
    >
      {children}
    </AppDataContext>
  )
}

/** Asked for again after each change of the lists; without an answer, the last one stays. */
function useUnresolvedVariables(
  { blocks, prompts, variables }: LibraryLists,
  isOn: boolean,
  reload: () => Promise<void>,
) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the answer depends on these lists
  useEffect(() => {
    if (!isOn) return
    const timer = setTimeout(() => reload().catch(() => {}), UNRESOLVED_DELAY_MS)
    return () => clearTimeout(timer)
  }, [blocks, prompts, variables, isOn])
}
