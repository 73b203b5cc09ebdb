import { Check, X } from 'lucide-react'
import type { Variable } from '../../shared/items.ts'
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { readsTheSame } from '../../shared/text/readingKey.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { Message } from '../foundation/controls/Message.tsx'
import { nameOrNew } from '../foundation/state/droppedText.ts'
import { itemTarget, type NewVariable } from '../foundation/state/screens.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useScreenGuard, useScreenHandle } from '../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { useStill } from '../foundation/useStill.ts'
import { useEdits } from '../items/form/useEdits.ts'
import { useItemSave } from '../items/form/useItemSave.ts'
import { useNewPlace } from '../items/form/useNewPlace.ts'
import { DetailPane } from '../library/DetailPane.tsx'
import { VariableFields } from './VariableFields.tsx'
import {
  canBeSaved,
  followVariable,
  isStarted,
  isUntouched,
  newVariableDraft,
  variableDraftOf,
  variableInput,
} from './variableDraft.ts'

interface VariableFormProps {
  /** Null: a new one. */
  variable: LibraryVariable | null
  /** What a new one starts with. */
  start: NewVariable | null
  onClose: () => void
  onCreated: (variable: Variable) => void
}

export function VariableForm({ variable, start, onClose, onCreated }: VariableFormProps) {
  const { variables, reloadVariables } = useAppData()
  const { readOnlyReason, hasTeamLibraries, libraryName } = useLibraries()
  const guardPane = useScreenGuard()
  const key = variable ? `variable ${variable.id}` : 'new variable'
  const { item, draft, change, restart, toSave, ...edits } = useEdits({
    opened: variable,
    items: variables,
    reload: reloadVariables,
    draftOf: (variable) => (variable ? variableDraftOf(variable) : newVariableDraft(start?.name)),
    isUntouched,
    formKey: key,
    follow: followVariable,
  })
  const hasEdits = item ? edits.hasEdits : isStarted(draft)
  const newPlace = useNewPlace(hasEdits, start && { libraryId: start.libraryId, folderId: null })
  const create = { name: start?.name ?? '', libraryId: newPlace.place.libraryId }
  const question = {
    title: 'Discard your changes?',
    text: "You'll lose the edits you've made to this variable. Keep editing to go back and save.",
    discardLabel: 'Discard Changes',
  }
  const guard = useLeaveGuard(hasEdits, question, {
    // Nobody misses a name that it started with.
    text: edits.hasEdits
      ? {
          key,
          held: edits.held,
          what: nameOrNew(variable?.name ?? '', 'variable'),
          changes: variable?.id,
          target: variable
            ? itemTarget('variable', variable.id)
            : { screen: 'variables', request: { create } },
        }
      : null,
  })
  const { save, saving, problem } = useItemSave(guard, 'Failed to save variable.')
  const form = useStill<HTMLDivElement>(saving)
  const whyNot = readOnlyReason(variable?.libraryId ?? newPlace.place.libraryId)
  const canSave = hasEdits && canBeSaved(draft) && whyNot === ''

  // Each library's texts use its own.
  const namesakes = variables.filter(
    ({ name, libraryId }) =>
      variable && libraryId !== variable.libraryId && readsTheSame(name, variable.name),
  )

  function saveVariable() {
    if (!canSave) {
      // The first field is the name.
      if (draft.name.trim() === '') form.current?.querySelector('input')?.focus()
      return
    }
    save({
      send: () =>
        variable
          ? apiClient.variables.update(variable.id, toSave(variableInput))
          : apiClient.variables.create(variableInput(draft), newPlace.place.libraryId),
      reload: reloadVariables,
      word: 'variable',
      finish: variable ? (saved) => restart({ ...variable, ...saved }) : onCreated,
    })
  }
  useScreenHandle({ save: saveVariable, cancelEdit: () => saving || guardPane(onClose) })

  return (
    <DetailPane label={variable?.name ?? 'New variable'}>
      <div ref={form} onFocusCapture={guard.noteFocus} className="relative flex h-full flex-col">
        <h2 className="shrink-0 px-4 pt-4.5 pb-3 text-title font-semibold">
          {variable ? 'Edit variable' : 'New variable'}
        </h2>
        {variable && hasTeamLibraries && (
          <p className="-mt-2 px-4 pb-2 text-caption wrap-anywhere text-text-3">
            In {libraryName(variable.libraryId)}
          </p>
        )}
        {namesakes.length > 0 && (
          <Message kind="info" className="mx-4 mb-3">
            {namesakes.map(({ id, name, libraryId }) => (
              <p key={id}>
                Texts in {libraryName(libraryId)} use another <code>{`{{${name}}}`}</code>.
              </p>
            ))}
          </Message>
        )}
        <FieldError className="px-4 pb-1.5">{problem || whyNot}</FieldError>
        {variable?.unreadable && (
          <Message kind="problem" className="mx-4 mb-3">
            This variable’s value is damaged and can’t be read. Delete the variable and create it
            again.
          </Message>
        )}
        <VariableFields
          draft={draft}
          onChange={change}
          newPlace={variable ? null : newPlace}
          start={start}
          updatedAt={item?.updatedAt}
        />
        {/* Beside the title, but the keyboard comes to the fields first. */}
        <div className="absolute top-3 right-4 flex gap-1.5">
          <IconButton
            label="Cancel"
            disabled={saving}
            // What was typed of a new one comes back with one click.
            onClick={() => (variable ? guardPane(onClose) : onClose())}
          >
            <X aria-hidden />
          </IconButton>
          <IconButton
            label="Save"
            variant="default"
            busy={saving}
            disabled={!canSave}
            onClick={saveVariable}
          >
            <Check aria-hidden />
          </IconButton>
        </div>
      </div>
    </DetailPane>
  )
}
