import { Boxes, Plus } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import {
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
} from '../foundation/controls/Resizable.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { focusedRowKey } from '../foundation/table/RovingRows.tsx'
import { PaneWithNotes } from '../items/PaneWithNotes.tsx'
import { type ArtifactEntry, blockToEntry } from '../library/entries/entries.ts'
import { selectionKey } from '../library/entries/selection.ts'
import { useRemoveEntries } from '../library/removing/useRemoveEntries.ts'
import { useDetailPaneState } from '../library/useDetailPaneState.ts'
import { BlockDetailPane } from './BlockDetailPane.tsx'
import { BlockList } from './BlockList.tsx'

/** In pixels: a text can still be written in it. */
const NARROWEST_PANE = 280

/** The blocks of the library beside the one that is open. */
export function BlocksScreen() {
  const { blocks, loading } = useAppData()
  const pane = useDetailPaneState(useScreenRequest('blocks'))
  const { removeEntries, removeDialog } = useRemoveEntries()
  // Filters may hide it from the list; it stays open.
  const openBlock = blocks.find(({ id }) => id === pane.selectedId) ?? null

  function remove(entries: readonly ArtifactEntry[], onRemoved?: () => void) {
    removeEntries(entries, () => {
      if (entries.some(({ id }) => id === pane.selectedId)) pane.clearPane()
      onRemoved?.()
    })
  }
  /** The block of the row that the keyboard is on, or else the open one. */
  function removeCurrent() {
    const rowKey = focusedRowKey()
    const block = blocks.find(({ id }) => selectionKey('block', id) === rowKey) ?? openBlock
    if (block) remove([blockToEntry(block)])
  }
  useScreenHandle({
    createNew: pane.startCreate,
    deleteCurrent: removeCurrent,
  })

  function list() {
    if (loading) return <p className="px-5 pt-3 text-text-3">Loading blocks…</p>
    if (blocks.length === 0) {
      return (
        <EmptyState
          icon={<Boxes aria-hidden />}
          title="No blocks yet"
          action={
            <Button size="sm" onClick={pane.startCreate}>
              <Plus aria-hidden />
              New block
            </Button>
          }
        >
          Create your first block to start composing prompts.
        </EmptyState>
      )
    }
    return (
      <BlockList
        openId={pane.selectedId}
        onOpen={pane.select}
        onEdit={pane.openForEdit}
        onRemove={remove}
      />
    )
  }

  return (
    <>
      <ScreenHeader title="Blocks" line="Reusable pieces of prompt text">
        <Button variant="outline" size="sm" onClick={pane.startCreate}>
          <Plus aria-hidden />
          New block
        </Button>
      </ScreenHeader>
      <ResizablePanelGroup autoSaveId="blocks-panes" className="min-h-0 flex-1">
        <ResizablePanel id="list" defaultSize="70%" minSize="40%" maxSize="80%">
          <PaneWithNotes entityType="block" item={openBlock}>
            {list()}
          </PaneWithNotes>
        </ResizablePanel>
        <ResizableHandle />
        <ResizablePanel id="pane" defaultSize="30%" minSize={NARROWEST_PANE}>
          <BlockDetailPane
            key={pane.paneKey}
            block={openBlock}
            initialMode={pane.initialMode}
            creating={pane.creating}
            onClose={pane.clearPane}
            onCreated={({ id }) => pane.handleCreated(id)}
          />
        </ResizablePanel>
      </ResizablePanelGroup>
      {removeDialog}
    </>
  )
}
