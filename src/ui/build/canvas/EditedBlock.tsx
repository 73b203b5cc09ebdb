import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import type { BlockFields } from '../../items/form/blockFields.ts'
import { explainGone } from '../../items/form/useItemSave.ts'
import type { Build, BuildChange } from '../composition/build.ts'
import { type CanvasBlocks, isOwnBlock } from '../composition/canvasBlocks.ts'
import { convertToEmbedded, editEmbeddedBlock, rememberAiRun } from '../composition/changes.ts'
import { EditBlockDialog } from './EditBlockDialog.tsx'

interface EditedBlockProps {
  /** The card whose block is edited; null: none is. */
  instanceId: string | null
  build: Build
  change: (change: BuildChange) => void
  blocks: CanvasBlocks
  onClose: () => void
}

/** The dialog for the block behind a card, while one is open. */
export function EditedBlock({ instanceId, build, change, blocks, onClose }: EditedBlockProps) {
  const { reloadBlocks } = useAppData()
  const { shown, round } = useLastShown(instanceId)
  const entry = build.composition.state.entries.find((it) => it.instanceId === shown)
  const stored = entry?.kind === 'reference' ? blocks.lookup.get(entry.blockId) : null
  // An AI app or another computer may delete it meanwhile: what was typed stays.
  const { shown: found } = useLastShown(stored ?? null)
  if (!found) return null
  const { block } = found
  const isEmbedded = isOwnBlock(build, block)

  async function save({ began, ...edit }: Begun<BlockFields>, run: AcceptedAiRun | null) {
    // Without its block, the card becomes a new one, which the prompt's next save stores.
    if (isEmbedded && entry && !stored) {
      change(convertToEmbedded(entry.instanceId, { ...block, ...edit }))
      return
    }
    if (isEmbedded) {
      change(editEmbeddedBlock(block.id, edit, began as Partial<BlockFields>))
      if (run) change(rememberAiRun(block.id, run))
      return
    }
    const save = { ...edit, began }
    await apiClient.blocks.update(block.id, save, run?.runId).catch(explainGone('block'))
    await reloadBlocks().catch(() => {}) // it is saved
  }
  return (
    <EditBlockDialog
      key={round}
      open={instanceId !== null}
      block={block}
      isEmbedded={isEmbedded}
      onSave={save}
      onClose={onClose}
    />
  )
}
