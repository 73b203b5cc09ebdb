import { useState } from 'react'
import { type ItemsChange, RESTORED_MEANWHILE } from '../../shared/schemas/itemChanges.ts'
import { problemSentence } from '../foundation/api/problemSentence.ts'
import { changeItems, type ItemRef } from '../foundation/changeItems.ts'
import { bulkFailureMessage, selectionKey, toggleKey } from '../library/entries/selection.ts'
import type { Notice } from './archiveTexts.ts'

const NOTHING: ReadonlySet<string> = new Set()

interface BulkWork<Item> {
  items: readonly Item[]
  refOf: (item: Item) => ItemRef
  change: ItemsChange
  /** As in "Couldn’t restore 1 of 2 items". */
  verb: 'restore' | 'delete'
  /** Reads the lists again after it. */
  reload: (done: readonly Item[]) => Promise<unknown>
  /** `spared`: how many were left alone, since they are in use again. */
  notice: (count: number, spared: number) => Notice
}

export type ListWork = ReturnType<typeof useListWork>

/**
 * What is selected in a tab of the archive, what is being done there, and how the last thing
 * went. A new `scopeKey` (another search, say) empties the selection.
 */
export function useListWork(scopeKey: string) {
  const [selected, setSelected] = useState(NOTHING)
  const [notice, setNotice] = useState<Notice | null>(null)
  const [busyKeys, setBusyKeys] = useState(NOTHING)
  const [isBulkRunning, setBulkRunning] = useState(false)
  const [lastScope, setLastScope] = useState(scopeKey)
  if (scopeKey !== lastScope) {
    setLastScope(scopeKey)
    setSelected(NOTHING)
  }

  /** Does something and shows its notice, or why it failed. */
  async function attempt(work: () => Promise<Notice | null>) {
    setNotice(null)
    try {
      setNotice(await work())
    } catch (error) {
      setNotice({ tone: 'error', text: problemSentence(error) })
    }
  }

  async function runBulkWork(work: () => Promise<Notice>) {
    setBulkRunning(true)
    await attempt(work)
    setBulkRunning(false)
  }

  return {
    selected,
    /** Only what fails stays selected after an action, so the next try is for the rest. */
    setSelected,
    /** The person selects something else: what was said about the last selection is over. */
    changeSelection(next: ReadonlySet<string>) {
      setSelected(next)
      setNotice(null)
    },
    toggleSelected(key: string) {
      setSelected((held) => toggleKey(held, key))
      setNotice(null)
    },
    notice,
    clearNotice: () => setNotice(null),
    busyKeys,
    isBulkRunning,
    attempt,
    /** Does something with one item; its buttons wait. */
    async runForOne(key: string, work: () => Promise<unknown>) {
      setBusyKeys((held) => held.union(new Set([key])))
      await attempt(() => work().then(() => null))
      setBusyKeys((held) => held.difference(new Set([key])))
    },
    /** Does something with many items at once; the whole tab waits. */
    runBulkWork,
    async changeAll<Item>({ items, refOf, change, verb, reload, notice }: BulkWork<Item>) {
      if (items.length === 0) return
      await runBulkWork(async () => {
        const { done, failed: notDone } = await changeItems(items, refOf, change)
        const failed = notDone.filter(({ code }) => code !== RESTORED_MEANWHILE)
        const failedKeys = failed.map(({ item }) => refOf(item))
        setSelected(new Set(failedKeys.map(({ entityType, id }) => selectionKey(entityType, id))))
        await reload(done)
        return failed.length === 0
          ? notice(done.length, notDone.length)
          : { tone: 'error', text: bulkFailureMessage(verb, failed, items.length) }
      })
    },
  }
}
