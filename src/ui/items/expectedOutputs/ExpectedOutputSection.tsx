/*
 * Connects the dock for results to where they are kept. For a saved item they are read from the
 * back end, and each addition or deletion goes there first and then reloads the list. For an item
 * that isn't saved yet, the owner's list is read and changed directly, without a request. Both
 * show nothing while the feature is switched off.
 */
import type { EntityType } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useForgottenText } from '../../foundation/state/droppedText.ts'
import { itemTarget } from '../../foundation/state/screens.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useThisScreen } from '../../foundation/state/useScreen.ts'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { useLibraryRefreshed } from '../../foundation/state/windowEvents.ts'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { explainGone, NOTHING_TO_ADD_TO } from '../form/useItemSave.ts'
import { HeldAttachment, SavedAttachment } from './AttachmentView.tsx'
import { hasLostFile, outputInput } from './displayEntries.ts'
import { ExpectedOutputDock } from './ExpectedOutputDock.tsx'
import type { HeldExpectedOutputs } from './useHeldExpectedOutputs.ts'

interface ExpectedOutputSectionProps {
  entityType: EntityType
  item: { id: string; libraryId: string }
}

/** What AI tools gave for an item, docked at the bottom of its pane. */
export function ExpectedOutputSection(props: ExpectedOutputSectionProps) {
  // The key mounts the dock anew for another item, so an open form or a shown entry doesn't carry
  // over.
  return useFeature('expectedOutput') && <SavedOutputs key={props.item.id} {...props} />
}

function SavedOutputs({ entityType, item }: ExpectedOutputSectionProps) {
  const { id, libraryId } = item
  const { readOnlyReason } = useLibraries()
  const api = apiClient[`${entityType}s`]
  const { answer, problem, reload } = useAnswer(
    () => api.expectedOutputs(id),
    [entityType, id, libraryId],
    'Could not load expected output.',
  )
  useLibraryRefreshed(reload)
  return (
    <ExpectedOutputDock
      entries={answer}
      problem={problem}
      readOnlyReason={readOnlyReason(libraryId)}
      onAdd={async (written) => {
        // The catch covers only the request: if preparing the input fails, that error goes on to
        // the form unchanged.
        const added = await api
          .addExpectedOutput(id, await outputInput(written))
          .catch(explainGone(entityType, NOTHING_TO_ADD_TO))
        reload()
        // The dock may get this id before the reloaded list. Until the entry is in it, the dock
        // shows the newest one that it has.
        return added.id
      }}
      asksBeforeDelete
      onDelete={async (id) => {
        await apiClient.expectedOutputs.delete(id)
        reload()
      }}
      renderAttachment={({ id, attachment }) =>
        attachment && <SavedAttachment key={id} id={id} attachment={attachment} />
      }
      again={{ key: `result of ${id}`, target: itemTarget(entityType, id), item }}
    />
  )
}

/** The same dock for an item that isn't saved yet; its owner holds the results. */
export function HeldExpectedOutputSection({ held }: { held: HeldExpectedOutputs }) {
  // There is no item id yet, so the screen tells one held text from another.
  const key = `result of something new in ${useThisScreen()}`
  useForgottenText(key)
  return (
    useFeature('expectedOutput') && (
      <ExpectedOutputDock
        entries={held.entries}
        note={`Saves with this ${held.entityType}.`}
        startId={held.entries.find(hasLostFile)?.id}
        onAdd={held.add}
        onDelete={async (id) => held.remove(id)}
        renderAttachment={({ id, attachment, file }) =>
          attachment && <HeldAttachment key={id} file={file} attachment={attachment} />
        }
        again={{ key }}
      />
    )
  )
}
