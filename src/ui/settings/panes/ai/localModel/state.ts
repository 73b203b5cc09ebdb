import type { LocalModelOffer, LocalModelStatus } from '../../../../../shared/ai/localModel.ts'

export type LocalModelState = 'downloading' | 'failed' | 'installed' | 'paused' | 'notDownloaded'

export function localModelState({ download, installed }: LocalModelStatus): LocalModelState {
  if (download.state === 'downloading' || download.state === 'verifying') return 'downloading'
  if (download.state === 'failed') return 'failed'
  if (installed) return 'installed'
  return download.bytes > 0 ? 'paused' : 'notDownloaded'
}

/** What the badge says, and the tag of the model that it is about. */
export function stateNames(local: LocalModelStatus): { badge: string; tag: string } {
  const same = (name: string) => ({ badge: name, tag: name })
  switch (localModelState(local)) {
    case 'downloading':
      return same(local.download.state === 'verifying' ? 'Checking' : 'Downloading')
    case 'paused':
      return same('Paused')
    case 'failed':
      return same('Download stopped')
    case 'installed': {
      if (local.lastError) return same('Installed')
      return { badge: local.running ? 'Ready · Running' : 'Ready', tag: 'Installed' }
    }
    case 'notDownloaded':
      return { badge: 'Not downloaded', tag: '' }
  }
}

/** The one reason for which no model can run here; null where one can, or their reasons differ. */
export function sharedRefusal(offers: readonly LocalModelOffer[]): string | null {
  const reason = offers[0]?.message
  const isShared = offers.every(
    ({ verdict, message }) => verdict === 'unavailable' && message === reason,
  )
  return (isShared && reason) || null
}
