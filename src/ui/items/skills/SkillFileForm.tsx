import {
  type FormEvent,
  type ReactNode,
  type RefObject,
  useId,
  useLayoutEffect,
  useState,
} from 'react'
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
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { pathProblemMessage } from './fileRows.ts'
import type { SkillFileDraft } from './files.ts'
import { PLAIN_FIELD } from './SkillTextField.tsx'

export const SKILL_FILE = 'file of a Skill'

/** What somebody has typed of a file. */
export interface TypedFile {
  path: string
  /** The text, or the linked document; null: as before. */
  content: string | null
}

/** As it was when the dialog was closed, if it is opened to bring that back. */
export function useReturnedFile(): TypedFile | null {
  return useReturnedText<TypedFile>(SKILL_FILE)
}

/** What both kinds of files are edited with. */
export interface SkillFileFormProps {
  open: boolean
  /** Null: a new file. */
  edited: SkillFileDraft | null
  /** All files of the Skill. */
  files: readonly SkillFileDraft[]
  /** Null: the Skill isn't stored yet. */
  skillId: string | null
  documents: readonly ListedPrompt[]
  /** Holds what isn't done yet; null: nothing is typed. */
  typed: RefObject<TypedFile | null>
  onDone: (file: SkillFileDraft) => void
  onClose: () => void
}

interface SharedFormProps
  extends Pick<SkillFileFormProps, 'open' | 'edited' | 'files' | 'typed' | 'onDone' | 'onClose'> {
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
  edited,
  files,
  typed,
  onDone,
  onClose,
  title,
  description,
  newContent,
  finishedFile,
  before,
  after,
}: SharedFormProps) {
  const returned = useReturnedFile()
  const [path, setPath] = useState(returned?.path ?? edited?.path ?? '')
  const problem = pathProblemMessage(path, files, edited?.key ?? null)
  const canFinish = path !== '' && problem === null && finishedFile !== null
  const hasEdits = newContent !== null || path !== (edited?.path ?? '')
  useLayoutEffect(() => {
    typed.current = hasEdits ? { path, content: newContent } : null
  })
  const { noteFocus } = useLeaveGuard(
    open && hasEdits,
    {
      title: 'Discard your changes?',
      text: "You'll lose what you've changed in this file. Keep editing to go back and finish it.",
      discardLabel: 'Discard Changes',
    },
    onClose,
  )
  const id = useId()

  function finish(event: FormEvent) {
    event.preventDefault()
    if (canFinish) onDone(finishedFile(path))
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
