import { Archive, Boxes, FileText, Trash2, Variable } from 'lucide-react'
import { useEffect } from 'react'
import type { LibraryRole } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { isItemGone } from '../foundation/api/whatIsGone.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import { RetryMessage } from '../foundation/controls/RetryMessage.tsx'
import type { Icon } from '../foundation/Icon.ts'
import { keepOffering } from '../foundation/state/droppedText.ts'
import type { ItemKind } from '../foundation/state/screens.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { type SearchTarget, useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useAnswer } from '../foundation/useAnswer.ts'
import { DetailPane, EmptyDetailPane } from '../library/DetailPane.tsx'

interface MissingItemProps {
  kind: ItemKind
  id: string
  onClose: () => void
}

const ICONS: Readonly<Record<ItemKind, Icon>> = {
  block: Boxes,
  prompt: FileText,
  variable: Variable,
}

/** What became of an item, and where it can be found now. */
interface Fate {
  icon: Icon
  title: string
  text: string
  place?: { label: string; target: SearchTarget }
}

/**
 * Fills the detail pane when a link has led to an item that isn't in the list. One that the list
 * only doesn't have yet shows as soon as it does.
 */
export function MissingItem({ kind, id, onClose }: MissingItemProps) {
  const { reloadBlocks, reloadPrompts, reloadVariables } = useAppData()
  const { getLibrary } = useLibraries()
  const { openSearchTarget } = useNavigation()
  useScreenHandle({ cancelEdit: onClose })
  useEffect(keepOffering, [])
  const { answer, problem, reload } = useAnswer(async () => {
    const roleIn = (libraryId: string) => getLibrary(libraryId)?.role ?? 'owner'
    const fate = await findFate(kind, id, roleIn)
    const reloads = { block: reloadBlocks, prompt: reloadPrompts, variable: reloadVariables }
    if (!fate) await reloads[kind]()
    return fate
  }, [kind, id])

  if (problem) {
    // It may have been saved a moment ago, so the request's own sentence would mislead.
    const text = `This ${kind} couldn't be read.`
    return (
      <DetailPane key="problem" label={text}>
        <div className="p-4">
          <RetryMessage onRetry={reload}>{text}</RetryMessage>
        </div>
      </DetailPane>
    )
  }
  if (!answer) {
    return (
      <DetailPane key="loading" label="Loading…">
        <EmptyDetailPane>Loading…</EmptyDetailPane>
      </DetailPane>
    )
  }
  const { icon: Icon, title, text, place } = answer
  return (
    <DetailPane key="fate" label={title}>
      <EmptyState
        icon={<Icon aria-hidden />}
        title={title}
        action={
          <>
            {place && (
              <Button variant="outline" size="sm" onClick={() => openSearchTarget(place.target)}>
                {place.label}
              </Button>
            )}
            {/* In a narrow window, this stands in the place of the list. */}
            <Button variant="ghost" size="sm" onClick={onClose}>
              Close
            </Button>
          </>
        }
      >
        {text}
      </EmptyState>
    </DetailPane>
  )
}

/** Null: it is in the library, where lists show it. */
async function findFate(
  kind: ItemKind,
  id: string,
  roleIn: (libraryId: string) => LibraryRole,
): Promise<Fate | null> {
  try {
    if (kind === 'variable') {
      await apiClient.variables.get(id)
      return null
    }
    const item = await (kind === 'block' ? apiClient.blocks : apiClient.prompts).get(id)
    const { name, archivedAt } = item
    if (archivedAt) {
      return {
        icon: Archive,
        title: `“${name}” is archived`,
        text: 'Restore it to use it again.',
        place: { label: 'Show in Archive', target: { kind: 'archived', name } },
      }
    }
    if ('scopedToPromptId' in item && item.scopedToPromptId) {
      return {
        icon: Boxes,
        title: `“${name}” belongs to a prompt`,
        text: 'It is kept there, not among the blocks of your library.',
        place: { label: 'Open the prompt', target: { kind: 'prompt', id: item.scopedToPromptId } },
      }
    }
    return null
  } catch (error) {
    if (!isItemGone(error)) throw error
  }

  const deleted = (await apiClient.recentlyDeleted.list()).find(
    (item) => item.entityType === kind && item.id === id,
  )
  if (deleted) {
    const { name, libraryId } = deleted
    return {
      icon: Trash2,
      title: `“${name}” was deleted`,
      text:
        roleIn(libraryId) === 'owner'
          ? 'It can still be brought back.'
          : 'A library owner can still bring it back.',
      place: { label: 'Show in Recently deleted', target: { kind: 'deleted', name } },
    }
  }
  return {
    icon: ICONS[kind],
    title: `This ${kind} isn’t in your library`,
    text: 'It was deleted for good, or its library isn’t on this computer.',
  }
}
