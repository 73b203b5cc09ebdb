import { Check, X } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import type { RewriteTarget } from '../../assist/rewrite/useRewrite.ts'
import type { RichTextHandle } from '../../editors/MarkdownRichEditor.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { goOnWith } from '../../foundation/controls/shortcutPress.ts'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useScreenHandle } from '../../foundation/state/useScreen.ts'
import type { LeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useStill } from '../../foundation/useStill.ts'
import { useLibraryVariables } from '../text/useLibraryVariables.ts'
import { AssistedText } from './AssistedText.tsx'

interface ItemFormProps extends ItemFormFrame {
  name: string
  onChangeName: (name: string) => void
  text: string
  textPlaceholder: string
  onChangeText: (text: string) => void
  /** Under the text: how long it is, and what is amiss. */
  notes: ReactNode
  /** Below them: the docks of the pane and the item's properties. */
  children: ReactNode
}

/** What is said of a form from outside, whatever is written in it. */
export interface ItemFormFrame {
  namePlaceholder: string
  /** Where writing begins. */
  focus: 'name' | 'text'
  /** Whose variables the text may use. */
  libraryId: string
  /** What AI assist should know of the text. */
  assist: RewriteTarget
  canSave: boolean
  /** The text is as it is stored; whatever is stored in its place shows, too. */
  followsText?: boolean
  /** What others have made of the item meanwhile, where the person should know it before saving. */
  notice?: ReactNode
  /** Meanwhile the form takes no input. */
  saving: boolean
  /** Why the last save failed. */
  problem: string
  onSave: () => void
  onCancel: () => void
  noteFocus: LeaveGuard['noteFocus']
}

/** The pane in which a block or a prompt is written. */
export function ItemForm({
  name,
  namePlaceholder,
  onChangeName,
  text,
  textPlaceholder,
  onChangeText,
  assist,
  libraryId,
  focus,
  canSave,
  followsText,
  notice,
  saving,
  problem,
  onSave,
  onCancel,
  noteFocus,
  notes,
  children,
}: ItemFormProps) {
  const { variableNames } = useLibraryVariables(libraryId)
  const readOnlyReason = useLibraries().readOnlyReason(libraryId)
  const form = useStill<HTMLDivElement>(saving)
  const nameField = useRef<HTMLInputElement>(null)
  const editor = useRef<RichTextHandle>(null)
  const missing = name.trim() === '' ? 'name' : 'text'
  const goToMissing = () => (missing === 'name' ? nameField : editor).current?.focus()
  useScreenHandle({ save: canSave ? onSave : goToMissing })

  return (
    <div ref={form} onFocusCapture={noteFocus} className="relative flex h-full flex-col">
      {/* In a low pane the properties would leave no room for the text. */}
      <div className="flex min-h-0 flex-1 flex-col low-pane:overflow-y-auto low-pane:[scrollbar-gutter:stable]">
        <div className="sticky top-0 z-1 shrink-0 bg-surface pt-3 pr-24 pl-4">
          <Input
            ref={nameField}
            autoFocus={focus === 'name'}
            aria-label="Name"
            placeholder={namePlaceholder}
            value={name}
            onChange={(event) => onChangeName(event.target.value)}
            onKeyDown={goOnWith('Enter', () => editor.current?.focus())}
            className="h-8 font-semibold"
          />
        </div>
        <FieldError className="px-4 pt-1.5">{problem || readOnlyReason}</FieldError>
        <div className="flex min-h-0 flex-1 flex-col gap-2 scrolls-4 py-3 low-pane:flex-none low-pane:overflow-visible">
          {/* The text takes the room there is, and scrolls in it. */}
          <AssistedText
            ref={editor}
            value={text}
            onChange={onChangeText}
            placeholder={textPlaceholder}
            autoFocus={focus === 'text'}
            minHeightClassName="min-h-32"
            variableNames={variableNames}
            assist={assist}
            followsText={followsText}
            className="grid min-h-[clamp(11rem,100%,17.5rem)] flex-1 basis-0 low-pane:not-data-suggested:min-h-[clamp(15rem,70cqh,17.5rem)] grid-cols-[minmax(0,1fr)] grid-rows-[minmax(0,1fr)] data-suggested:max-h-60 data-suggested:min-h-0 data-suggested:flex-none data-suggested:basis-auto"
          />
          {notice}
          {notes}
        </div>
        {/* Beside the name, but the keyboard goes from there to the text. */}
        <div className="absolute top-3 right-4 z-1 flex gap-1.5">
          <IconButton label="Cancel" disabled={saving} onClick={onCancel}>
            <X aria-hidden />
          </IconButton>
          <IconButton
            label="Save"
            variant="default"
            busy={saving}
            disabled={!canSave || readOnlyReason !== ''}
            hint={readOnlyReason || (canSave ? undefined : `It still needs a ${missing}`)}
            onClick={onSave}
          >
            <Check aria-hidden />
          </IconButton>
        </div>
        {children}
      </div>
    </div>
  )
}
