import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { listWords } from '../../shared/text/listWords.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

/** Where the personal library is about to be replaced: what goes with it. A team's file has no settings. */
export function WhatElseGoes({ ofTeam = false }: { ofTeam?: boolean | undefined }) {
  const isSyncing = Boolean(useLibraries().getLibrary(PERSONAL_LIBRARY_ID)?.location)
  const replaced = [
    ...(ofTeam ? [] : ['your settings']),
    ...(isSyncing ? ['the library on your other computers'] : []),
  ]
  return `This also ${replaced.length > 0 ? `replaces ${listWords(replaced)}, and ` : ''}deletes your chats and web history on this computer${isSyncing ? '' : ', and all that is in Recently deleted'}.`
}
