import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { RuntimeTemplate, RuntimeVariable } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogFooter } from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { CharLimitWarning } from '../text/TextStats.tsx'
import { RuntimeValueField } from './RuntimeValueField.tsx'
import {
  applyRememberedValue,
  hasAnswers,
  initialRuntimeFields,
  type RuntimeHistoryEntry,
  runtimeAnswers,
  runtimeFieldValue,
  runtimeFinalText,
  runtimeHistoryEntries,
  setRuntimeFieldValue,
  usableRememberedValues,
} from './runtimeFields.ts'

export interface RuntimeFormResult {
  /** What stood in the boxes is sealed in it. */
  text: string
  /** What was answered, by variable name. */
  values: Record<string, string>
  /** What to remember once the text is copied. */
  entries: RuntimeHistoryEntry[]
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
}: RuntimeValuesFormProps) {
  const [fields, setFields] = useState(() => initialRuntimeFields(runtime))
  const { remembered, forget } = useRememberedValues(runtime, (name, values) =>
    setFields((held) => applyRememberedValue(held, name, values)),
  )
  const { run, running, problem } = useRequest()
  // Cancel drops what was typed; whatever else would take it away asks first.
  const { noteFocus } = useLeaveGuard(hasAnswers(fields), LEAVE_QUESTION, onCancel)
  const boxes = useRef<(HTMLElement | null)[]>([])

  function copy() {
    if (running) return
    run(() =>
      onCopy({
        text: runtimeFinalText(template, runtime, fields),
        values: Object.fromEntries(runtimeAnswers(runtime, fields)),
        entries: runtimeHistoryEntries(runtime, fields),
      }),
    )
  }
  function moveOn(index: number) {
    const next = boxes.current[index + 1]
    if (next) next.focus()
    else copy()
  }

  return (
    <>
      <div
        onFocusCapture={noteFocus}
        className="-mx-1 flex max-h-[55dvh] flex-col gap-4 overflow-y-auto p-1"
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
            onForget={() => forget(variable.name)}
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

/** What this computer remembers for each variable, the newest first; asked for once. */
function useRememberedValues(
  runtime: readonly RuntimeVariable[],
  onLoaded: (name: string, values: readonly string[]) => void,
) {
  const [remembered, setRemembered] = useState<ReadonlyMap<string, readonly string[]>>(new Map())
  const keep = (name: string, values: readonly string[]) =>
    setRemembered((held) => new Map(held).set(name, values))

  const load = useEffectEvent(async (variable: RuntimeVariable, signal: AbortSignal) => {
    const answer = await apiClient.rememberedValues.get(variable.name)
    if (signal.aborted) return
    const values = usableRememberedValues(variable, answer)
    keep(variable.name, values)
    onLoaded(variable.name, values)
  })
  useEffect(() => {
    const closed = new AbortController()
    // Without an answer the box simply starts with its default.
    for (const variable of runtime) load(variable, closed.signal).catch(() => {})
    return () => closed.abort()
  }, [runtime])

  return {
    remembered,
    forget: (name: string) =>
      apiClient.rememberedValues.forget(name).then(
        () => keep(name, []),
        () => {},
      ),
  }
}
