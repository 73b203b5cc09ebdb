import { Boxes, Plus } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import { ScreenHeader } from '../foundation/controls/ScreenHeader.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenHandle, useScreenRequest } from '../foundation/state/useScreen.ts'
import { ListWithPane } from '../items/ListWithPane.tsx'
import { useOpenItem } from '../items/useOpenItem.ts'
import { useFirstRows } from '../library/browser/useFirstRows.ts'
import { blockToEntry } from '../library/entries/entries.ts'
import { useRemoveInScreen } from '../library/removing/useRemoveInScreen.ts'
import { useDetailPaneState } from '../library/useDetailPaneState.ts'
import { BlockDetailPane } from './BlockDetailPane.tsx'
import { BlockList } from './BlockList.tsx'
import { BLOCKS_TABLE } from './blocksTable.ts'

/** The blocks of the library beside the one that is open. */
export function BlocksScreen() {
  const { blocks, loading } = useAppData()
  const first = useFirstRows('block', BLOCKS_TABLE)
  const pane = useDetailPaneState(useScreenRequest('blocks'))
  const blockOf = (blockId: string | null) => blocks.find(({ id }) => id === blockId)
  // Filters may hide it from the list; it stays open.
  const openBlock = useOpenItem(blocks, pane.selectedId)
  const { remove, removeDialog } = useRemoveInScreen(pane, (id) => {
    const block = blockOf(id)
    return block && blockToEntry(block)
  })
  useScreenHandle({ createNew: pane.startCreate })

  function list() {
    if (loading && !first) return <p className="px-5 pt-3 text-text-3">Loading blocks…</p>
    if (!first && blocks.length === 0) {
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
        first={first}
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
      <ListWithPane
        name="blocks-panes"
        entityType="block"
        item={openBlock}
        list={list()}
        pane={
          <BlockDetailPane
            key={pane.paneKey}
            block={openBlock}
            openId={pane.selectedId}
            initialMode={pane.initialMode}
            creating={pane.creating}
            onClose={pane.clearPane}
            onCreated={({ id }) => pane.handleCreated(id)}
          />
        }
      />
      {removeDialog}
    </>
  )
}
