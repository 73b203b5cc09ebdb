import type { ReactNode } from 'react'
import type { Prompt } from '../../shared/items.ts'
import {
  ResizableHandle,
  ResizablePanel,
  StackingPanelGroup,
} from '../foundation/controls/Resizable.tsx'
import {
  ExpectedOutputSection,
  HeldExpectedOutputSection,
} from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import type { HeldExpectedOutputs } from '../items/expectedOutputs/useHeldExpectedOutputs.ts'
import { PromptProperties } from '../items/form/PromptProperties.tsx'
import type { NewPlace } from '../items/form/useNewPlace.ts'
import { PaneWithNotes } from '../items/PaneWithNotes.tsx'
import type { DocumentDraft } from './documentDraft.ts'

/** The place: only of a new one. */
export interface PanesProps extends Partial<NewPlace> {
  draft: DocumentDraft
  /** Always the same function. */
  change: (change: Partial<DocumentDraft>) => void
  /** As the library has it now; null for a new one. */
  item: Prompt | null
  /** Whose variables and documents it may use. */
  libraryId: string
  held: HeldExpectedOutputs
}

interface FormPanesProps extends PanesProps {
  /** The text. */
  main: ReactNode
  /** What becomes of it. */
  side: ReactNode
}

/** What is written at the left, and at the right what is known of it. */
export function FormPanes({
  draft,
  change,
  item,
  place,
  choosePlace,
  held,
  main,
  side,
}: FormPanesProps) {
  return (
    <StackingPanelGroup autoSaveId="document-panes">
      <ResizablePanel id="document-main" defaultSize="62%" minSize="25%">
        <PaneWithNotes entityType="prompt" item={item}>
          {main}
        </PaneWithNotes>
      </ResizablePanel>
      <ResizableHandle />
      <ResizablePanel id="document-side" defaultSize="38%" minSize="18%" maxSize="45%">
        <div className="flex h-full flex-col">
          <section className="flex min-h-0 flex-1 flex-col gap-2 px-4 py-3">{side}</section>
          {item ? (
            <ExpectedOutputSection entityType="prompt" item={item} />
          ) : (
            <HeldExpectedOutputSection held={held} />
          )}
          <PromptProperties
            kind={draft.skill ? 'skill' : 'document'}
            category={draft.category}
            tags={draft.tags}
            place={place}
            choosePlace={choosePlace}
            {...(draft.skill
              ? { maxCharCount: draft.maxCharCount }
              : { description: draft.description })}
            onChange={change}
          />
        </div>
      </ResizablePanel>
    </StackingPanelGroup>
  )
}
