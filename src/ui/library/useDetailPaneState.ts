import { useRef, useState } from 'react'
import { guardDrafts } from '../foundation/draftGuards.ts'
import type { OpenRequest } from '../foundation/state/screens.ts'
import type { DetailPaneHandle } from './contracts.ts'

type PaneContent =
  | { shows: 'nothing' }
  | { shows: 'item'; id: string; mode: OpenRequest['mode'] }
  /** The form for a new item. */
  | { shows: 'form' }

const NOTHING: PaneContent = { shows: 'nothing' }

/**
 * What the detail pane of a list screen shows. `request` is what the screen was opened for;
 * whoever sends one has settled the pane's edits before.
 */
export function useDetailPaneState(request: OpenRequest | undefined) {
  const paneRef = useRef<DetailPaneHandle>(null)
  const [{ content, round }, setShown] = useState({ content: contentFor(request), round: 0 })
  const [lastRequest, setLastRequest] = useState(request)

  function show(next: PaneContent) {
    setShown((held) => ({ content: next, round: held.round + 1 }))
  }
  if (request !== lastRequest) {
    setLastRequest(request)
    if (request) show(contentFor(request))
  }

  /** Does what would replace the pane's content, once its unsaved edits are settled. */
  function guardPane(action: () => void) {
    guardDrafts(() => {
      if (paneRef.current) paneRef.current.guardNavigation(action)
      else action()
    })
  }
  const selectedId = content.shows === 'item' ? content.id : null

  return {
    /** For the pane to put its handle in. */
    paneRef,
    /** Changes with each new content: as the pane's `key`, it makes the pane start afresh. */
    paneKey: round,
    selectedId,
    creating: content.shows === 'form',
    initialMode: content.shows === 'item' ? content.mode : 'edit',
    guardPane,
    select(id: string) {
      if (id !== selectedId) guardPane(() => show({ shows: 'item', id, mode: 'preview' }))
    },
    /** Also an item that is open already starts again, in its editor. */
    openForEdit: (id: string) => guardPane(() => show({ shows: 'item', id, mode: 'edit' })),
    startCreate: () => guardPane(() => show({ shows: 'form' })),
    /** The form has saved this new item; it isn't shown if the person has left the form since. */
    handleCreated(id: string) {
      const next = { content: contentFor({ id, mode: 'preview' }), round: round + 1 }
      setShown((held) => (held.round === round ? next : held))
    },
    /** Empties the pane without asking: it was closed, or its item is gone. */
    clearPane: () => show(NOTHING),
  }
}

function contentFor(request: OpenRequest | undefined): PaneContent {
  return request ? { shows: 'item', ...request } : NOTHING
}
