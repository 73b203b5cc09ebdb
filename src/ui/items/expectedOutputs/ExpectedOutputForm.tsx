/*
 * Takes a new result: a text, a file or both, with the tool and the model that gave it. The fields
 * start from a text that was brought back, if there is one, and the leave guard gets their current
 * state on each render. Submitting, and the guard's own way to finish, go through the same save,
 * which hands the result to the owner and then closes the form. The file chooser checks a file
 * before the form ever holds it.
 */
import { Paperclip, X } from 'lucide-react'
import { type ChangeEvent, type FormEvent, useId, useRef, useState } from 'react'
import { MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES } from '../../../shared/libraries.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { useStill } from '../../foundation/useStill.ts'
import { withoutBlankLines } from '../withoutBlankLines.ts'
import { LostFile } from './AttachmentView.tsx'
import { formatAttachmentSize, type WrittenOutput } from './displayEntries.ts'

interface ExpectedOutputFormProps {
  /** Why nothing can be saved; empty where it can. */
  readOnlyReason: string
  /**
   * Has to reject when saving fails: the form closes as soon as this resolves.
   */
  onSubmit: (written: WrittenOutput) => Promise<void>
  onClose: () => void
  /** How it comes back as it was closed, with the item that it is for. */
  again: Pick<DroppedText, 'key' | 'target'> & { item?: object }
}

/**
 * What is needed to fill the form again. It holds the fields as typed, not the trimmed values that
 * are sent.
 */
interface HeldResult {
  text: string
  tool: string
  model: string
  file: File | null
  /** The file is gone once the program has ended. */
  fileName: string | null
  item?: object | undefined
}

const EMPTY: HeldResult = { text: '', tool: '', model: '', file: null, fileName: null }

