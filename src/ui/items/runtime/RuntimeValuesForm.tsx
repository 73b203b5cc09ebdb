import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { RuntimeTemplate, RuntimeVariable } from '../../../shared/text/variables.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogFooter } from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { isComposing } from '../../foundation/controls/openLayers.ts'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import type { DroppedText } from '../../foundation/state/unsavedForms.ts'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { CharLimitWarning } from '../text/TextStats.tsx'
import { RuntimeValueField } from './RuntimeValueField.tsx'
import {
  hasAnswers,
  initialRuntimeFields,
  isFromLastTime,
  type RuntimeFields,
  type RuntimeHistoryEntry,
  runtimeAnswers,
  runtimeFieldValue,
  runtimeFinalText,
  runtimeHistoryEntries,
  setRuntimeFieldValue,
  withNamedChoices,
  withoutRememberedValue,
  withRememberedValues,
  withTypedValues,
} from './runtimeFields.ts'
import { useRememberedValues } from './useRememberedValues.ts'
import { useSeenBoxes } from './useSeenBoxes.ts'
import type { TypedValues, ValuesOwner } from './valuesOwner.ts'

export interface RuntimeFormResult {
  /** What stood in the boxes is sealed in it. */
  text: string
  /** What was answered, by variable name. */
  values: Record<string, string>
  /** What to remember once the text is copied. */
  entries: RuntimeHistoryEntry[]
  /** For those who want it back after all. */
  typed: DroppedText | null
}

const LEAVE_QUESTION = {
  title: 'Discard your values?',
  text: "You'll lose what you've typed. Keep editing to go back and use it.",
  discardLabel: 'Discard Values',
}

interface RuntimeValuesFormProps {
  runtime: readonly RuntimeVariable[]
  /** What the text is made of, unless someone else makes it. */
  template?: RuntimeTemplate
  /** The most characters that the text should have. */
  charLimit?: number | null
  /** What the text is used for, when it isn't just copied. */
  submitLabel?: string
  /** The text keeps the name of a variable that is left empty, as `{{name}}`. */
  keepsAsWritten?: boolean
  owner: ValuesOwner
  /** False while its dialog fades out. */
  open?: boolean
  /** It is to be shown again, where something else is. */
  onWanted?: () => void
  /** Uses the text. Where that fails, the form stays open. */
  onCopy?: (result: RuntimeFormResult) => Promise<void>
  /** Null: without having used it. */
  onClose: (result: RuntimeFormResult | null) => void
}

