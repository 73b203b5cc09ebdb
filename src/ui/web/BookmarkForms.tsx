/*
 * Gives the forms that rename a bookmark and add one. Both hand their text to `onSave` and close
 * only once that gives true, so a failed save leaves the text in place. The rename form holds its
 * title itself, while the add form gets its texts from the parent and so can be closed and opened
 * again without losing them. Only the add form checks its input first, turning the address into a
 * full URL.
 */
import { type FormEvent, type KeyboardEvent, useId, useState } from 'react'
import { MAX_BOOKMARK_TITLE_LENGTH, type WebBookmark } from '../../shared/web/webTabs.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { isComposing } from '../foundation/controls/openLayers.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { normalizeAddress } from './normalizeAddress.ts'

interface RenameFormProps {
  bookmark: WebBookmark
  /** Gives whether it was saved; the form stays open with its text when it wasn't. */
  onSave: (title: string) => Promise<boolean>
  onClose: () => void
}

export function RenameForm({ bookmark, onSave, onClose }: RenameFormProps) {
  // Read once, when the form mounts: a title that changes elsewhere meanwhile doesn't overwrite
  // what is being typed.
  const [title, setTitle] = useState(bookmark.title)
  async function save(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault()
    // The title goes out as typed, even when it's empty; what becomes of a blank one is up to
    // `onSave`.
    if (await onSave(title)) onClose()
  }
  return (
    <form
      onSubmit={save}
      onKeyDown={(event) => closeOnEscape(event, onClose)}
      className="flex items-center gap-1.5 px-2 py-1"
    >
      <Input
        autoFocus
        aria-label={`New name for ${bookmark.title}`}
        maxLength={MAX_BOOKMARK_TITLE_LENGTH}
        value={title}
        onChange={(event) => setTitle(event.target.value)}
        className="h-8"
      />
      <Button type="submit" size="row">
        Save
      </Button>
      <Button variant="ghost" size="row" onClick={onClose}>
        Cancel
      </Button>
    </form>
  )
}

interface AddFormProps {
  texts: { address: string; title: string }
  /**
   * Takes both texts together, so whoever changes one has to pass the other along, or it would be
   * lost.
   */
  onChange: (texts: AddFormProps['texts']) => void
  /** Gives whether it was saved. */
  onSave: (url: string, title: string) => Promise<boolean>
  onClose: () => void
}

export function AddForm({ texts, onChange, onSave, onClose }: AddFormProps) {
  const { address, title } = texts
  const { run, running, problem, setProblem } = useRequest()
  // Ties labels and notes to their fields by ids that stay distinct when the form is on the page
  // twice.
  const id = useId()

  async function save(url: string) {
    // Leaves before anything is cleared, so the texts of a failed save stay. After a good one they
    // must be emptied here: the parent keeps them beyond closing, and the next form would open
    // with the old address.
    if (!(await onSave(url, title))) return
    onChange({ address: '', title: '' })
    onClose()
  }
  function submit(event: FormEvent) {
    event.preventDefault()
    const { url, problem } = normalizeAddress(address)
    if (problem !== undefined) setProblem(problem)
    else if (!running) void run(() => save(url))
  }

  return (
    <form
      aria-label="Add a bookmark"
      onSubmit={submit}
      onKeyDown={(event) => closeOnEscape(event, onClose)}
      className="mt-1 flex w-full flex-col gap-3 rounded-card border bg-card p-3.5"
    >
      <div className="grid grid-cols-1 gap-3 @min-[340px]:grid-cols-2">
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${id}-address`} className="text-caption font-strong">
            Web address
          </label>
          <Input
            id={`${id}-address`}
            autoFocus
            autoComplete="off"
            spellCheck={false}
            aria-invalid={problem !== ''}
            aria-describedby={`${id}-address-note`}
            value={address}
            onChange={(event) => {
              // The problem was about the former text, so it goes with the first change, and the
              // hint takes its place again.
              setProblem('')
              onChange({ address: event.target.value, title })
            }}
          />
          {problem ? (
            <FieldError id={`${id}-address-note`}>{problem}</FieldError>
          ) : (
            <p id={`${id}-address-note`} className="text-caption text-text-3">
              The site to open, like example.com.
            </p>
          )}
        </div>
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${id}-name`} className="text-caption font-strong">
            Name
          </label>
          <Input
            id={`${id}-name`}
            aria-describedby={`${id}-name-note`}
            maxLength={MAX_BOOKMARK_TITLE_LENGTH}
            value={title}
            onChange={(event) => onChange({ address, title: event.target.value })}
          />
          <p id={`${id}-name-note`} className="text-caption text-text-3">
            Optional. Without one, the site's address is used.
          </p>
        </div>
      </div>
      <div className="flex gap-2">
        <Button type="submit" size="sm">
          Add bookmark
        </Button>
        <Button variant="ghost" size="sm" onClick={onClose}>
          Cancel
        </Button>
      </div>
    </form>
  )
}

/** The form alone hears the key, and not the screen or the dialog around it. */
function closeOnEscape(event: KeyboardEvent, onClose: () => void) {
  // While a word is being composed, Escape belongs to the input method, so the form stays open.
  if (event.key !== 'Escape' || isComposing(event.nativeEvent)) return
  event.stopPropagation()
  onClose()
}
