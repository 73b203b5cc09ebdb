import { Plus } from 'lucide-react'
import { type CSSProperties, useId } from 'react'
import { flushSync } from 'react-dom'
import { MAX_VARIABLE_CHOICES } from '../../shared/text/choices.ts'
import { announce } from '../foundation/announce.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { CheckField } from '../foundation/controls/CheckField.tsx'
import { ChoiceFields, MOVES, partId, type RowPart } from './ChoiceFields.tsx'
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
    announce('Removed')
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
            onMove={(step) => {
              changeRows(moveRow(rows, index, step), partId(row, MOVES[step].part))
              announce(`${index + 1 + step} of ${rows.length}`)
            }}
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
