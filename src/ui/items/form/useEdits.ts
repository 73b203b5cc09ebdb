import { useMemo, useState } from 'react'
import type { Began } from '../../../shared/schemas/began.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import { type Edits, followStored, isUntouched as isPlainlyUntouched, startEdits } from './edits.ts'
import { useReadAfresh } from './useReadAfresh.ts'

interface StoredItem {
  id: string
  libraryId: string
  updatedAt: string
}

/** What a form holds of an item. */
export interface HeldEdits<Item, Draft> {
  item: Item
  /** Where it was when the person began to change it. */
  libraryId: string | undefined
  edits: Edits<Draft>
}

interface Editing<Item extends StoredItem, Opened extends Item | null, Draft> {
  /** As it was when the form opened; null for a new one. */
  opened: Opened
  /** The list that shows what others make of it. */
  items: readonly Item[]
  /** Reads that list. */
  reload: () => Promise<unknown>
  draftOf: (item: Item | Opened) => Draft
  isUntouched?: (edits: Edits<Draft>) => boolean
  /** Names the form, where it may come back as it was closed (`droppedText.ts`). */
  formKey?: string
  follow?: typeof followStored<Draft>
}

/** An item in a form: what the person makes of it, and what they began from. */
export function useEdits<
  Item extends StoredItem,
  Opened extends Item | null,
  Draft extends object,
>({
  opened,
  items,
  reload,
  draftOf,
  isUntouched = isPlainlyUntouched,
  formKey = '',
  follow = followStored,
}: Editing<Item, Opened, Draft>) {
  const begin = (item: Item | Opened): HeldEdits<Item | Opened, Draft> => ({
    item,
    libraryId: item?.libraryId,
    edits: startEdits(draftOf(item)),
  })
  const returned = useReturnedText<HeldEdits<Item | Opened, Draft>>(formKey)
  const [held, hold] = useState(() => returned ?? begin(opened))
  const { item } = held
  const listed = item && items.find(({ id }) => id === item.id)
  // What was saved here is newer than a list that couldn't be read since.
  if (listed && listed !== item && listed.updatedAt >= item.updatedAt) {
    hold({ ...held, item: listed })
  }
  useReadAfresh(opened && reload)

  // biome-ignore lint/correctness/useExhaustiveDependencies: an item always makes the same draft
  const stored = useMemo(() => draftOf(item), [item])
  /** What is taken back follows the item again. */
  const followItem = ({ item, libraryId, edits }: typeof held) => {
    const followed = follow(edits, stored)
    const hasEdits = !isUntouched(followed)
    return { edits: followed, hasEdits, libraryId: hasEdits ? libraryId : item?.libraryId }
  }
  const { edits, hasEdits, libraryId } = followItem(held)

  return {
    /** As it is stored now; null while it isn't. */
    item,
    ...edits,
    hasEdits,
    held,
    /** Always the same function. */
    change: useLatestCallback((change: Partial<Draft>) =>
      hold((held) => {
        const { edits, libraryId } = followItem(held)
        return { ...held, libraryId, edits: { ...edits, draft: { ...edits.draft, ...change } } }
      }),
    ),
    /** Goes on with what was saved. */
    restart: (saved: Item) => hold(begin(saved)),
    /** The fields as they are to be saved, with those that the person began from. */
    toSave: <Fields extends object>(fieldsOf: (draft: Draft) => Fields) => {
      const began: Began = { ...fieldsOf(edits.began), libraryId }
      return { ...fieldsOf(edits.draft), began }
    },
  }
}
