import {
  createContext,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { Folder } from '../../../shared/items.ts'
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
  loading: boolean
  retryBootstrap(): void
}

interface LibraryLoad {
  /** Counts the attempts. */
  round: number
  loading: boolean
  /** Why the library couldn't be loaded; empty when it could. */
  loadError: string
  /** Empty until it is known. */
  appVersion: string
}

const AppDataContext = createContext<AppData | null>(null)
// Each change of a list draws all who use that. What the frame and each row of a list need has
// contexts of its own, which such a change leaves alone.
const FoldersContext = createContext<readonly Folder[] | null>(null)
const ReloadsContext = createContext<Reloads | null>(null)
const LoadContext = createContext<LibraryLoad | null>(null)

export function useAppData(): AppData {
  return useRequired(AppDataContext, 'useAppData', 'AppDataProvider')
}

export function useFolders(): readonly Folder[] {
  return useRequired(FoldersContext, 'useFolders', 'AppDataProvider')
}

/** They stay the same for as long as the window is open. */
export function useReloads(): Reloads {
  return useRequired(ReloadsContext, 'useReloads', 'AppDataProvider')
}

export function useLibraryLoad(): LibraryLoad {
  return useRequired(LoadContext, 'useLibraryLoad', 'AppDataProvider')
}

/** The library's lists for every screen, loaded at the start and kept up to date. */
export function AppDataProvider({ children }: { children: ReactNode }) {
  const { settings } = useSettings()
  const [lists, setLists] = useState(EMPTY_LISTS)
  const [config, setConfig] = useState(EMPTY_CONFIG)
  const latestConfig = useRef(EMPTY_CONFIG)
  const [inTurn] = useState(takeTurns)
  const [load, setLoad] = useState<LibraryLoad>({
    round: 0,
    loading: true,
    loadError: '',
    appVersion: '',
  })

  const features = useRef(settings.features)
  useLayoutEffect(() => {
    features.current = settings.features
  })
  const [libraryLists] = useState(() =>
    createLibraryLists({ onChange: setLists, features: () => features.current }),
  )
  const { loadFirst, reloadUnresolved, reset, ...reloads } = libraryLists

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

  const { round, loading } = load
  const bootstrap = useEffectEvent(async (signal: AbortSignal) => {
    reset()
    let { appVersion } = load
    let loadError = ''
    try {
      const answers = [readConfig(), apiClient.health.get(), loadFirst()] as const
      const [, { version }] = await Promise.all(answers)
      if (signal.aborted) return
      appVersion = version
    } catch (error) {
      if (signal.aborted) return
      console.error('[Brindlewick] Bootstrap failed:', error)
      loadError = problemSentence(error)
    }
    setLoad({ round, loading: false, loadError, appVersion })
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
        loading,
        retryBootstrap: () => setLoad({ ...load, round: round + 1, loading: true, loadError: '' }),
      }}
    >
      <FoldersContext value={lists.folders}>
        <ReloadsContext value={libraryLists}>
          <LoadContext value={load}>{children}</LoadContext>
        </ReloadsContext>
      </FoldersContext>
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
