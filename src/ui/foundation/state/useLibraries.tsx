import {
  createContext,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { IdentityStatus, Profile } from '../../../shared/items.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import type { AuthorDirectory } from '../../../shared/schemas/sharing.ts'
import { apiClient } from '../api/apiClient.ts'
import { takeTurns } from '../takeTurns.ts'
import { createChangeWatch, describeLibraries } from './librariesOverview.ts'
import { useReloads } from './useAppData.tsx'
import { useGone } from './useGone.ts'
import { useRequired } from './useRequired.ts'
import { tellLibraryRefreshed, useWindowFocus } from './windowEvents.ts'

/** AI apps change the library at any time, as other computers do. */
const POLL_MS = 3000

const EMPTY_AUTHORS: AuthorDirectory = {
  thisDevice: { deviceId: '', name: '', pc: '', verified: false, thisDevice: true },
  libraries: {},
  resets: [],
}

interface Overview {
  entries: LibraryOverviewEntry[]
  authors: AuthorDirectory
  identity: IdentityStatus | null
  profile: Profile | null
  notifications: NotificationItem[]
}

interface LibrariesHolder extends Overview, ReturnType<typeof describeLibraries> {
  /** Until they have been asked for once, well or not. */
  loading: boolean
  refresh(): Promise<void>
}

const LibrariesContext = createContext<LibrariesHolder | null>(null)

export function useLibraries(): LibrariesHolder {
  return useRequired(LibrariesContext, 'useLibraries', 'LibrariesProvider')
}

/** The libraries, their people and the notifications; asked for again and again, since nobody tells. */
export function LibrariesProvider({ children }: { children: ReactNode }) {
  const { reloadAll } = useReloads()
  const [overview, setOverview] = useState<Overview>({
    entries: [],
    authors: EMPTY_AUTHORS,
    identity: null,
    profile: null,
    notifications: [],
  })
  const [loading, setLoading] = useState(true)
  const [followChanges] = useState(() =>
    createChangeWatch(() => {
      tellLibraryRefreshed()
      return reloadAll()
    }),
  )
  // In turn: late answers would bring back a notification that a newer refresh has seen gone.
  const [inTurn] = useState(takeTurns)
  const refresh = () => inTurn(readOverview)

  async function readOverview() {
    const [{ libraries: entries }, authors, identity, { items: notifications }, profile] =
      await Promise.all([
        apiClient.libraries.overview(),
        apiClient.authors.get(),
        apiClient.identity.status(),
        apiClient.notifications.list(),
        apiClient.profile.get(),
      ])
    setOverview((held) =>
      keepUnchanged(held, { entries, authors, identity, notifications, profile }),
    )
    await followChanges(entries)
  }

  // After a failure the last answers stay, and the next refresh catches up.
  const refreshQuietly = () => refresh().catch(() => {})
  useWindowFocus(refreshQuietly)
  useGone(({ word }) => word === 'library' && refreshQuietly())

  const lookForApproval = useLookForApproval(overview.entries)
  const ask = useEffectEvent(() => {
    lookForApproval()
    return refreshQuietly()
  })
  useEffect(() => {
    let timer: number | undefined
    let isStopped = false
    async function poll() {
      await ask()
      setLoading(false)
      if (!isStopped) timer = window.setTimeout(poll, POLL_MS)
    }
    poll()
    return () => {
      isStopped = true
      clearTimeout(timer)
    }
  }, [])

  const described = useMemo(() => describeLibraries(overview.entries), [overview.entries])
  return (
    <LibrariesContext value={{ ...overview, ...described, loading, refresh }}>
      {children}
    </LibrariesContext>
  )
}

/**
 * A computer that waits to be let into a library looks for the answer itself: nobody tells it. Only
 * in that folder, since the answer may take days, and never twice at once, since a drive may hang.
 */
function useLookForApproval(entries: readonly LibraryOverviewEntry[]) {
  const isLooking = useRef(false)
  return async () => {
    const waiting = entries.filter(({ sync }) => sync?.waitingForApproval)
    if (waiting.length === 0 || isLooking.current) return
    isLooking.current = true
    // A look that fails is followed by the next one.
    await Promise.allSettled(waiting.map(({ library }) => apiClient.libraries.sync(library.id)))
    isLooking.current = false
  }
}

/** What is answered as before stays the very same value: a poll without news redraws nothing. */
function keepUnchanged(held: Overview, next: Overview): Overview {
  const changes = Object.entries(next).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(held[key as keyof Overview]),
  )
  return changes.length > 0 ? { ...held, ...Object.fromEntries(changes) } : held
}
