/** What the bell tells of sync. Everything is worked out anew whenever it is asked for. */

import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import { registerNotificationSource } from '../../notices/notifications.ts'
import { getIdentityStatus } from '../../storage/identity.ts'
import { getLibrary, isLibraryVisible } from '../../storage/libraries.ts'
import { hasLeftCopies } from '../pages/lostRights/unshared.ts'
import { listDeletedLibraries } from '../records/deletedLibraries.ts'
import { issueNotice, needsOwnAnswer } from '../texts/issues.ts'
import { ownWords, SYNC_MESSAGES } from '../texts/messages.ts'
import { getAuthorDirectory } from './authors.ts'
import { type Edit, simultaneousEdits } from './simultaneousEdits.ts'
import { getSyncStatus, syncedLibraryIds } from './syncStatus.ts'

export function installLibraryNotifications() {
  registerNotificationSource('libraries', libraryNotifications)
  registerNotificationSource('recovery-kit', recoveryKitNotifications)
  registerNotificationSource('simultaneous-edits', simultaneousEditNotifications)
  registerNotificationSource('deleted-libraries', deletedLibraryNotifications)
}

/**
 * What is open, unless it only shows that a library is still syncing: one for each kind and library, but for
 * what needs an answer of its own.
 */
export function libraryNotifications(): NotificationItem[] {
  const items = syncedLibraryIds()
    .filter((id) => isLibraryVisible(id))
    .flatMap((libraryId) => {
      const { name: libraryName, kind } = getLibrary(libraryId)!
      const personal = kind === 'personal'
      return getSyncStatus(libraryId).issues.flatMap(({ code, key, message, detail, since }) => {
        const notice = issueNotice(code, { detail, personal, libraryName })
        if (!notice) return []
        return {
          id: `library:${libraryId}:${code}:${key}`,
          source: 'libraries',
          code,
          message,
          libraryId,
          libraryName,
          createdAt: since,
          data: {
            key,
            detail: detail ?? '',
            ...(code === 'words-replaced' && { words: ownWords(message) }),
          },
          ...notice,
        }
      })
    })
  const groups = Map.groupBy(items, (item) =>
    needsOwnAnswer(item.code) ? item.id : `${item.libraryId} ${item.code} ${item.title}`,
  )
  return asOneAway([...groups.values()].map(asOne))
}

/** Its id is that of the newest: whoever has seen the others should see that one, too. */
function asOne(items: readonly NotificationItem[]): NotificationItem {
  if (items.length === 1) return items[0]
  const newest = items.reduce((a, b) => (b.createdAt > a.createdAt ? b : a))
  const messages = [...new Set(items.map(({ message }) => message))]
  // Elsewhere, the words that lost are nowhere.
  const areOwnWords = newest.code === 'words-replaced'
  const most = areOwnWords ? messages.length : FIRST_MESSAGES
  const more = messages.length - most
  const told = [...messages.slice(0, most), ...(more > 0 ? [`And ${more} more.`] : [])]
  const keys = items.map(({ data }) => data.key)
  const words = areOwnWords && { words: messages.map(ownWords).join('\n') }
  return { ...newest, message: told.join('\n'), data: { ...newest.data, keys, ...words } }
}

const FIRST_MESSAGES = 3

/** A drive that is away takes all its libraries along. */
function asOneAway(items: readonly NotificationItem[]): NotificationItem[] {
  const away = items.filter(({ code }) => code === 'offline')
  if (away.length < 2) return [...items]
  const names = away.map(({ libraryName }) => libraryName!)
  const libraryIds = away.map(({ libraryId }) => libraryId)
  const all: NotificationItem = {
    ...away[0],
    id: 'libraries:offline',
    title: `Can’t reach the folders of ${away.length} libraries`,
    message: SYNC_MESSAGES.foldersUnreachable({ names }),
    libraryId: null,
    libraryName: null,
    actions: [
      { intent: 'sync-now', label: 'Try again', primary: true },
      { intent: 'open-library', label: 'Open library settings' },
    ],
    data: { libraryIds },
  }
  return [all, ...items.filter((item) => !away.includes(item))]
}

function recoveryKitNotifications(now = new Date()): NotificationItem[] {
  const { exists, needsKitConfirmation, createdAt } = getIdentityStatus()
  if (!exists || !needsKitConfirmation) return []
  return [
    {
      id: 'recovery-kit:confirm',
      kind: 'action',
      source: 'recovery-kit',
      code: 'confirm-kit',
      title: 'Confirm you saved your recovery kit',
      message:
        'Keep your recovery kit file and its code somewhere safe, away from this computer. You’ll only need them if you ever lose every computer you use Brindlewick on.',
      libraryId: null,
      libraryName: null,
      createdAt: createdAt ?? now.toISOString(),
      guide: 'recovery-kit',
      actions: [{ intent: 'save-kit', label: 'Check my kit', primary: true }],
      data: {},
    },
  ]
}

/** Somebody else saved an item while this person was at it. */
export function simultaneousEditNotifications(now = new Date()): NotificationItem[] {
  const visible = simultaneousEdits(now).filter(({ libraryId }) => isLibraryVisible(libraryId))
  if (visible.length === 0) return []
  const { libraries } = getAuthorDirectory()
  const authorOf = ({ libraryId, authorId }: Edit) => {
    const { name: person, pc } = libraries[libraryId]?.[authorId] ?? { name: 'Someone', pc: '' }
    // In the personal library it was oneself, at another computer.
    return libraryId === PERSONAL_LIBRARY_ID && pc ? pc : person
  }
  const groups = Map.groupBy(visible, (edit) => `${edit.libraryId} ${authorOf(edit)}`)
  return [...groups.values()].map((edits) => {
    const newest = edits.reduce((a, b) => (b.createdAt > a.createdAt ? b : a))
    const { entityType, versionId, createdAt, id, libraryId } = newest
    const names = [...new Set([newest, ...edits].map((edit) => edit.name))]
    return {
      id: `edit:${entityType}:${versionId}`,
      kind: 'info',
      source: 'libraries',
      code: 'simultaneous-edit',
      title: 'Edited at the same time',
      message: SYNC_MESSAGES.editedAtOnce({ author: authorOf(newest), names }),
      libraryId,
      libraryName: getLibrary(libraryId)?.name ?? null,
      createdAt,
      guide: null,
      actions: [{ intent: 'open-item', label: names.length === 1 ? 'Open' : `Open ${names[0]}` }],
      data: { entityType, id },
    }
  })
}

export function deletedLibraryNotifications(now = new Date()): NotificationItem[] {
  return listDeletedLibraries(now).map(
    ({ libraryId, libraryName: library, deletedBy: owner, byMe, deletedAt }) => ({
      id: `library-deleted:${libraryId}`,
      kind: 'info',
      source: 'libraries',
      code: 'library-deleted',
      title: byMe
        ? SYNC_MESSAGES.libraryDeletedByYou({ library })
        : SYNC_MESSAGES.libraryDeletedBy({ owner, library }),
      message: deletionNote(libraryId, byMe),
      libraryId: null,
      libraryName: library,
      createdAt: deletedAt,
      guide: 'team-libraries',
      actions: [],
      data: { libraryId },
    }),
  )
}

function deletionNote(libraryId: string, byMe: boolean): string {
  if (byMe) return SYNC_MESSAGES.libraryDeletedByYouNote
  if (hasLeftCopies(libraryId)) return SYNC_MESSAGES.libraryDeletedCopied
  return SYNC_MESSAGES.libraryDeletedNote
}
