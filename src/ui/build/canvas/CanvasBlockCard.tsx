import { CopyPlus, Pencil } from 'lucide-react'
import { memo } from 'react'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { useOpener } from '../../foundation/state/droppedText.ts'
import type { FoundBlock } from '../../items/prompts/useBlocksById.ts'
import { ArchivedBadge, EmbeddedBadge } from '../../library/ItemBadges.tsx'
import { LibraryBadge } from '../../library/LibraryBadge.tsx'
import { MarkdownBeginning } from '../../markdown/MarkdownBeginning.tsx'
import type { CanvasEntry } from '../composition/build.ts'
import { convertToEmbedded, setBlockIncludes } from '../composition/changes.ts'
import { BlockIncludeChoices } from './BlockIncludeChoices.tsx'
import { CanvasCard, type CardPlace } from './CanvasCard.tsx'
import { cardOpener } from './EditBlockDialog.tsx'

interface CanvasBlockCardProps extends CardPlace {
  entry: Extract<CanvasEntry, { kind: 'reference' }>
  found: FoundBlock
  /** It belongs to this prompt alone. */
  isEmbedded: boolean
  /** Null: it needn't be told. */
  libraryName: string | null
  isSkill: boolean
  /** Always the same function. */
  onEdit: (instanceId: string) => void
}

/** A saved block as a part of the prompt. */
export const CanvasBlockCard = memo(
  ({
    entry,
    found: { block, archived },
    isEmbedded,
    libraryName,
    isSkill,
    onEdit,
    ...place
  }: CanvasBlockCardProps) => {
    const { instanceId, change } = place
    useOpener(cardOpener(block.id), () => onEdit(instanceId))
    /** The copy never follows the block, so it begins with what is stored now. */
    async function convert() {
      const stored = await apiClient.blocks.get(block.id).catch(() => block)
      change(convertToEmbedded(instanceId, stored.unreadable ? block : stored))
    }
    return (
      <CanvasCard
        {...place}
        noun="block"
        name={block.name}
        removal={{ label: 'Remove block from canvas', hint: 'Remove from prompt' }}
        head={
          <>
            <h3 dir="auto" title={block.name} className="truncate font-medium">
              {block.name}
            </h3>
            <Badge variant="secondary">{block.type}</Badge>
            {libraryName !== null && (
              <LibraryBadge name={libraryName} className="@max-[560px]/canvas:hidden" />
            )}
            {archived && <ArchivedBadge />}
            {isEmbedded && <EmbeddedBadge />}
          </>
        }
        actions={
          <>
            {/* A damaged text can't be edited or copied, only restored. */}
            {!block.unreadable && (
              <IconButton
                data-for-row
                size="icon-row"
                label="Edit block"
                onClick={() => onEdit(instanceId)}
              >
                <Pencil aria-hidden />
              </IconButton>
            )}
            {!isEmbedded && !block.unreadable && (
              <IconButton
                size="icon-row"
                label="Convert to embedded block"
                hint="Convert to embedded block: copy its text into a block for this prompt only"
                onClick={convert}
              >
                <CopyPlus aria-hidden />
              </IconButton>
            )}
          </>
        }
      >
        {block.unreadable ? (
          <p className="text-danger">Its text is damaged and can’t be read.</p>
        ) : (
          <MarkdownBeginning item={block} className="line-clamp-2 text-ui text-text-2" />
        )}
        <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
          <BlockIncludeChoices
            includes={entry}
            isSkill={isSkill}
            onChange={(includes) => change(setBlockIncludes(instanceId, includes))}
          />
          {libraryName !== null && (
            <LibraryBadge name={libraryName} className="ml-auto @min-[560px]/canvas:hidden" />
          )}
        </div>
      </CanvasCard>
    )
  },
)
