import { useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import type { Place } from '../foundation/state/appFilters.ts'
import { nameOrNew, useReturnedText } from '../foundation/state/droppedText.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useIsWriting, useScreenGuard, useScreenHandle } from '../foundation/state/useScreen.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { useStill } from '../foundation/useStill.ts'
import type { HeldExpectedOutput } from '../items/expectedOutputs/displayEntries.ts'
import { useHeldExpectedOutputs } from '../items/expectedOutputs/useHeldExpectedOutputs.ts'
import { RemadeItem, RemadeNote } from '../items/form/RemadeItem.tsx'
import { type HeldEdits, useEdits } from '../items/form/useEdits.ts'
import { useItemSave } from '../items/form/useItemSave.ts'
import { useNewPlace } from '../items/form/useNewPlace.ts'
import { DocumentHeader } from './DocumentHeader.tsx'
import {
  canSave,
  contentChanged,
  type DocumentDraft,
  draftOf,
  isStarted,
  titleMessage,
  titleToSave,
} from './documentDraft.ts'
import { MarkdownPanes } from './MarkdownPanes.tsx'
import { SkillPanes } from './SkillPanes.tsx'
import { createDocument, documentFields, updateDocument } from './saveDocument.ts'

interface DocumentFormProps {
  /** Null: a new item. */
  opened: Prompt | null
  start: DocumentDraft
}

const DOCUMENT_KEY = 'document'

interface HeldDocument extends HeldEdits<Prompt | null, DocumentDraft> {
  outputs: readonly HeldExpectedOutput[]
  place: Place
}

export function DocumentForm({ opened, start }: DocumentFormProps) {
  const { prompts, loading, reloadPrompts } = useAppData()
  const { openItem } = useNavigation()
  const { item, draft, began, hasEdits, change, restart, toSave, ...edits } = useEdits<
    Prompt,
    Prompt | null,
    DocumentDraft
  >({
    opened,
    items: prompts,
    reload: reloadPrompts,
    draftOf: (item) => (item ? draftOf(item) : start),
    isUntouched: (edits) => !contentChanged(edits),
    formKey: DOCUMENT_KEY,
  })
  const returned = useReturnedText<HeldDocument>(DOCUMENT_KEY)
  const held = useHeldExpectedOutputs('prompt', returned?.outputs)
  /** The item is saved, but not all that was to go with it. */
  const [warning, setWarning] = useState('')
  /** What the last save came to nothing for; told as long as it holds. */
  const [lackedTitle, setLackedTitle] = useState(false)

  const { skill } = draft
  const lacksTitle = titleToSave(draft) === ''
  const word = skill ? 'Skill' : 'document'
  const hasChanges = item ? hasEdits : isStarted(draft)
  const newPlace = useNewPlace(hasEdits || held.entries.length > 0, returned?.place)
  const libraryId = item?.libraryId ?? newPlace.place.libraryId
  const question = {
    title: 'Discard your changes?',
    text: `${whatIsLost()} Keep editing to go back and save.`,
    discardLabel: 'Discard Changes',
  }
  const allHeld: HeldDocument = {
    ...edits.held,
    outputs: held.entries,
    place: newPlace.place,
  }
  const guard = useLeaveGuard(hasChanges || held.entries.length > 0, question, {
    text: {
      key: DOCUMENT_KEY,
      held: allHeld,
      what: nameOrNew(draft.name, word),
      changes: item?.id,
      target: {
        screen: 'document',
        request: item ? { prompt: item } : { create: skill ? 'skill' : 'document' },
      },
    },
  })
  const { save, saving, justSaved, problem } = useItemSave(guard, 'Failed to save.')
  const form = useStill<HTMLDivElement>(saving)

  function whatIsLost() {
    if (item) return `You'll lose your unsaved changes to this ${word}.`
    return skill
      ? "You'll lose what you've written here."
      : "You'll lose the text you've written here."
  }

  /** The first is its name. */
  function focusField(index: number) {
    const fields = 'input, textarea:not([hidden])'
    form.current?.querySelectorAll<HTMLElement>(fields)[index]?.focus()
  }

  function saveItem(leaves: boolean) {
    if (loading || !canSave(draft)) return
    setWarning('')
    setLackedTitle(lacksTitle)
    if (lacksTitle) return focusField(0)
    save({
      send: () =>
        item
          ? updateDocument(item.id, { draft, began }, toSave(documentFields))
          : createDocument(draft, newPlace.place),
      reload: reloadPrompts,
      held,
      word,
      finish(prompt, warning) {
        if (leaves && !warning) return openItem('prompt', prompt.id)
        restart(prompt)
        setWarning(warning)
      },
    })
  }
  const guardScreen = useScreenGuard()
  function cancel() {
    if (opened && !saving) guardScreen(() => openItem('prompt', opened.id))
  }
  useScreenHandle({ save: () => saveItem(true), cancelEdit: cancel })

  const changeName = useLatestCallback((name: string) => change({ name }))
  const goOn = useLatestCallback(() => focusField(1))
  const onSave = useLatestCallback(saveItem)
  const onCancel = useLatestCallback(cancel)

  const panes = { draft, change, item, held, libraryId, ...(!item && newPlace) }
  const readOnlyReason = useLibraries().readOnlyReason(libraryId)
  // Others may make a Skill of blocks.
  const isRemade = !saving && item?.saveMode === 'dynamic'
  const isWriting = useIsWriting()
  if (isRemade && !isWriting) return <RemadeItem prompt={item} />
  return (
    <div ref={form} onFocusCapture={guard.noteFocus} className="flex h-full flex-col">
      <DocumentHeader
        name={draft.name}
        onChangeName={changeName}
        onGoOn={goOn}
        isSkill={skill !== null}
        isSaved={item !== null}
        listed={prompts.find(({ id }) => id === item?.id)}
        canSave={canSave(draft) && !loading}
        saving={saving}
        justSaved={justSaved}
        onSave={onSave}
        onCancel={opened ? onCancel : undefined}
      />
      {isRemade && <RemadeNote saveMode="dynamic" className="mx-5 my-2" />}
      <FieldError className="border-b px-5 py-2">
        {lackedTitle ? lacksTitle && titleMessage(draft) : warning || problem || readOnlyReason}
      </FieldError>
      {skill ? (
        <SkillPanes {...panes} skill={skill} hasChanges={hasChanges} />
      ) : (
        <MarkdownPanes {...panes} />
      )}
    </div>
  )
}
