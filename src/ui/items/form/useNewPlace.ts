import { useState } from 'react'
import { openPlace, type Place } from '../../foundation/state/appFilters.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'

/** Where a new item goes, for its form. */
export interface NewPlace {
  place: Place
  /** Always the same function. */
  choosePlace: (place: Place) => void
}

/**
 * An empty form follows the sidebar. Once something is written, whoever looks elsewhere doesn't take
 * it along: from then on only the person's choice counts.
 */
export function useNewPlace(isBegun: boolean, start: Place | null = null): NewPlace {
  const { folders } = useAppData()
  const open = openPlace(useAppFilters(), folders)
  const [held, hold] = useState({ place: start ?? open, isChosen: start !== null })
  const follows = !held.isChosen && !isBegun
  if (follows && !isSamePlace(held.place, open)) hold({ place: open, isChosen: false })
  return {
    place: held.place,
    choosePlace: useLatestCallback((place: Place) => hold({ place, isChosen: true })),
  }
}

function isSamePlace(a: Place, b: Place): boolean {
  return a.libraryId === b.libraryId && a.folderId === b.folderId
}
