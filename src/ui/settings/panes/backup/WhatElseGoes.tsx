import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'

/** Where the personal library is about to be replaced: what the person may not expect to lose. */
export function WhatElseGoes() {
  const isSyncing = Boolean(useLibraries().getLibrary(PERSONAL_LIBRARY_ID)?.location)
  return (
    <>
      Your chats and web history on this computer are deleted too
      {isSyncing
        ? '. Your library syncs, so it’s replaced on your other computers as well.'
        : ', and Recently deleted is emptied.'}
    </>
  )
}
