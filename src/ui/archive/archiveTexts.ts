// What the archive asks before it deletes, and what it says afterwards.

import { RECENTLY_DELETED_DAYS } from '../../shared/libraries.ts'
import type { PurgeResult } from '../../shared/schemas/deletedItems.ts'
import { nameInText } from '../foundation/nameInText.ts'
import type { Owners } from '../foundation/state/librariesOverview.ts'
import { itemCount } from '../library/entries/selection.ts'

export interface Notice {
  tone: 'ok' | 'error'
  text: string
}

export interface Question {
  title: string
  text: string
  confirmLabel: string
}

/** For the problem of a request; null when there is none. */
export function errorNotice(problem: string): Notice | null {
  return problem === '' ? null : { tone: 'error', text: problem }
}

export function restoredNotice(count: number): Notice {
  return { tone: 'ok', text: `Restored ${itemCount(count)}.` }
}

/** `spared`: how many were taken out of the archive before they could be deleted. */
export function deletedNotice(count: number, spared = 0): Notice {
  const it = count === 1 ? 'it' : 'them'
  const [was, stays] = spared === 1 ? ['was', 'stays'] : ['were', 'stay']
  return {
    tone: 'ok',
    text: joinSentences([
      (count > 0 || spared === 0) &&
        `Moved ${itemCount(count)} to Recently deleted. You can restore ${it} there for ${RECENTLY_DELETED_DAYS} days.`,
      spared > 0 && `${itemCount(spared)} ${was} restored meanwhile, and ${stays}.`,
    ]),
  }
}

export function deleteOneQuestion(item: { kind: string; name: string }, owners: Owners): Question {
  return {
    title: `Delete ${item.kind} “${nameInText(item.name)}”?`,
    text: whereDeletedItemsGo('It', 1, owners),
    confirmLabel: owners.team ? 'Delete for everyone' : 'Delete',
  }
}

export function deleteSelectedQuestion(count: number, owners: Owners): Question {
  return {
    title: `Delete ${itemCount(count)}?`,
    text: whereDeletedItemsGo(count === 1 ? 'It' : 'They', count, owners),
    confirmLabel: owners.team ? 'Delete for everyone' : 'Delete',
  }
}

/** `hidden`: how many of them the list doesn't show at present. */
export function emptyArchiveQuestion(count: number, hidden: number, owners: Owners): Question {
  const archive = owners.team ? `the archive of ${nameInText(owners.team)}` : 'the archive'
  const everything =
    count === 1 ? `The only item in ${archive}` : `All ${count} items in ${archive}`
  return {
    title: `Empty ${archive}?`,
    text: joinSentences([
      whereDeletedItemsGo(everything, count, owners),
      count > 1 && hidden > 0 && `That includes ${hidden} that your search and filters are hiding.`,
    ]),
    confirmLabel: 'Empty archive',
  }
}

interface PurgeScope {
  count: number
  hasTeamItems: boolean
  /** The person's other computers have them, too. */
  hasSyncedItems: boolean
  /** Set for everything, not for a selection. */
  everything?: {
    /** How many of them the list doesn't show at present. */
    hidden: number
    /** How many others only a library owner can delete. */
    kept: number
  }
}

export function purgeQuestion(scope: PurgeScope): Question {
  const { count, hasTeamItems, hasSyncedItems, everything } = scope
  const sentences = [
    'This can’t be undone.',
    hasSyncedItems && 'Items from your personal library are deleted on your other computers, too.',
    hasTeamItems &&
      `Items from a team library are removed from this computer only. Your teammates keep their own copies in Recently deleted until the ${RECENTLY_DELETED_DAYS} days are up. Only another owner, or you on another computer, can restore them.`,
  ]
  if (!everything) {
    const they = count === 1 ? 'It' : 'They'
    return {
      title: `Delete ${itemCount(count)} forever?`,
      text: joinSentences([`${they} will be deleted forever.`, ...sentences]),
      confirmLabel: 'Delete forever',
    }
  }
  const { hidden, kept } = everything
  const all =
    count === 1 ? 'The only item in Recently deleted' : `All ${count} items in Recently deleted`
  return {
    title: 'Empty Recently deleted?',
    text: joinSentences([
      `${all} will be deleted forever.`,
      count > 1 && hidden > 0 && `That includes ${hidden} that your search is hiding.`,
      ...sentences,
      kept > 0 && `${itemCount(kept)} that only a library owner can delete will stay.`,
    ]),
    confirmLabel: 'Empty Recently deleted',
  }
}

export function purgeNotice({ purged, skipped }: PurgeResult): Notice {
  const sharing = skipped.filter(({ reason }) => reason === 'still-sharing').length
  const owned = skipped.length - sharing
  return {
    tone: skipped.length > 0 ? 'error' : 'ok',
    text: joinSentences([
      `Deleted ${itemCount(purged)} forever.`,
      sharing === 1 &&
        '1 item is still being shared with your team, so it wasn’t removed. Try again in a moment.',
      sharing > 1 &&
        `${sharing} items are still being shared with your team, so they weren’t removed. Try again in a moment.`,
      owned > 0 && `Only a library owner can delete ${itemCount(owned)} of these forever.`,
    ]),
  }
}

function whereDeletedItemsGo(subject: string, count: number, { team, shares }: Owners): string {
  const [move, they, them] = count === 1 ? ['moves', 'it', 'it'] : ['move', 'they', 'them']
  if (team) {
    return `${subject} ${move} to Recently deleted for everyone in ${team}, where a library owner can restore ${them} for ${RECENTLY_DELETED_DAYS} days.`
  }
  return joinSentences([
    `${subject} ${move} to Recently deleted, where ${they} can be restored for ${RECENTLY_DELETED_DAYS} days.`,
    shares !== '' &&
      `These are ${shares}: a team’s items go for everyone there, and only a library owner can restore them.`,
  ])
}

function joinSentences(sentences: readonly (string | false)[]): string {
  return sentences.filter(Boolean).join(' ')
}
