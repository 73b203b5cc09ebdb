import { useEffect, useLayoutEffect, useState } from 'react'
import type { OpenRequest } from '../foundation/state/screens.ts'
import { useKept } from '../foundation/state/useKept.ts'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import { enterPane } from './paneFocus.ts'

type PaneContent<Start> =
  | { shows: 'nothing' }
  | { shows: 'item'; id: string; mode: OpenRequest['mode'] }
  /** The form for a new item, empty or with what it starts with. */
  | { shows: 'form'; start: Start | null }

/** What a screen is opened for: one of its items, or a new one that may have been begun. */
type PaneRequest<Start> = OpenRequest | { create: true | Start }

const OPEN_ITEM = 'open item'

/**
 * What the detail pane of a list screen shows. `request` is what the screen was opened for;
 * whoever sends one has settled the pane's edits before. Who comes back finds the item that was open.
 */
export function useDetailPaneState<Start extends object = never>(
  request: PaneRequest<Start> | undefined,
) {
  const guardPane = useScreenGuard()
  const kept = useKept()
  const [{ content, round, takesFocus }, setShown] = useState(() => {
    const leftId = kept.get(OPEN_ITEM) as string | null | undefined
    const left: OpenRequest | undefined = leftId ? { id: leftId, mode: 'preview' } : undefined
    return { content: contentFor(request ?? left), round: 0, takesFocus: request !== undefined }
  })
  const [lastRequest, setLastRequest] = useState(request)

  function show(next: PaneContent<Start>, takesFocus = false) {
    setShown((held) => ({ content: next, round: held.round + 1, takesFocus }))
  }
  if (request !== lastRequest) {
    setLastRequest(request)
    if (request) show(contentFor(request), true)
  }

  const isItem = content.shows === 'item'
  // A form puts the caret where writing begins.
  const entersPane = takesFocus && isItem && content.mode === 'preview'
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each new content
  useLayoutEffect(() => {
    if (entersPane) enterPane()
  }, [round])

  const selectedId = isItem ? content.id : null
  useEffect(() => {
    kept.set(OPEN_ITEM, selectedId)
  }, [kept, selectedId])

  return {
    /** Changes with each new content: as the pane's `key`, it makes the pane start afresh. */
    paneKey: round,
    selectedId,
    creating: content.shows === 'form',
    /** What the form for a new item starts with. */
    start: content.shows === 'form' ? content.start : null,
    initialMode: isItem ? content.mode : 'edit',
    /** `byKeyboard`: the keyboard goes on in the pane. */
    select(id: string, byKeyboard = false) {
      if (id !== selectedId) {
        guardPane(() => show({ shows: 'item', id, mode: 'preview' }, byKeyboard))
      } else if (byKeyboard) enterPane()
    },
    /** Also an item that is open already starts again, in its editor. */
    openForEdit: (id: string) => guardPane(() => show({ shows: 'item', id, mode: 'edit' })),
    startCreate: () => guardPane(() => show({ shows: 'form', start: null })),
    /** The form has saved this new item; it isn't shown if the person has left the form since. */
    handleCreated(id: string) {
      const content: PaneContent<Start> = { shows: 'item', id, mode: 'preview' }
      const next = { content, round: round + 1, takesFocus: false }
      setShown((held) => (held.round === round ? next : held))
    },
    /** Empties the pane without asking: it was closed, or its item is gone. */
    clearPane: () => show({ shows: 'nothing' }),
  }
}

function contentFor<Start>(request: PaneRequest<Start> | undefined): PaneContent<Start> {
  if (!request) return { shows: 'nothing' }
  if ('create' in request) {
    return { shows: 'form', start: request.create === true ? null : request.create }
  }
  return { shows: 'item', ...request }
}
