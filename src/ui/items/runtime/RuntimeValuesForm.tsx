import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { RuntimeTemplate, RuntimeVariable } from '../../../shared/text/variables.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogFooter } from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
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
import { VALUES_KEY } from './useReturningValues.ts'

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
  /** Holds what stands in the boxes. */
  held: RefObject<RuntimeFields | null>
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
}: RuntimeValuesFormProps) {
  const [fields, setFields] = useState(() => {
    const empty = initialRuntimeFields(runtime)
    // What is kept for everyone begins with nobody's values.
    const initial = keepsAsWritten ? withRememberedValues(empty, new Map()) : empty
    return returned ? withTypedValues(initial, returned) : initial
  })
  useLayoutEffect(() => {
    held.current = fields
  })
  const { remembered, read, forget } = useRememberedValues(runtime, (values) =>
    setFields((held) => withRememberedValues(held, values)),
  )
  const { run, running, problem } = useRequest()
  // Cancel drops what was typed; whatever else would take it away asks first.
  const { noteFocus } = useLeaveGuard(hasAnswers(fields), LEAVE_QUESTION, {
    close: onDiscard,
    key: VALUES_KEY,
  })
  const column = useRef<HTMLDivElement>(null)
  const boxes = useRef<(HTMLElement | null)[]>([])
  useEffect(() => boxes.current[0]?.focus(), [])
  /** How far down the column was in sight. */
  const seenTo = useRef(0)
  function noteSeen() {
    const { scrollTop, clientHeight } = column.current!
    seenTo.current = Math.max(seenTo.current, scrollTop + clientHeight)
  }

  function copy() {
    if (running) return
    run(async () => {
      // The same keys give the same text, however soon they come.
      const answered = withNamedChoices(withRememberedValues(fields, await read()), runtime)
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
  /** Further down may stand what was used last, for somebody else: that is shown first, a page at a time. */
  function copyOnceSeen() {
    noteSeen()
    const { top: start } = column.current!.getBoundingClientRect()
    const seenEnd = start - column.current!.scrollTop + seenTo.current
    const unseen = runtime.findIndex((variable, index) => {
      const { top, height } = boxes.current[index]!.getBoundingClientRect()
      return top + height / 2 > seenEnd && isFromLastTime(fields, variable)
    })
    if (unseen === -1 || !hasAnswers(fields)) return copy()
    column.current!.children[unseen]!.scrollIntoView()
    boxes.current[unseen]!.focus({ preventScroll: true })
  }

  return (
    <>
      <div
        ref={column}
        onFocusCapture={noteFocus}
        onScroll={noteSeen}
        // In a pane, it scrolls with what stands around it.
        className="-mx-1 flex flex-col gap-4 p-1 in-data-dialog:max-h-[55dvh] in-data-dialog:overflow-y-auto"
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
        <Button onClick={copyOnceSeen}>{submitLabel ?? 'Copy'}</Button>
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
