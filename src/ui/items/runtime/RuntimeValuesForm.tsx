import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { RuntimeTemplate, RuntimeVariable } from '../../../shared/text/variables.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogFooter } from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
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
import type { HeldValues, ValuesOwner } from './useReturningValues.ts'
import { useSeenBoxes } from './useSeenBoxes.ts'

export interface RuntimeFormResult {
  /** What stood in the boxes is sealed in it. */
  text: string
  /** What was answered, by variable name. */
  values: Record<string, string>
  /** What to remember once the text is copied. */
  entries: RuntimeHistoryEntry[]
  /** What stood in the boxes, for those who come back to it. */
  fields: RuntimeFields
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
  onCopy: (result: RuntimeFormResult) => Promise<void>
  onCancel: () => void
  /** The same once the person has let go of what they had typed. */
  onDiscard: () => void
  /** What the person had typed when they closed it. */
  returned: RuntimeFields | null
  held: HeldValues
  /** Whose they are after the next start, and what that needs to ask for them once more. */
  keptFor: { owner: ValuesOwner; again: unknown }
  /** That under which it comes back. */
  formKey: string
}

/** A box for each variable that asks each time. */
export function RuntimeValuesForm({
  runtime,
  template = [],
  charLimit = null,
  submitLabel,
  keepsAsWritten = false,
  onCopy,
  onCancel,
  onDiscard,
  returned,
  held,
  keptFor: { owner, again },
  formKey,
}: RuntimeValuesFormProps) {
  const [fields, setFields] = useState(() => {
    const initial = initialRuntimeFields(runtime)
    return returned ? withTypedValues(initial, returned) : initial
  })
  useLayoutEffect(() => {
    held.current = fields
  })
  // What is kept for everyone begins with nobody's values.
  const startWith: typeof withRememberedValues = keepsAsWritten
    ? (fields) => fields
    : withRememberedValues
  const { remembered, read, forget } = useRememberedValues(runtime, (values) =>
    setFields((held) => startWith(held, values)),
  )
  const { run, running, problem } = useRequest()
  const { settings } = useSettings()
  // Cancel drops what was typed; whatever else would take it away asks first.
  const { noteFocus } = useLeaveGuard(hasAnswers(fields), LEAVE_QUESTION, {
    close: onDiscard,
    key: formKey,
    text:
      settings.rememberRuntimeValues && owner.target
        ? { ...owner, held: { fields, again }, isForOneCopy: true }
        : null,
  })
  const column = useRef<HTMLDivElement>(null)
  const boxes = useRef<(HTMLElement | null)[]>([])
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
      await onCopy({
        text: runtimeFinalText(template, runtime, answered),
        values: Object.fromEntries(runtimeAnswers(runtime, answered)),
        entries: runtimeHistoryEntries(runtime, answered),
        fields: answered,
      })
    })
  }
  function moveOn(index: number) {
    const next = boxes.current[index + 1]
    if (next) next.focus()
    else copy()
  }

  return (
    <>
      <div
        ref={column}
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
        <Button variant="outline" onClick={onCancel}>
          Cancel
        </Button>
        <Button onClick={copy}>{submitLabel ?? 'Copy'}</Button>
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
