import type { Block } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useVersionHistory } from './useVersionHistory.ts'
import { VersionHistoryDialog } from './VersionHistoryDialog.tsx'
import { VersionList } from './VersionList.tsx'

interface BlockVersionHistoryDialogProps {
  /** Null while the dialog is closed. */
  block: Block | null
  onClose: () => void
}

export function BlockVersionHistoryDialog({ block, onClose }: BlockVersionHistoryDialogProps) {
  return (
    <VersionHistoryDialog
      item={block}
      onClose={onClose}
      description="A new version is captured every time this block's name, type, content, tags, or Include Name/Include Type toggles are saved. Restoring a version saves it as the current content (and captures a new version too)."
    >
      {(block) => <BlockVersions block={block} />}
    </VersionHistoryDialog>
  )
}

function BlockVersions({ block }: { block: Block }) {
  const { reloadBlocks } = useAppData()
  const history = useVersionHistory(
    block.id,
    apiClient.blocks,
    async ({ blockId, name, type, content, tags }) => {
      await apiClient.blocks.update(blockId, { name, type, content, tags })
      await reloadBlocks().catch(() => {}) // it is restored all the same
      return ''
    },
  )
  return (
    <VersionList
      history={history}
      kind="block"
      item={block}
      labelOf={({ type }) => type}
      textOf={({ content }) => ({ text: content, asWritten: false })}
    />
  )
}