export function ExpectedOutputForm({
  readOnlyReason,
  onSubmit,
  onClose,
  again,
}: ExpectedOutputFormProps) {
  // Only the first render uses these values, since state ignores later ones. To bring back another
  // text, the form must be mounted anew.
  const begun = useReturnedText<HeldResult>(again.key) ?? EMPTY
  const [text, setText] = useState(begun.text)
  const [tool, setTool] = useState(begun.tool)
  const [model, setModel] = useState(begun.model)
  const [file, setFile] = useState(begun.file)
  const { run, running, problem } = useRequest('Could not save.')
  // Resolves to false as long as no save was begun.
  const lastSave = useRef(Promise.resolve(false))
  const form = useStill<HTMLFormElement>(running)
  // Checks and saving use these cleaned values, so a tool of three spaces counts as empty; the
  // fields keep what was typed.
  const [content, aiTool, aiModel] = [withoutBlankLines(text), tool.trim(), model.trim()]
  // A file alone is a draft too, while a lost file of which only the name is left is not.
  const hasDraft = [content, aiTool, aiModel].some((text) => text !== '') || file !== null
  const question = {
    title: 'Discard this result?',
    text: "You'll lose what you've added. Keep editing to go back and save.",
    discardLabel: 'Discard Result',
  }
  const { key, target, item } = again
  // A name without its file means that the file was lost; with the file at hand there is nothing
  // to report.
  const lostFile = begun.file ? null : begun.fileName
  // The lost name is held on until another file is chosen, so the notice is still there if the
  // form is closed and brought back once more.
  const held: HeldResult = { text, tool, model, file, fileName: file?.name ?? lostFile, item }
  const hasContent = content !== '' || file !== null
  const isReady = aiTool !== '' && aiModel !== '' && hasContent
  const canSave = isReady && readOnlyReason === ''
  // Without a complete result, or in a library that is read-only, the guard gets no way to finish
  // by saving.
  const { settle, noteFocus } = useLeaveGuard(hasDraft, question, {
    close: onClose,
    text: { key, opener: key, target, held, what: 'Your result' },
    finish: canSave ? save : null,
  })

  function submit(event: FormEvent) {
    event.preventDefault()
    if (canSave) return void save()
    // In the order of the fields.
    const lacking = [!hasContent, aiTool === '', aiModel === ''].indexOf(true)
    // The position in the list is also that of the field: with a text but no tool, indexOf gives
    // 1, the first input after the textarea. The file input comes last and is never reached. If
    // nothing is lacking and only the library forbids saving, -1 finds no field and the focus
    // stays.
    form.current?.querySelectorAll<HTMLElement>('textarea, input')[lacking]?.focus()
  }
  // While a request is under way its promise is given back instead of a second one being started,
  // so a result isn't submitted twice.
  function save() {
    // Who saves the item meanwhile waits for the same.
    if (!running) lastSave.current = run(send)
    return lastSave.current
  }
  // The order matters: if submitting fails, neither of the later steps runs, and the form stays
  // open with its draft. The guard is settled before closing, as the fields still hold the saved
  // text at that moment.
  async function send() {
    await onSubmit({ content, aiTool, aiModel, file })
    settle()
    onClose()
  }

  return (
    <form ref={form} onSubmit={submit} onFocusCapture={noteFocus} className="flex flex-col gap-3">
      <FieldError>{readOnlyReason}</FieldError>
      <Textarea
        autoFocus
        rows={4}
        aria-label="Expected output"
        placeholder="Paste or write the expected output…"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="flex flex-col gap-3 @min-[340px]:flex-row">
        <TextField label="AI Tool" placeholder="e.g. Claude" value={tool} onChange={setTool} />
        <TextField label="Model" placeholder="e.g. Sonnet 5" value={model} onChange={setModel} />
      </div>
      <AttachmentChooser file={file} onChange={setFile} />
      {lostFile && !file && <LostFile name={lostFile}>Attach it again.</LostFile>}
      <FieldError>{problem}</FieldError>
      {hasDraft && !isReady && (
        <p className="text-caption text-text-3">
          {aiTool === '' || aiModel === ''
            ? 'Name the AI tool and the model to save.'
            : 'Write the output or attach a file to save.'}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button variant="outline" size="sm" disabled={running} onClick={onClose}>
          Cancel
        </Button>
        <Button
          type="submit"
          size="sm"
          saves={hasDraft || undefined}
          disabled={!canSave || running}
        >
          {running ? 'Saving…' : 'Save'}
        </Button>
      </div>
    </form>
  )
}

interface TextFieldProps {
  label: string
  placeholder: string
  value: string
  onChange: (text: string) => void
}

function TextField({ label, placeholder, value, onChange }: TextFieldProps) {
  const id = useId()
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <Input
        id={id}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  )
}

interface AttachmentChooserProps {
  file: File | null
  onChange: (file: File | null) => void
}

/**
 * The button clicks a hidden file input. A file that is turned down shows its problem here and
 * leaves an earlier attachment in place.
 */
function AttachmentChooser({ file, onChange }: AttachmentChooserProps) {
  const chooser = useRef<HTMLInputElement>(null)
  const [problem, setProblem] = useState('')

  function choose(event: ChangeEvent<HTMLInputElement>) {
    // Must be read first: clearing the value below also empties the list of files.
    const chosen = event.target.files?.[0] ?? null
    // The same file can then be chosen again.
    event.target.value = ''
    const problem = chosen ? attachmentProblem(chosen) : ''
    setProblem(problem)
    if (problem === '') onChange(chosen)
  }
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-2">
      <input ref={chooser} type="file" hidden onChange={choose} />
      <Button variant="outline" size="row" onClick={() => chooser.current?.click()}>
        <Paperclip aria-hidden />
        {file ? 'Change file' : 'Attach file'}
      </Button>
      {file && (
        <span className="flex min-w-0 items-center gap-1 text-caption text-text-2">
          <span dir="auto" title={file.name} className="truncate">
            {file.name}
          </span>
          <span className="shrink-0">({formatAttachmentSize(file.size)})</span>
          <IconButton
            label="Remove attachment"
            size="icon-row"
            onClick={({ currentTarget }) => {
              // The button goes away with the file, so the focus has to move while it is still on
              // the page.
              focusBefore(currentTarget)
              onChange(null)
            }}
          >
            <X aria-hidden />
          </IconButton>
        </span>
      )}
      <FieldError className="basis-full">{problem}</FieldError>
    </div>
  )
}

/**
 * Empty when the file can be attached. One of exactly the limit still can.
 */
function attachmentProblem({ name, size }: File): string {
  if (size === 0) return `${name} is empty`
  // In units of 1024 × 1024 bytes: 10,485,760 would read as 10MB.
  const limit = MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES / 1024 ** 2
  return size > MAX_EXPECTED_OUTPUT_ATTACHMENT_BYTES
    ? `${name} is larger than the ${limit}MB limit`
    : ''
}
