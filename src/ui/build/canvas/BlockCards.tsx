import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { useShownCount } from '../../foundation/longLists/useShownCount.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLibraryVariables } from '../../items/text/useLibraryVariables.ts'
import type { Build, BuildChange } from '../composition/build.ts'
import { type CanvasBlocks, isOwnBlock, lastName } from '../composition/canvasBlocks.ts'
import { CanvasBlockCard } from './CanvasBlockCard.tsx'
import { MissingBlockCard } from './MissingBlockCard.tsx'
import { NewBlockCard } from './NewBlockCard.tsx'

/** More than a window shows: when a long prompt is opened, these come first. */
const FIRST_CARDS = 12
const MORE_CARDS = 20

interface BlockCardsProps {
  build: Build
  change: (change: BuildChange) => void
  blocks: CanvasBlocks
  /** Whose variables new blocks may use. */
  libraryId: string
  /** Always the same function. */
  onEdit: (instanceId: string) => void
}

/** The blocks of a prompt or Skill, in order. */
export function BlockCards({ build, change, blocks, libraryId, onEdit }: BlockCardsProps) {
  const { hasTeamLibraries, libraryName } = useLibraries()
  const { variableNames } = useLibraryVariables(libraryId)
  const { activePrompt, buildKind, composition, newBlockDrafts } = build
  const { entries } = composition.state
  const isSkill = buildKind === 'skill'
  const shownCount = useShownCount(entries.length, FIRST_CARDS, MORE_CARDS)

  return entries.slice(0, shownCount).map((entry, index) => {
    const { instanceId } = entry
    const place = { instanceId, index, isLast: index === entries.length - 1, change }
    if (entry.kind === 'new') {
      const draft = newBlockDrafts.get(instanceId)
      return (
        draft && (
          <NewBlockCard
            key={instanceId}
            {...place}
            isSkill={isSkill}
            draft={draft}
            promptId={activePrompt?.id ?? null}
            variableNames={variableNames}
          />
        )
      )
    }
    const found = entry.kind === 'reference' ? blocks.lookup.get(entry.blockId) : undefined
    if (found === undefined || entry.kind === 'step') return null
    if (found === null) {
      const name = lastName(blocks.removedNames, entry.blockId)
      return <MissingBlockCard key={instanceId} {...place} lastName={name} />
    }
    const { libraryId: itsLibrary } = found.block
    const isElsewhere = hasTeamLibraries && itsLibrary !== PERSONAL_LIBRARY_ID
    return (
      <CanvasBlockCard
        key={instanceId}
        {...place}
        isSkill={isSkill}
        entry={entry}
        found={found}
        isEmbedded={isOwnBlock(build, found.block)}
        libraryName={isElsewhere ? libraryName(itsLibrary) : null}
        onEdit={onEdit}
      />
    )
  })
}