/** A box for each variable that asks each time. */
export function RuntimeValuesForm({
  runtime,
  template = [],
  charLimit = null,
  submitLabel,
  keepsAsWritten = false,
  owner: { how, ...owner },
  open,
  onWanted,
  onCopy,
  onClose,
}: RuntimeValuesFormProps) {
  const returned = useReturnedText<TypedValues>(owner.key)
  /** `added`: the first box that has come since. */
  const [asked, setAsked] = useState({ runtime, added: -1 })
  const [fields, setFields] = useState(() => fieldsWith(returned?.fields))
  // The text may ask for more by the time that it is used.
  if (asked.runtime !== runtime) {
    setAsked({ runtime, added: runtime.findIndex(({ name }) => !fields.has(name)) })
    setFields(fieldsWith(fields))
  }
  function fieldsWith(typed: RuntimeFields = new Map()) {
    return withTypedValues(initialRuntimeFields(runtime), typed)
  }
  // What is kept for everyone begins with nobody's values.
  const startWith: typeof withRememberedValues = keepsAsWritten
    ? (fields) => fields
    : withRememberedValues
  const { remembered, read, forget } = useRememberedValues(runtime, (values) =>
    setFields((held) => startWith(held, values)),
  )
  const { run, running, problem } = useRequest()
  const { settings } = useSettings()
  const typed: DroppedText = {
    ...owner,
    opener: owner.key,
    held: { ...how, fields },
    isKept: settings.rememberRuntimeValues && owner.target !== undefined,
    isForOneCopy: true,
  }
  const { noteFocus, settle } = useLeaveGuard(hasAnswers(fields), LEAVE_QUESTION, {
    open,
    close: () => onClose(null),
    text: typed,
    show: onWanted,
  })
  const column = useRef<HTMLDivElement>(null)
  const boxes = useRef<(HTMLElement | null)[]>([])
  const submit = useRef<HTMLButtonElement>(null)
  useEffect(() => boxes.current[0]?.focus(), [])
  const seen = useSeenBoxes(boxes, remembered)

  function copy() {
    if (running) return
    run(async () => {
      // The same keys give the same text, however soon they come.
      const started = startWith(fields, await read())
      // Where nobody looked may stand what was filled in for somebody else: that is shown first, a page at a time.
      const unseen = runtime.findIndex(
        (variable, index) => isFromLastTime(started, variable) && !seen.has(boxes.current[index]!),
      )
      if (unseen !== -1 && hasAnswers(fields)) {
        column.current!.children[unseen]!.scrollIntoView()
        return boxes.current[unseen]!.focus({ preventScroll: true })
      }
      const answered = withNamedChoices(started, runtime)
      const result = {
        text: runtimeFinalText(template, runtime, answered),
        values: Object.fromEntries(runtimeAnswers(runtime, answered)),
        entries: runtimeHistoryEntries(runtime, answered),
        typed: hasAnswers(fields) ? typed : null,
      }
      await onCopy?.(result)
      settle()
      onClose(result)
    })
  }
  // It may stand out of sight, and another Enter would use the text without it.
  useEffect(() => boxes.current[asked.added]?.focus(), [asked])
  function moveOn(index: number) {
    const next = boxes.current[index + 1]
    if (next) next.focus()
    else copy()
  }
  /** Tab leads from box to box and to "Copy", and Shift+Tab back. An arrow key brings former values. */
  function answerTab(event: KeyboardEvent) {
    const stops = [...boxes.current, submit.current].filter((stop) => stop !== null)
    const index = stops.indexOf(event.target as HTMLElement)
    const next = index === -1 ? undefined : stops[index + (event.shiftKey ? -1 : 1)]
    if (event.key !== 'Tab' || !next || isComposing(event.nativeEvent)) return
    event.preventDefault()
    event.stopPropagation() // the dialog would lead on from its first control to its last
    next.focus()
  }

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the boxes in it have the focus */}
      <div
        ref={column}
        onKeyDown={answerTab}
        onFocusCapture={(event) => {
          noteFocus(event)
          seen.add(event.target)
        }}
        // In a pane, it scrolls with what stands around it.
        className="-mx-1 flex flex-col gap-2.5 p-1 in-data-dialog:max-h-[max(55dvh,min(26.5rem,100dvh-11.5rem))] in-data-dialog:overflow-y-auto"
      >
        {runtime.map((variable, index) => (
          <RuntimeValueField
            key={variable.name}
            variable={variable}
            value={runtimeFieldValue(fields, variable.name)}
            onChange={(value) =>
              setFields((held) => setRuntimeFieldValue(held, variable.name, value))
            }
            remembered={remembered.get(variable.name) ?? []}
            onForget={() => {
              // The button goes with the values.
              boxes.current[index]?.focus()
              forget(variable.name, () =>
                setFields((held) => withoutRememberedValue(held, variable)),
              )
            }}
            copies={submitLabel === undefined}
            keepsAsWritten={keepsAsWritten}
            boxRef={(box) => {
              boxes.current[index] = box
            }}
            onMoveOn={() => moveOn(index)}
          />
        ))}
      </div>
      {charLimit !== null && (
        <RoomLeft
          text={writtenText(runtimeFinalText(template, runtime, fields))}
          limit={charLimit}
        />
      )}
      <FieldError>{problem}</FieldError>
      <DialogFooter>
        <Button ref={submit} onClick={copy} onKeyDown={answerTab}>
          {submitLabel ?? 'Copy'}
        </Button>
        <Button variant="outline" className="order-first" onClick={() => onClose(null)}>
          Cancel
        </Button>
      </DialogFooter>
    </>
  )
}

function RoomLeft({ text, limit }: { text: string; limit: number }) {
  return (
    <div className="text-caption text-text-3">
      <p>
        {text.length.toLocaleString()} of {limit.toLocaleString()} characters
      </p>
      <CharLimitWarning characters={text.length} limit={limit} />
    </div>
  )
}
