import { type FormEvent, type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import type { ListedPrompt } from '../../../shared/items.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { isForOthers } from '../../foundation/controls/shortcutPress.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { pathProblemMessage } from './fileRows.ts'
import type { SkillFileDraft } from './files.ts'
import { PLAIN_FIELD } from './SkillTextField.tsx'

/** A file to add, or one to change. */
export type SkillFileRequest = { adds: 'text' | 'link' } | { edits: SkillFileDraft }

/** What somebody has typed of a file, and where. */
export interface HeldFile {
  request: SkillFileRequest
  path: string
  /** The text, or the linked document; null: as before. */
  content: string | null
}

/** Names the dialog for the files of a Skill; null: it isn't stored yet. */
export function fileKey(skillId: string | null): string {
  return `file of ${skillId ?? 'a new Skill'}`
}

/** As it was when the dialog was closed, if it is opened to bring that back. */
export function useReturnedFile(skillId: string | null): HeldFile | null {
  return useReturnedText<HeldFile>(fileKey(skillId))
}

/** What both kinds of files are edited with. */
export interface SkillFileFormProps {
  open: boolean
  request: SkillFileRequest
  /** Null: a new file. */
  edited: SkillFileDraft | null
  /** All files of the Skill. */
  files: readonly SkillFileDraft[]
  /** Until they are read, what is done here would be lost with them. */
  areRead: boolean
  /** Null: the Skill isn't stored yet. */
  skillId: string | null
  documents: readonly ListedPrompt[]
  onDone: (file: SkillFileDraft) => void
  onClose: () => void
}

interface SharedFormProps extends Omit<SkillFileFormProps, 'documents'> {
  title: string
  /** For screen readers. */
  description: string
  /** Null: the file has the same contents as before. */
  newContent: string | null
  /** The file at its path; null while its contents are missing. */
  finishedFile: ((path: string) => SkillFileDraft) | null
  /** Above the path. */
  before?: ReactNode
  /** Below it. */
  after?: ReactNode
}

export function SkillFileForm({
  open,
  request,
  edited,
  files,
  areRead,
  skillId,
  onDone,
  onClose,
  title,
  description,
  newContent,
  finishedFile,
  before,
  after,
}: SharedFormProps) {
  const returned = useReturnedFile(skillId)
  const [path, setPath] = useState(returned?.path ?? edited?.path ?? '')
  const problem = pathProblemMessage(path, files, edited?.key ?? null)
  const canFinish = areRead && path !== '' && problem === null && finishedFile !== null
  const hasEdits = newContent !== null || path !== (edited?.path ?? '')
  const key = fileKey(skillId)
  const held: HeldFile = { request, path, content: newContent }
  const { settle, noteFocus } = useLeaveGuard(
    hasEdits,
    {
      title: 'Discard your changes?',
      text: "You'll lose what you've changed in this file. Keep editing to go back and finish it.",
      discardLabel: 'Discard Changes',
    },
    {
      open,
      close: onClose,
      text: { key, opener: key, held, what: 'Your file', changes: edited?.id },
    },
  )
  const id = useId()

  function finish(event: FormEvent) {
    event.preventDefault()
    if (!canFinish) return
    settle()
    onDone(finishedFile(path))
    onClose()
  }
  /** As from any name to its text. */
  function goOnToText(event: KeyboardEvent<HTMLInputElement>) {
    const text = event.currentTarget.form?.querySelector('textarea')
    if (event.key !== 'Enter' || isForOthers(event) || text?.value !== '') return
    event.preventDefault()
    text.focus()
  }
  return (
    <form onSubmit={finish} onFocusCapture={noteFocus} className="flex min-h-0 flex-col gap-5">
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription className="sr-only">{description}</DialogDescription>
      </DialogHeader>
      {before}
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={id}>File path</Label>
        <Input
          id={id}
          {...PLAIN_FIELD}
          aria-invalid={problem !== null || undefined}
          aria-describedby={`${id}-hint`}
          value={path}
          onChange={(event) => setPath(event.target.value)}
          onKeyDown={goOnToText}
          className="font-mono text-small"
        />
        <FieldError>{problem}</FieldError>
        <p id={`${id}-hint`} className="text-caption text-text-3">
          For example references/pricing.md. Folders are made from the path.
        </p>
      </div>
      {after}
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" saves disabled={!canFinish}>
          Done
        </Button>
      </DialogFooter>
    </form>
  )
}
