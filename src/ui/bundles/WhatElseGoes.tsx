import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'

interface WhatElseGoesProps {
  from: 'backup' | 'file'
  /** A team's file has no settings. */
  ofTeam?: boolean
}

export function useIsOwnLibrarySyncing(): boolean {
  return Boolean(useLibraries().getLibrary(PERSONAL_LIBRARY_ID)?.location)
}

/** Where the personal library is about to be replaced: what the person may not expect to lose. */
export function WhatElseGoes({ from, ofTeam = false }: WhatElseGoesProps) {
  const isSyncing = useIsOwnLibrarySyncing()
  return (
    <>
      {isSyncing &&
        `Blocks and prompts that the ${from} doesn’t have go to Recently deleted, and changes to the others are lost. `}
      {!ofTeam &&
        `Your AI instructions, bookmarks, block types and settings become those of the ${from}. `}
      Your chats and web history on this computer are deleted too
      {isSyncing
        ? '. Your library syncs, so it’s replaced on your other computers as well.'
        : ', and Recently deleted is emptied.'}
    </>
  )
}
