import { useState } from 'react'
import { useIsWriting } from '../foundation/state/useScreen.ts'

/**
 * The item that a list screen has open; null when none is, or the list doesn't have it. Others may
 * archive or delete it: then it stays for as long as something is being written in it or about it.
 */
export function useOpenItem<Item extends { id: string }>(
  items: readonly Item[],
  openId: string | null,
): Item | null {
  const listed = (openId !== null && items.find(({ id }) => id === openId)) || null
  const isWriting = useIsWriting(openId !== null && !listed)
  const [last, setLast] = useState(listed)
  if (listed && listed !== last) setLast(listed)
  return listed ?? (isWriting && last?.id === openId ? last : null)
}
