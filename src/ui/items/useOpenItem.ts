import { useState } from 'react'
import { textComingBack } from '../foundation/state/droppedText.ts'
import type { DroppedText } from '../foundation/state/unsavedForms.ts'
import { useIsWriting } from '../foundation/state/useScreen.ts'
import type { HeldEdits } from './form/useEdits.ts'

/**
 * The item that a list screen has open; null when none is, or the list doesn't have it. Others may
 * archive or delete it: then it stays for as long as something is being written in it or about it, and
 * is there again for what was closed without saving.
 */
export function useOpenItem<Item extends { id: string }>(
  items: readonly Item[],
  openId: string | null,
): Item | null {
  const listed = (openId !== null && items.find(({ id }) => id === openId)) || null
  const isWriting = useIsWriting(openId !== null && !listed)
  /** As they were last, by their ids. */
  const [opened, setOpened] = useState<ReadonlyMap<string | null, Item>>(new Map())
  const comingBack = itemIn<Item>(textComingBack(), openId)
  // What an earlier run of the program has left brings the item along.
  const known = listed ?? opened.get(openId) ?? comingBack
  if (known && opened.get(openId) !== known) setOpened(new Map(opened).set(openId, known))
  return listed ?? (isWriting || comingBack ? (known ?? null) : null)
}

function itemIn<Item extends { id: string }>(text: DroppedText | null, id: string | null) {
  const { item } = (text?.held ?? {}) as Partial<HeldEdits<Item | null, unknown>>
  return item && item.id === id ? item : undefined
}
