/*
 * Shows built-in names as plain badges and the user's own with a remove button, and swaps the Add
 * button for a field while a name is typed. The lists belong to the parent: names go out through
 * onAdd and onRemove and come back in values. Every way out of the field runs through its blur,
 * where finish decides whether something is added. Keys only prepare that blur and note that the
 * focus should go back to the button.
 */
import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { readsTheSame } from '../../../../shared/text/readingKey.ts'
import { announce } from '../../../foundation/announce.ts'
import { Badge } from '../../../foundation/controls/Badge.tsx'
import { Button } from '../../../foundation/controls/Button.tsx'
import { FieldError } from '../../../foundation/controls/FieldError.tsx'
import { Input } from '../../../foundation/controls/Input.tsx'
import { focusBefore } from '../../../foundation/controls/keepFocus.ts'
import { isComposing } from '../../../foundation/controls/openLayers.ts'

interface TypeListEditorProps {
  /** Names the button and the field for screen readers. */
  addLabel: string
  /**
   * May hold the built-in names too; they are filtered out before the user's own are shown.
   */
  values: readonly string[]
  /** Those that are always there. */
  defaults: readonly string[]
  onAdd: (name: string) => void
  onRemove: (name: string) => void
  /** Why a name can't be added, or null. */
  problemOf?: (name: string) => string | null
}

/** A list of names, the built-in ones first. */
export function TypeListEditor({
  addLabel,
  values,
  defaults,
  onAdd,
  onRemove,
  problemOf = () => null,
}: TypeListEditorProps) {
  // Swaps the button for the field. The two are never there together, so each is mounted afresh
  // and can take the focus then.
  const [isAdding, setAdding] = useState(false)
  /** The field was left by a key, which then goes on at the button. */
  const [wasLeftByKey, setLeftByKey] = useState(false)
  const [problem, setProblem] = useState('')
  // Sorting in place is fine here, since filter has already made a new list and the parent's stays
  // as it was.
  const own = values.filter((name) => !defaults.includes(name)).sort(byText)

  // Enter keeps the text and Escape empties it; then both leave the field, and finish does the
  // rest.
  function answerKey(event: KeyboardEvent<HTMLInputElement>) {
    const { key, currentTarget } = event
    // While an input method is composing, Enter and Escape belong to it, for example to accept a
    // suggested word, and must not close the field.
    if ((key !== 'Enter' && key !== 'Escape') || isComposing(event.nativeEvent)) return
    event.preventDefault()
    // The field is uncontrolled, so its value is set directly. Finish then finds no name and adds
    // nothing.
    if (key === 'Escape') currentTarget.value = ''
    // Set before the blur, because the blur closes the field and the button that replaces it reads
    // this to take the focus.
    setLeftByKey(true)
    currentTarget.blur() // adds what is left in it
  }

  // Closes the field whatever the text is. An empty name ends quietly, and a refused one leaves
  // its reason below the list.
  function finish(text: string) {
    const name = text.trim()
    const problem = name && problemOf(name)
    setProblem(problem ?? '')
    setAdding(false)
    // A name that reads the same as an existing one is dropped without a message. Looking only at
    // exact matches would let in names that look alike to a reader.
    if (!name || problem || values.some((value) => readsTheSame(value, name))) return
    onAdd(name)
    announce(`${name} added`)
  }

  return (
    <div className="mt-2.5">
      <div className="flex flex-wrap items-center gap-1.5">
        {defaults.toSorted(byText).map((name) => (
          <Badge key={name} variant="secondary" className="h-6 text-small">
            {name}
          </Badge>
        ))}
        {own.map((name) => (
          <Badge key={name} variant="outline" className="h-6 pr-1 text-small">
            <span dir="auto" className="truncate">
              {name}
            </span>
            <button
              type="button"
              aria-label={`Remove ${name}`}
              title={`Remove ${name}`}
              onClick={(event) => {
                // The pressed button goes away with its badge, so the focus is dealt with while
                // the button is still there.
                focusBefore(event.currentTarget)
                onRemove(name)
              }}
              className="rounded-chip p-0.5 text-text-3 hover:bg-hover hover:text-text"
            >
              <X aria-hidden />
            </button>
          </Badge>
        ))}
        {isAdding ? (
          <Input
            ref={takeFocus}
            aria-label={addLabel}
            autoComplete="off"
            onKeyDown={answerKey}
            onBlur={(event) => finish(event.target.value)}
            className="h-7 w-40"
          />
        ) : (
          <Button
            ref={wasLeftByKey ? takeFocus : undefined}
            variant="ghost"
            size="row"
            aria-label={addLabel}
            onClick={() => {
              // Starts clean: the last refusal goes, and the key mark is reset so that leaving by
              // a click doesn't pull the focus back to the button.
              setProblem('')
              setLeftByKey(false)
              setAdding(true)
            }}
          >
            <Plus aria-hidden />
            Add
          </Button>
        )}
      </div>
      {isAdding && (
        <p className="mt-1.5 text-caption text-text-3">
          Type a name, then press Enter. Esc cancels.
        </p>
      )}
      <FieldError className="mt-1.5">{problem}</FieldError>
    </div>
  )
}

/**
 * Used as a ref, so it runs when the control appears, and with null when it goes. It stands
 * outside the component to stay the same function between renders; a new one each time would make
 * React call it again and take the focus back on every render.
 */
function takeFocus(control: HTMLElement | null) {
  control?.focus()
}

function byText(a: string, b: string): number {
  return a.localeCompare(b)
}
