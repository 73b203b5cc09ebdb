import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react'
import { type CSSProperties, type KeyboardEvent, useId } from 'react'
import { flushSync } from 'react-dom'
import {
  MAX_VARIABLE_CHOICE_LABEL_LENGTH,
  MAX_VARIABLE_CHOICE_LENGTH,
  MAX_VARIABLE_CHOICES,
} from '../../shared/text/choices.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { CheckField } from '../foundation/controls/CheckField.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { isComposing } from '../foundation/controls/openLayers.ts'
import {
  type ChoiceRow,
  defaultCandidates,
  labelColumnWidth,
  moveRow,
  newChoiceRow,
} from './choiceRows.ts'
import { DefaultChoice } from './DefaultChoice.tsx'
import type { VariableDraft } from './variableDraft.ts'

interface VariableChoicesEditorProps {
  draft: VariableDraft
  onChange: (change: Partial<VariableDraft>) => void
}

/** The list of values that a variable offers each time. */
export function VariableChoicesEditor({ draft, onChange }: VariableChoicesEditorProps) {
  const { rows, choicesOnly } = draft
  const isFull = rows.length >= MAX_VARIABLE_CHOICES
  const titleId = useId()

  /** What writing goes on in may only be there, or in its new place, once the change is drawn. */
  function changeRows(changed: readonly ChoiceRow[], focusId: string) {
    flushSync(() => onChange({ rows: changed }))
    document.getElementById(focusId)?.focus()
  }
  function addAfter(index: number, part: RowPart) {
    const row = newChoiceRow()
    changeRows(rows.toSpliced(index + 1, 0, row), partId(row, part))
  }
  function remove(index: number) {
    const left = rows.toSpliced(index, 1)
    const next = left[index] ?? left.at(-1)
    changeRows(left, next ? partId(next, 'remove') : `${titleId}-add`)
  }
  function goOn(index: number) {
    const part = rows[index]?.label.trim() ? 'label' : 'value'
    const next = rows[index + 1]
    if (next) document.getElementById(partId(next, part))?.focus()
    else if (!isFull) addAfter(index, part)
  }

  return (
    <fieldset
      aria-labelledby={titleId}
      style={{ '--label-column': labelColumnWidth(rows) } as CSSProperties}
      className="@container flex min-w-0 flex-col gap-1.5"
    >
      <span id={titleId} className="text-caption font-strong">
        List values
      </span>
      {rows.length > 0 && (
        <div aria-hidden className="hidden gap-2 pl-6.5 text-caption text-text-3 @min-[428px]:flex">
          <span className="w-(--label-column)">Label</span>
          <span>Value</span>
        </div>
      )}
      <ol className="flex flex-col gap-1.5">
        {rows.map((row, index) => (
          <ChoiceFields
            key={row.key}
            row={row}
            position={index + 1}
            isLast={index === rows.length - 1}
            onChange={(change) => onChange({ rows: rows.with(index, { ...row, ...change }) })}
            onMove={(step) => changeRows(moveRow(rows, index, step), partId(row, MOVES[step].part))}
            onRemove={() => remove(index)}
            onEnter={() => goOn(index)}
          />
        ))}
      </ol>
      <div className="pl-5">
        <Button
          id={`${titleId}-add`}
          variant="ghost"
          size="sm"
          disabled={isFull}
          onClick={() => addAfter(rows.length - 1, 'value')}
        >
          <Plus aria-hidden />
          Add value
        </Button>
      </div>
      {isFull && <p className="text-caption text-text-3">A list can hold up to 100 values.</p>}
      <ListHint rows={rows} />
      <DefaultChoice draft={draft} onChange={(defaultKey) => onChange({ defaultKey })} />
      <CheckField
        label="Only allow values from the list"
        help={
          choicesOnly
            ? 'You pick one of these values each time.'
            : 'You pick one of these values or type your own each time.'
        }
        checked={choicesOnly}
        onChange={(choicesOnly) => onChange({ choicesOnly })}
      />
    </fieldset>
  )
}

