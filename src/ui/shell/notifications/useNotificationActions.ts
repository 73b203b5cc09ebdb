import { WHATS_NEW_SLUG } from '../../../shared/help/sections.ts'
import type { NotificationAction, NotificationItem } from '../../../shared/schemas/notifications.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import type { Question } from '../../foundation/controls/useQuestion.tsx'
import { useHelp } from '../../foundation/guides/useHelp.ts'
import { featureSetting } from '../../foundation/settings/rows/features.ts'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../../foundation/state/useLibraryDialogs.tsx'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { BACK_IF_LET_IN, whatStaysHere } from '../../sharing/manage/askAboutLeaving.ts'

/** Does what a button of a notification says; "close" when the panel has done its work with it. */
type CarryOut = () => Promise<'close' | 'copied' | undefined>

/**
 * Gives what an action does; nothing for one that leads to a part this version doesn't have.
 * `ask` puts a question to the person before anything is lost.
 */
export function useNotificationActions(ask: (question: Question) => Promise<boolean>) {
  const { refresh } = useLibraries()
  const { screens, handleNavigate, openSearchTarget, openSettings } = useNavigation()
  const { open } = useLibraryDialogs()
  const { reloadAll } = useReloads()
  const help = useHelp()

  return (item: NotificationItem, { intent }: NotificationAction): CarryOut | undefined => {
    const { code, libraryId } = item
    const key = String(item.data.key ?? '')
    /** Of a notification that stands for several. */
    const keys = Array.isArray(item.data.keys) ? item.data.keys.map(String) : [key]
    const libraryIds = Array.isArray(item.data.libraryIds)
      ? item.data.libraryIds.map(String)
      : libraryId
        ? [libraryId]
        : []

    /** For what changes something: the feed then shows what came of it. */
    const change = (send: () => Promise<unknown>) => async () => {
      await send()
      await refresh()
      return undefined
    }
    const inLibrary = (send: (id: string) => Promise<unknown>) =>
      change(async () => libraryId && (await send(libraryId)))
    /** For what also changes the items that are listed. */
    const inItems = (send: (id: string) => Promise<unknown>) =>
      inLibrary(async (id) => {
        await send(id)
        await reloadAll()
      })
    const leadTo = (go: () => void) => async () => {
      go()
      return 'close' as const
    }

    switch (intent) {
      case 'dismiss-notice':
        return change(() => apiClient.notifications.dismiss(item.id))
      case 'dismiss-issue':
        return inLibrary((id) =>
          Promise.all(keys.map((one) => apiClient.libraries.dismissIssue(id, code, one))),
        )
      case 'copy-words':
        return async () => {
          await navigator.clipboard.writeText(String(item.data.words))
          return 'copied'
        }
      case 'sync-now':
        return change(() => Promise.all(libraryIds.map((id) => apiClient.libraries.sync(id))))
      case 'decline-request':
        return inLibrary((id) => apiClient.libraries.decline(id, key))
      case 'resync':
        return inItems(apiClient.libraries.resync)
      case 'choose-list':
        return leadTo(() => libraryId && open({ kind: 'choose-list', libraryId }))
      case 'copy-unshared':
        return inItems(apiClient.libraries.copyUnshared)
      case 'take-left-out':
        return inItems((id) => apiClient.libraries.takeLeftOut(id, key, String(item.data.detail)))
      case 'skip-gap':
        return async () => {
          const isSure = await ask({
            title: 'Remove that computer from the library and skip the changes that never arrived?',
            text: 'The computer will need to be approved again to rejoin. For that, it has to leave any other library first.',
            confirmLabel: 'Remove and skip',
          })
          const through = Number(item.data.detail)
          if (!isSure) return
          return inLibrary((id) => apiClient.libraries.skipGap(id, key, through))()
        }
      case 'remove-library':
        return async () => {
          const stays = item.libraryId ? await whatStaysHere(item.libraryId) : ''
          const isSure = await ask({
            title: `Take ${item.libraryName ?? 'this library'} off this computer?`,
            text: `Its blocks and prompts are removed from this computer only. ${BACK_IF_LET_IN} ${stays}`.trim(),
            confirmLabel: 'Take it off this computer',
          })
          if (!isSure) return
          return inItems(apiClient.libraries.remove)()
        }
      case 'check-for-updates':
        return change(async () => {
          openSettings({ pane: 'general', section: 'updates' })
          await window.brindleWick?.updates.check()
        })
      case 'rejoin':
        return async () => {
          try {
            await apiClient.identity.rejoin()
          } catch (error) {
            const reason = error instanceof ApiError ? error.code : undefined
            if (reason === 'KIT_NEEDED') open({ kind: 'rejoin-kit', isCopied: code === 'clone' })
            else if (reason === 'REPLACE_KEYS_FIRST') open({ kind: 'kit', mode: 'replace' })
            else throw error
            return 'close'
          }
          await refresh()
          return undefined
        }
      case 'open-item': {
        const { entityType, id } = item.data
        if (entityType !== 'block' && entityType !== 'prompt') return
        return async () => {
          await openSearchTarget({ kind: entityType, id: String(id) })
          await refresh()
          return 'close'
        }
      }
      case 'review-request':
      case 'review-vouch':
        return leadTo(() => open({ kind: 'review', item }))
      case 'save-kit':
        return leadTo(() => {
          openSettings({ pane: 'libraries', section: 'recovery-kit' })
          open({ kind: 'kit', mode: 'confirm' })
        })
      case 'replace-keys':
        return leadTo(() => {
          openSettings({ pane: 'libraries', section: 'recovery-kit' })
          open({ kind: 'kit', mode: 'replace' })
        })
      case 'join-personal':
        return leadTo(() => open({ kind: 'personal-add' }))
      case 'open-variables':
        return leadTo(() => {
          if (screens.some(({ id }) => id === 'variables')) handleNavigate('variables')
          else openSettings({ pane: 'features', section: featureSetting('variables') })
        })
      case 'open-library':
        return leadTo(() => {
          openSettings({ pane: 'libraries', section: 'libraries' })
          if (libraryId) open({ kind: 'manage', libraryId })
        })
      case 'open-whats-new':
        return leadTo(() => help?.openHelp({ slug: WHATS_NEW_SLUG }))
      case 'open-backup-settings':
        return leadTo(() => openSettings({ pane: 'backup', section: 'backup' }))
      case 'reinstall-claude-desktop':
        return leadTo(() => openSettings({ pane: 'ai', section: 'connect-agent' }))
      case 'open-local-models':
        return async () => {
          await apiClient.notifications.dismiss(item.id)
          await refresh()
          openSettings({ pane: 'ai', section: 'ai-local-model' })
          return 'close'
        }
    }
  }
}