function ListHint({ rows }: { rows: readonly ChoiceRow[] }) {
  const count = defaultCandidates(rows).length
  if (count === rows.length && count > 0) return null
  return (
    <p className="text-caption text-text-3">
      {count === 0
        ? 'Add at least one value to the list.'
        : "Blank and repeated values aren't saved."}
    </p>
  )
}

type RowPart = 'label' | 'value' | 'up' | 'down' | 'remove'

/** Rows keep their keys, so no two parts ever share an id. */
function partId({ key }: ChoiceRow, part: RowPart): string {
  return `${part}:${key}`
}

const MOVES = {
  [-1]: { part: 'up', icon: ArrowUp },
  1: { part: 'down', icon: ArrowDown },
} as const

interface ChoiceFieldsProps {
  row: ChoiceRow
  /** Counted from 1. */
  position: number
  isLast: boolean
  onChange: (change: Partial<ChoiceRow>) => void
  onMove: (step: -1 | 1) => void
  onRemove: () => void
  /** From the value: on to the next row. */
  onEnter: () => void
}

/** One row where there is room for it; else the label stands over its value in one box. */
function ChoiceFields({
  row,
  position,
  isLast,
  onChange,
  onMove,
  onRemove,
  onEnter,
}: ChoiceFieldsProps) {
  const onEnterKey = (act: () => void) => (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    act()
  }
  return (
    <li className="group/choice relative flex items-center gap-1.5">
      <span className="w-5 shrink-0 self-start pt-2 text-right text-caption text-text-3 tabular-nums">
        {position}
      </span>
      <div className="flex min-w-0 flex-1 flex-col @min-[428px]:flex-row @min-[428px]:gap-2 @max-[428px]:field">
        <input
          id={partId(row, 'label')}
          aria-label={`Label for value ${position}`}
          placeholder="Label"
          maxLength={MAX_VARIABLE_CHOICE_LABEL_LENGTH}
          value={row.label}
          onChange={(event) => onChange({ label: event.target.value })}
          onKeyDown={onEnterKey(() => document.getElementById(partId(row, 'value'))?.focus())}
          className={`${BOX} rounded-b-none border-b border-line font-medium @max-[428px]:pr-20 @min-[428px]:w-(--label-column) @min-[428px]:shrink-0 @min-[428px]:font-normal`}
        />
        <input
          id={partId(row, 'value')}
          aria-label={`List value ${position}`}
          placeholder="Value"
          maxLength={MAX_VARIABLE_CHOICE_LENGTH}
          value={row.text}
          onChange={(event) => onChange({ text: event.target.value })}
          onKeyDown={onEnterKey(onEnter)}
          className={`${BOX} @min-[428px]:flex-1`}
        />
      </div>
      <span className="flex shrink-0 opacity-0 group-focus-within/choice:opacity-100 group-hover/choice:opacity-100 pointer-coarse:opacity-100 @max-[428px]:absolute @max-[428px]:top-1 @max-[428px]:right-1">
        {([-1, 1] as const).map((step) => {
          const { part, icon: Icon } = MOVES[step]
          return (
            <IconButton
              key={part}
              id={partId(row, part)}
              label={`Move value ${position} ${part}`}
              hint={`Move ${part}`}
              size="icon-row"
              disabled={step < 0 ? position === 1 : isLast}
              onClick={() => onMove(step)}
              className="size-6"
            >
              <Icon aria-hidden className="size-3.5" />
            </IconButton>
          )
        })}
        <IconButton
          id={partId(row, 'remove')}
          label={`Remove value ${position}`}
          hint="Remove"
          size="icon-row"
          onClick={onRemove}
          className="size-6"
        >
          <X aria-hidden className="size-3.5" />
        </IconButton>
      </span>
    </li>
  )
}

const BOX =
  'h-8 w-full min-w-0 px-2.25 text-ellipsis outline-none @min-[428px]:field @min-[428px]:placeholder:text-transparent'
